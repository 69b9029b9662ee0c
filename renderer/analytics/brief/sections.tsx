import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import type { Earner, YesterdayReport } from '../../../shared/dashboard.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { changeText, groupedNumber } from '../figures.ts';
import { Portrait } from '../../shell/ui/portrait.tsx';
import { useAppWindow, useCalendar, useCreators } from '../../shell/window-context.tsx';
import { againstAverage, revenueMix, progressOf } from './brief-figures.ts';
import styles from './yesterday-report.module.css';

type Section = { report: YesterdayReport };

/** How far the day's figures have come from Fansly; empty when they are complete. */
function useProgress(report: YesterdayReport): string {
  const { say } = useTexts();
  // Nobody reads the income of creators who are hidden.
  const { visible } = useCreators();
  const sessions = useStore(useAppWindow().notices.state, (notices) => notices.sessions);
  const signedOutIds = sessions.map(({ creatorId }) => creatorId);
  const { all, synced, signedOut } = progressOf(report, visible, signedOutIds, useCalendar());
  if (synced === all) return '';
  const isUnderWay = synced + signedOut < all;
  const parts = [
    say(`${synced} of ${all} creators synced`, `${synced} av ${all} modeller synkade`),
    isUnderWay && say(' so far', ' hittills'),
    signedOut > 0 && say(`, ${signedOut} signed out of Fansly`, `, ${signedOut} utloggade från Fansly`),
  ];
  return parts.filter(Boolean).join('');
}

export function Score({ report }: Section) {
  const { say } = useTexts();
  const progress = useProgress(report);
  const { totals, currency } = report;
  const average = againstAverage(report);
  return (
    <section className={styles.box}>
      <small>{say('YESTERDAY REVENUE', 'INTÄKT IGÅR')}</small>
      <strong className={styles.amount}>{formatCents(totals.totalCents, currency)}</strong>
      <p className={styles.pills}>
        {progress && <span data-tone="warn">{progress}</span>}
        {totals.previousCents > 0 ? (
          <Pill change={totals.changePercent}>{say('vs prior day', 'mot dagen före')}</Pill>
        ) : (
          <span>– {say('no prior day', 'ingen föregående dag')}</span>
        )}
        {average !== null && <Pill change={average}>{say('vs 7-day avg', 'mot 7-dagarssnitt')}</Pill>}
      </p>
    </section>
  );
}

const Pill = ({ change, children }: { change: number; children: ReactNode }) => (
  <span data-tone={change < 0 ? 'bad' : 'good'}>
    {changeText(change)} {children}
  </span>
);

export function TopDriver({ report }: Section) {
  const { say } = useTexts();
  const { top } = revenueMix(report);
  return (
    <section className={styles.box}>
      <small>{say('TOP DRIVER', 'STÖRSTA DRIVAREN')}</small>
      <strong className={styles.amount}>{formatCents(top.cents, report.currency)}</strong>
      <b>{say(...top.label)}</b>
      <p>
        {report.totals.totalCents > 0
          ? `${Math.round(top.share)}% ${say('of yesterday revenue', 'av gårdagens intäkt')}`
          : say('Waiting for revenue data', 'Väntar på intäktsdata')}
      </p>
    </section>
  );
}

export function Mix({ report }: Section) {
  const { say } = useTexts();
  const { mix } = revenueMix(report);
  const progress = useProgress(report);
  return (
    <section className={styles.box}>
      <div className={styles.mixHead}>
        <div>
          <small>{say('REVENUE MIX', 'INTÄKTSMIX')}</small>
          <b>{say('Where the money came from', 'Var pengarna kom ifrån')}</b>
        </div>
        <small>{progress || say('Verified Fansly data', 'Verifierad Fansly-data')}</small>
      </div>
      <div className={styles.bar} aria-hidden="true">
        {mix.map(({ key, share }) => (
          <i key={key} data-category={key} style={{ width: `${share}%` }} />
        ))}
      </div>
      <ul className={styles.mix}>
        {mix.map(({ key, shortLabel, share, cents }) => (
          <li key={key} data-none={cents === 0}>
            <i data-category={key} aria-hidden="true" />
            <span>{say(...shortLabel)}</span>
            <span>{Math.round(share)}%</span>
            <b>{formatCents(cents, report.currency)}</b>
          </li>
        ))}
      </ul>
    </section>
  );
}

