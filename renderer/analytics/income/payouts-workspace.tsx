import { Button } from '@mantine/core';
import { useEffect, useState, type ReactNode } from 'react';
import { useStore } from 'zustand';
import { every } from '../../../shared/clock.ts';
import { fanslySite } from '../../../shared/fansly/site.ts';
import { localDayKeyOrEmpty } from '../../shell/calendar.ts';
import { formatCents, locales } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useCreators } from '../../shell/window-context.tsx';
import type { AnalyticsProps } from '../data/use-dashboard.ts';
import { downloadCsv } from '../download.ts';
import { IconDownload } from '../icons.ts';
import { AnalyticsPage } from '../parts/analytics-page.tsx';
import { DateField } from '../parts/fields.tsx';
import { Panel } from '../parts/panel.tsx';
import { CreatorScopeChips } from '../parts/scope-chips.tsx';
import { payoutState } from './payout-state.ts';
import {
  countdownParts,
  isProcessing,
  payoutsCsv,
  readPayouts,
  type Payout,
  type Payouts,
} from './payouts.ts';
import styles from './payouts-workspace.module.css';

/** Fansly's balance and payouts, in Fansly's own figures: nothing here is estimated from revenue. */
export default function PayoutsWorkspace({ data, pulse }: AnalyticsProps) {
  const { say } = useTexts();
  const { dashboard, scope } = useStore(data.state);
  const now = useNow();
  const [balanceDay, setBalanceDay] = useState(() => localDayKeyOrEmpty(now));
  const formats = useFormats();
  const payouts = readPayouts(dashboard, scope);
  const state = payoutState(payouts, now, say);
  const exportButton = (
    <Button
      size="xs"
      variant="default"
      disabled={payouts.payouts.length === 0}
      leftSection={<IconDownload size={14} aria-hidden="true" />}
      onClick={() => downloadCsv(payoutsCsv(payouts, formats.date), `dovra-payouts-${scope}.csv`)}
    >
      {say('Export', 'Exportera')}
    </Button>
  );
  return (
    <AnalyticsPage
      data={data}
      pulse={pulse}
      title={say('Income Details', 'Utbetalningar')}
      subtitle={say(
        'Your balance, upcoming payouts and payout history in one place.',
        'Saldo, kommande utbetalningar och utbetalningshistorik.',
      )}
      actions={exportButton}
      toolbar={<CreatorScopeChips scope={scope} />}
    >
      <div className={styles.day}>
        <DateField
          label={say('Show available balance on', 'Visa tillgängligt saldo den')}
          value={balanceDay}
          onChange={setBalanceDay}
        />
        <Button size="xs" variant="default" onClick={() => setBalanceDay(localDayKeyOrEmpty(now))}>
          {say('Today', 'Idag')}
        </Button>
        <p>
          {payouts.holdDays === null
            ? say(
                "Fansly's current hold period has not been synced.",
                'Fanslys aktuella spärrtid har inte synkats.',
              )
            : say(
                `Fansly's synced hold period is ${payouts.holdDays} days.`,
                `Fanslys synkade spärrtid är ${payouts.holdDays} dagar.`,
              )}
        </p>
      </div>
      <Banner state={state} scope={scope} />
      <div className={styles.pair}>
        <BalanceCard payouts={payouts} state={state} isToday={balanceDay === localDayKeyOrEmpty(now)} />
        <NextBalanceCard payouts={payouts} now={now} />
      </div>
      <div className={styles.pair}>
        <ScheduleCard payouts={payouts} />
        <LastPayoutCard payout={payouts.payouts[0]} />
      </div>
      <History payouts={payouts.payouts} actions={exportButton} />
      <div className={styles.pair}>
        <MethodCard payouts={payouts} />
        <Explainer />
      </div>
    </AnalyticsPage>
  );
}

/** The time to the minute, and at once when the window shows again. */
function useNow(): number {
  const { clock } = useAppWindow().environment;
  const [now, setNow] = useState(() => clock.millis());
  useEffect(() => {
    const update = () => {
      if (!document.hidden) setNow(clock.millis());
    };
    const timer = every(clock, 60_000, update);
    document.addEventListener('visibilitychange', update);
    return () => {
      timer.cancel();
      document.removeEventListener('visibilitychange', update);
    };
  }, [clock]);
  return now;
}

