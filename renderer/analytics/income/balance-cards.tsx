/*
 * Shows the two balance cards of the payouts view, the amount available now and the next one to
 * come, and the link button that other cards share. Both cards take a Payouts object and leave a
 * figure out when it is null, with a text that says what is missing. They hold no state: the
 * balance state and the current time come in as props, so the countdown moves when the caller
 * passes a new time.
 */
import { Button } from '@mantine/core';
import type { ReactNode } from 'react';
import { fanslySite } from '../../../shared/fansly/site.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import { useFormats } from './formats.ts';
import type { payoutState } from './payout-state.ts';
import styles from './payouts-workspace.module.css';
import { countdownParts, type Payouts } from './payouts.ts';

/**
 * Follows whatever payoutState returns. The import is for types alone and leaves no dependency at
 * run time.
 */
export type State = ReturnType<typeof payoutState>;

/** Opens in a window of its own, signed in as the creator's session there is. */
export const FanslyButton = ({ path, children }: { path: string; children: ReactNode }) => (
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

/**
 * The gross revenue has a row of its own and does not fill in for a missing balance, because
 * payouts, fees and refunds lie between the two.
 */
export function BalanceCard(props: { payouts: Payouts; grossCents: number; state: State; isToday: boolean }) {
  const { payouts, grossCents, state, isToday } = props;
  const { say } = useTexts();
  const { availableCents, currency } = payouts;
  // Tests for null and not for falsiness, so a synced balance of 0 counts as confirmed and is
  // shown as an amount. The synced figure is the present one, so it cannot stand for another day.
  // As a constant, the check also tells TypeScript that the amount passed to formatCents is not
  // null.
  const isConfirmed = availableCents !== null && isToday;
  // Three cases: a confirmed balance, today without a synced one, and another day, for which no
  // balance is shown whether or not one is synced.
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
  // The state's tone and title appear with a confirmed balance alone; otherwise the pill has no
  // tone and says that nothing is synced.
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

/**
 * Amount, time and hold period are tested one by one, so a card may show an amount while it still
 * waits for a time, or the reverse.
 */
export function NextBalanceCard({ payouts, now }: { payouts: Payouts; now: number }) {
  const { say } = useTexts();
  const formats = useFormats();
  const { nextAt, nextCents, holdDays, currency } = payouts;
  // Without a release time this stays empty, and so does `units`, which brings up the waiting text
  // in place of the countdown.
  const left = nextAt && countdownParts(nextAt, now);
  // The labels double as React keys, so they must differ within each language. The values are
  // padded to two digits: 5 hours reads "05", while 120 days stays "120".
  const units = left && [
    [left.days, say('days', 'dagar')],
    [left.hours, say('hrs', 'tim')],
    [left.minutes, say('mins', 'min')],
  ];
  // A hold of 0 days is a synced value and is named as such; null alone brings the text that no
  // period is assumed.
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
