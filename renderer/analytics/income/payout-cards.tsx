/*
 * Shows the payout side of the income view: schedule, last payout, history, method and a short
 * explanation. The cards turn props into markup and keep no state. They share the formatters of
 * useFormats, the mask for account numbers and the block for empty cases, so a change to one of
 * these shows in several cards. Values that are not synced arrive as null or undefined and get a
 * text of their own, so that they are not mistaken for zero.
 */
import type { ReactNode } from 'react';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import { FanslyButton } from './balance-cards.tsx';
import { useFormats } from './formats.ts';
import styles from './payouts-workspace.module.css';
import { isProcessing, type Payout, type Payouts } from './payouts.ts';

/**
 * Collects what is known about the schedule and says for each missing value that it is not synced,
 * so the card keeps the same five rows whatever has arrived.
 */
export function ScheduleCard({ payouts }: { payouts: Payouts }) {
  const { say } = useTexts();
  const formats = useFormats();
  const { holdDays, minimumCents, currency, method } = payouts;
  // Used where a number is null. A hold of 0 days or a minimum of 0 is a real value and is written
  // out.
  const notSynced = say('Not synced', 'Inte synkad');
  // Pairs of label and finished text, so the list below needs no knowledge of the values. The
  // labels serve as React keys and must stay distinct in both languages.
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
  // The button's path begins with a slash because FanslyButton appends it directly to the site's
  // origin.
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

/**
 * Keeps the last four characters: "12345678" becomes " · **** 5678". The leading separator is part
 * of the result, so callers put it straight after other text, and a missing or empty account adds
 * nothing at all.
 */
const masked = (account: string | null) => (account ? ` · **** ${account.slice(-4)}` : '');

/**
 * Takes the payout its caller has picked, and undefined when there is none; which one is the
 * latest is not decided here.
 */
export function LastPayoutCard({ payout }: { payout: Payout | undefined }) {
  const { say } = useTexts();
  const formats = useFormats();
  // The pill has the ready tone whatever the status says, unlike the history, where the tone
  // depends on it.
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

/**
 * Declared after a component that uses it, which works because the name is looked up at render
 * time, when the module has long been loaded.
 */
const Nothing = ({ title, children }: { title: string; children: ReactNode }) => (
  <div>
    <b>{title}</b>
    <p className={styles.soft}>{children}</p>
  </div>
);

/**
 * The most rows the history shows. A shorter list is shown whole.
 */
const shownPayouts = 6;

/**
 * Takes the first entries in the order given and does not sort, so the caller must put the payouts
 * to be seen at the front. `actions` is passed on to the panel and appears with an empty history
 * too.
 */
export function History({ payouts, actions }: { payouts: readonly Payout[]; actions: ReactNode }) {
  const { say } = useTexts();
  const formats = useFormats();
  // The id is the row's key and must be unique among the payouts. A status that isProcessing does
  // not recognise gets the ready tone, so a new kind of pending status has to be made known there.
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

/**
 * Method and account are judged separately: a known method without an account still asks for
 * verification, and an account without a method appears under the text for a method that is not
 * synced.
 */
export function MethodCard({ payouts: { method, account } }: { payouts: Payouts }) {
  const { say } = useTexts();
  const formats = useFormats();
  // The masked text brings its own separator, so "Account" and "12345678" read "Account · ****
  // 5678".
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

/**
 * Depends on the language alone; no synced value changes what it says.
 */
export function Explainer() {
  const { say } = useTexts();
  // The order carries meaning, since the steps are shown as a numbered list: from sale to
  // confirmed balance, then processing, then payment.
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
  // The titles are the keys of the list, so two steps must not share one.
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