function useFormats() {
  const { language, say } = useTexts();
  const short: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric', year: 'numeric' };
  return {
    date: (date: string | null, options = short) =>
      date && !Number.isNaN(Date.parse(date))
        ? new Date(date).toLocaleDateString(locales[language], options)
        : say('Not synced yet', 'Ej synkad ännu'),
    unlock: ({ nextAt }: Payouts) =>
      nextAt?.toLocaleDateString(locales[language], { weekday: 'long', month: 'long', day: 'numeric' }) ??
      '--',
    time: (date: string | null) =>
      date && !Number.isNaN(Date.parse(date))
        ? new Date(date).toLocaleTimeString(locales[language], { hour: '2-digit', minute: '2-digit' })
        : '--:--',
    method: (method: string | null) =>
      !method
        ? say('Not synced', 'Inte synkad')
        : method.toLowerCase() === 'bank transfer'
          ? say(method, 'Banköverföring')
          : method,
  };
}

type State = ReturnType<typeof payoutState>;

function Banner({ state, scope }: { state: State; scope: string }) {
  const { t } = useTexts();
  const { working } = useCreators();
  const name = working.find(({ id }) => String(id) === scope)?.display_name;
  return (
    <section className={styles.banner} data-tone={state.tone}>
      <div>
        <h2>{state.title}</h2>
        <p>{state.text}</p>
      </div>
      <span>{scope === 'all' ? t('allCreators') : name || t('selectedCreator')}</span>
    </section>
  );
}

/** Opens in a window of its own, signed in as the creator's session there is. */
const FanslyButton = ({ path, children }: { path: string; children: ReactNode }) => (
  <Button
    size="xs"
    variant="default"
    component="a"
    className={styles.link}
    href={fanslySite.webOrigin + path}
    target="_blank"
    rel="noopener noreferrer"
  >
    {children}
  </Button>
);

function BalanceCard(props: { payouts: Payouts; state: State; isToday: boolean }) {
  const { payouts, state, isToday } = props;
  const { say } = useTexts();
  const { availableCents, currency, grossCents } = payouts;
  const isConfirmed = availableCents !== null && isToday;
  const title = isConfirmed
    ? say('Confirmed available to withdraw now', 'Bekräftat tillgängligt att ta ut nu')
    : isToday
      ? say('Withdrawal balance not synced', 'Uttagssaldo ej synkat')
      : say('Historical withdrawal balance unavailable', 'Historiskt uttagssaldo saknas');
  const info =
    availableCents !== null
      ? say(
          'The confirmed available balance comes from Fansly. Dovra displays it without changing the amount.',
          'Bekräftat tillgängligt saldo kommer från Fansly. Dovra visar det utan att ändra beloppet.',
        )
      : say(
          'This is a forecast from synced sale days. Fansly must confirm the exact withdrawable amount.',
          'Detta är en prognos från synkade försäljningsdagar. Exakt uttagsbart belopp måste bekräftas av Fansly.',
        );
  return (
    <Panel title={title} info={info}>
      <strong className={styles.amount}>{isConfirmed ? formatCents(availableCents, currency) : '—'}</strong>
      <p className={styles.line}>
        {currency}{' '}
        <span className={styles.pill} data-tone={isConfirmed ? state.tone : undefined}>
          {isConfirmed ? state.title : say('Not synced', 'Ej synkat')}
        </span>
      </p>
      <p className={styles.soft}>
        {isConfirmed
          ? say(
              'The amount is synced from Fansly. The actual withdrawal is handled in Fansly.',
              'Beloppet är synkat från Fansly. Själva uttaget hanteras i Fansly.',
            )
          : say(
              'Dovra cannot derive a withdrawable balance from sales because payouts, fees and refunds can change it.',
              'Dovra kan inte härleda uttagsbart saldo från försäljningar, eftersom utbetalningar, avgifter och återbetalningar kan ändra beloppet.',
            )}
      </p>
      <dl className={styles.rows}>
        <dt>{say('Synced gross revenue (not balance)', 'Synkad bruttointäkt (inte saldo)')}</dt>
        <dd>{formatCents(grossCents, currency)}</dd>
      </dl>
      <div>
        <FanslyButton path="/creator/earnings/statistics">
          {say('Open earnings statistics', 'Öppna intäktsstatistik')}
        </FanslyButton>
      </div>
    </Panel>
  );
}