export function KeyFigures({ report }: Section) {
  const { say, language } = useTexts();
  const { rolling7, followers, needsAttention, currency } = report;
  return (
    <div className={styles.figures}>
      <section className={styles.box}>
        <small>{say('7 days', '7 dagar')}</small>
        <strong>{formatCents(rolling7.totalCents, currency)}</strong>
        <p data-tone={(rolling7.changePercent ?? 0) < 0 ? 'bad' : undefined}>
          {rolling7.changePercent === null
            ? say('Building comparison', 'Bygger jämförelse')
            : `${changeText(rolling7.changePercent)} ${say('vs previous 7 days', 'mot föregående 7 dagar')}`}
        </p>
      </section>
      <section className={styles.box}>
        <small>{say('Followers now', 'Följare nu')}</small>
        <strong>{followers.total ? groupedNumber(followers.total, language) : '—'}</strong>
        <p data-tone={!followers.isBaseline && followers.change < 0 ? 'bad' : undefined}>
          {followers.isBaseline
            ? say(
                'Baseline saved · change starts next snapshot',
                'Baslinje sparad · förändring kommer nästa mätning',
              )
            : `${followers.change < 0 ? '' : '+'}${followers.change} ${say('since previous snapshot', 'sedan föregående mätning')}`}
        </p>
      </section>
      <section className={styles.box}>
        <small>{say('Needs reply', 'Behöver svar')}</small>
        <strong>{groupedNumber(needsAttention, language)}</strong>
        <p>{backlog(needsAttention, say)}</p>
      </section>
    </div>
  );
}

type Say = Texts['say'];

function backlog(count: number, say: Say): string {
  if (count === 0) {
    return say(
      'No chat that Dovra has read waits for a reply. Fansly may have newer ones.',
      'Ingen chatt som Dovra har läst väntar på svar. Fansly kan ha nyare.',
    );
  }
  return say(
    `${count} conversation${count === 1 ? ' needs' : 's need'} a reply today.`,
    `${count} konversation${count === 1 ? ' behöver' : 'er behöver'} svar idag.`,
  );
}

export function People({ report }: Section) {
  const { say } = useTexts();
  const { topCreator, topFan, needsAttention } = report;
  const { top } = revenueMix(report);
  return (
    <div className={styles.figures}>
      <Winner
        title={say('Top model yesterday', 'Toppmodell igår')}
        earner={topCreator}
        handle={topCreator?.handle || say('Synced creator', 'Synkad creator')}
        none={say(
          'No model revenue has been synced for yesterday yet.',
          'Ingen modellintäkt synkad för gårdagen ännu.',
        )}
      />
      <Winner
        title={say('Top fan', 'Toppfan')}
        earner={topFan}
        handle={topFan?.handle ? `@${topFan.handle.replace(/^@+/, '')}` : say('Fansly fan', 'Fansly-fan')}
        none={say('No matched fan purchases yesterday.', 'Inga matchade köp från ett fan igår.')}
      />
      <section className={`${styles.box} ${styles.priority}`}>
        <small>{say("TODAY'S PRIORITY", 'PRIORITET IDAG')}</small>
        <b>{needsAttention > 0 ? say('Reply first', 'Svara först') : say('Keep momentum', 'Bygg vidare')}</b>
        <p>
          {needsAttention > 0
            ? say(
                `Start with the ${needsAttention} waiting fans — faster replies protect the next purchase.`,
                `Börja med de ${needsAttention} fans som väntar — snabbare svar skyddar nästa köp.`,
              )
            : say(
                `${top.label[0]} led yesterday. Use it as today's first sales angle.`,
                `${top.label[1]} drev mest igår. Använd det som första säljspår idag.`,
              )}
        </p>
      </section>
    </div>
  );
}

function Winner(props: { title: string; earner: Earner | null; handle: string; none: string }) {
  const { title, earner, handle, none } = props;
  return (
    <section className={styles.box}>
      <small>{title}</small>
      {earner ? (
        <div className={styles.winner}>
          <Portrait url={earner.avatar_url} name={earner.display_name ?? '?'} />
          <div>
            <b>{earner.display_name || earner.handle}</b>
            <small>{handle}</small>
          </div>
          <strong>{formatCents(earner.total_cents)}</strong>
        </div>
      ) : (
        <p>{none}</p>
      )}
    </section>
  );
}