function NextBalanceCard({ payouts, now }: { payouts: Payouts; now: number }) {
  const { say } = useTexts();
  const formats = useFormats();
  const { nextAt, nextCents, holdDays, currency } = payouts;
  const left = nextAt && countdownParts(nextAt, now);
  const units = left && [
    [left.days, say('days', 'dagar')],
    [left.hours, say('hrs', 'tim')],
    [left.minutes, say('mins', 'min')],
  ];
  return (
    <Panel
      title={say('Next balance available', 'Nästa saldo blir tillgängligt')}
      info={
        holdDays === null
          ? say(
              'Shown only after Fansly syncs an explicit release time; Dovra assumes no hold period.',
              'Visas först när Fansly har synkat en uttrycklig frigöringstid; Dovra antar ingen spärrtid.',
            )
          : say(
              `Based on Fansly's synced ${holdDays}-day hold period.`,
              `Baserat på Fanslys synkade spärrtid på ${holdDays} dagar.`,
            )
      }
    >
      <strong className={styles.amount}>{nextCents === null ? '—' : formatCents(nextCents, currency)}</strong>
      <p className={styles.soft}>
        {nextAt
          ? say('Synced upcoming batch', 'Synkad kommande batch')
          : say('No upcoming batch synced', 'Ingen kommande batch synkad')}
      </p>
      {units ? (
        <p className={styles.countdown}>
          {units.map(([value, unit]) => (
            <span key={unit}>
              <b>{String(value).padStart(2, '0')}</b> {unit}
            </span>
          ))}
        </p>
      ) : (
        <p className={styles.soft}>
          {say('Waiting for a verified schedule from Fansly', 'Inväntar verifierad tidsplan från Fansly')}
        </p>
      )}
      <p>
        {say('Becomes available', 'Blir tillgängligt')}: {formats.unlock(payouts)}
      </p>
    </Panel>
  );
}

function ScheduleCard({ payouts }: { payouts: Payouts }) {
  const { say } = useTexts();
  const formats = useFormats();
  const { holdDays, minimumCents, currency, method } = payouts;
  const notSynced = say('Not synced', 'Inte synkad');
  const rows = [
    [say('Next earnings unlock', 'Nästa intäkt blir möjlig att ta ut'), formats.unlock(payouts)],
    [
      say('Availability hold', 'Tillgänglighetsspärr'),
      holdDays === null ? notSynced : say(`${holdDays} days`, `${holdDays} dagar`),
    ],
    [
      say('Minimum payout', 'Minimiutbetalning'),
      minimumCents === null ? notSynced : `${formatCents(minimumCents, currency)} ${currency}`,
    ],
    [say('Payout method', 'Utbetalningsmetod'), formats.method(method)],
    [say('Currency', 'Valuta'), currency],
  ];
  return (
    <Panel
      title={say('Payout schedule', 'Utbetalningsschema')}
      info={say(
        'Always check the final schedule and rules directly in Fansly.',
        'Kontrollera alltid den slutliga tidplanen och reglerna direkt i Fansly.',
      )}
    >
      <dl className={styles.rows}>
        {rows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <div>
        <FanslyButton path="/creator/earnings/statistics">
          {say('Open earnings statistics', 'Öppna intäktsstatistik')}
        </FanslyButton>
      </div>
    </Panel>
  );
}

const masked = (account: string | null) => (account ? ` · **** ${account.slice(-4)}` : '');

function LastPayoutCard({ payout }: { payout: Payout | undefined }) {
  const { say } = useTexts();
  const formats = useFormats();
  return (
    <Panel
      title={say('Last payout', 'Senaste utbetalningen')}
      info={say(
        'Shown when a payout has been synced from Fansly.',
        'Visas när en utbetalning har synkats från Fansly.',
      )}
    >
      {payout ? (
        <>
          <strong className={styles.amount}>{formatCents(payout.amountCents)}</strong>
          <p className={styles.line}>
            <span className={styles.pill} data-tone="ready">
              {payout.status}
            </span>
            {formats.date(payout.date)} {formats.time(payout.date)}
          </p>
          <p className={styles.soft}>
            {formats.method(payout.method)}
            {masked(payout.account)}
          </p>
        </>
      ) : (
        <Nothing title={say('No payout synced yet', 'Ingen utbetalning synkad ännu')}>
          {say(
            'History appears automatically when Fansly data is available.',
            'Historik visas automatiskt när Fansly-data finns tillgänglig.',
          )}
        </Nothing>
      )}
    </Panel>
  );
}

const Nothing = ({ title, children }: { title: string; children: ReactNode }) => (
  <div>
    <b>{title}</b>
    <p className={styles.soft}>{children}</p>
  </div>
);

const shownPayouts = 6;

function History({ payouts, actions }: { payouts: readonly Payout[]; actions: ReactNode }) {
  const { say } = useTexts();
  const formats = useFormats();
  return (
    <Panel title={say('Payout history', 'Utbetalningshistorik')} actions={actions}>
      {payouts.length === 0 ? (
        <Nothing title={say('Your payout history is empty', 'Din utbetalningshistorik är tom')}>
          {say(
            'When Fansly syncs a payout, it will appear here.',
            'När Fansly synkar en utbetalning visas den här.',
          )}
        </Nothing>
      ) : (
        <table className={styles.table}>
          <thead>
            <tr>
              <th>{say('Date', 'Datum')}</th>
              <th>{say('Amount', 'Belopp')}</th>
              <th>{say('Method', 'Metod')}</th>
              <th>Status</th>
            </tr>
          </thead>
          <tbody>
            {payouts.slice(0, shownPayouts).map(({ id, date, amountCents, method, status }) => (
              <tr key={id}>
                <td>{formats.date(date)}</td>
                <td>{formatCents(amountCents)}</td>
                <td>{formats.method(method)}</td>
                <td>
                  <span className={styles.pill} data-tone={isProcessing(status) ? 'pending' : 'ready'}>
                    {status}
                  </span>
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </Panel>
  );
}

function MethodCard({ payouts: { method, account } }: { payouts: Payouts }) {
  const { say } = useTexts();
  const formats = useFormats();
  return (
    <Panel
      title={say('Payout method', 'Utbetalningsmetod')}
      info={say(
        'Dovra only shows masked account details. Change your payout method in Fansly.',
        'Dovra visar endast maskerade kontouppgifter. Ändra utbetalningsmetod i Fansly.',
      )}
    >
      <div>
        <b>{formats.method(method)}</b>
        <p className={styles.soft}>
          {account
            ? `${say('Account', 'Konto')}${masked(account)}`
            : say('Action required: verify payout method', 'Åtgärd krävs: verifiera utbetalningsmetod')}
        </p>
      </div>
      <div>
        <FanslyButton path="/settings">
          {say('Open Fansly settings', 'Öppna Fansly-inställningar')}
        </FanslyButton>
      </div>
    </Panel>
  );
}

function Explainer() {
  const { say } = useTexts();
  const steps = [
    [
      say('Revenue syncs', 'Intäkter synkas'),
      say(
        'Verified gross revenue is kept separate from the withdrawal balance.',
        'Verifierad bruttointäkt visas separat från uttagssaldo.',
      ),
    ],
    [
      say('Fansly confirms balance', 'Fansly bekräftar saldo'),
      say(
        'Only a synced Fansly balance is shown as withdrawable.',
        'Endast ett synkat Fansly-saldo visas som uttagsbart.',
      ),
    ],
    [
      say('Scheduled window', 'Schemalagt fönster'),
      say(
        'Fansly processes the payout according to its current schedule.',
        'Fansly behandlar utbetalningen enligt sitt aktuella schema.',
      ),
    ],
    [
      say('Receive payment', 'Ta emot betalning'),
      say(
        'Funds are sent to your selected, verified method.',
        'Pengarna skickas till din valda och verifierade metod.',
      ),
    ],
  ];
  return (
    <Panel
      title={say('How payouts work', 'Så fungerar utbetalningar')}
      info={say(
        'A simple overview. Fansly is always the source of truth for final status.',
        'En enkel översikt. Fansly är alltid källan för slutlig status.',
      )}
    >
      <ol className={styles.steps}>
        {steps.map(([title, text]) => (
          <li key={title}>
            <b>{title}</b>
            <p>{text}</p>
          </li>
        ))}
      </ol>
    </Panel>
  );
}
