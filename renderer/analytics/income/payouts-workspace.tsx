/*
 * Renders the payouts screen from one reading of the dashboard. The store gives the dashboard and
 * the scope, readPayouts turns them into that scope's figures, and payoutState picks the message
 * from those figures and the current time. Gross revenue takes a separate path, from the list of
 * creators, and is handed to the balance card as a figure of its own. The only state kept here is
 * the chosen day.
 */
import { Button } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useCreators, useToday } from '../../shell/window-context.tsx';
import { isChosen } from '../data/dashboard-data.ts';
import type { AnalyticsProps } from '../data/use-dashboard.ts';
import { downloadCsv } from '../download.ts';
import { sum } from '../figures.ts';
import { IconDownload } from '../../shell/ui/icons.ts';
import { AnalyticsPage } from '../parts/analytics-page.tsx';
import { DateField } from '../../shell/ui/fields.tsx';
import { CreatorScopeChips } from '../parts/scope-chips.tsx';
import { creatorScopeName } from '../parts/scope-name.ts';
import { BalanceCard, NextBalanceCard, type State } from './balance-cards.tsx';
import { useNow, useFormats } from './formats.ts';
import { ScheduleCard, LastPayoutCard, History, MethodCard, Explainer } from './payout-cards.tsx';
import { payoutState } from './payout-state.ts';
import styles from './payouts-workspace.module.css';
import { payoutsCsv, readPayouts } from './payouts.ts';

/** Fansly's balance and payouts, in Fansly's own figures: nothing here is estimated from revenue. */
export default function PayoutsWorkspace({ data, pulse }: AnalyticsProps) {
  const { say } = useTexts();
  const figures = useStore(data.state);
  const { dashboard, scope } = figures;
  const now = useNow();
  const today = useToday();
  // The empty string stands for today. Picking today's date in the field stores it again, so the
  // field goes on following useToday and doesn't stick to a date that becomes yesterday.
  const [chosenDay, setChosenDay] = useState('');
  // Of the cards, only BalanceCard learns of this day, and just as whether it is today. The
  // payouts, the state and the countdown stay those of now.
  const balanceDay = chosenDay || today;
  const formats = useFormats();
  const payouts = readPayouts(dashboard, scope);
  const grossCents = useGrossRevenue(scope);
  // Worked out once and given to both the banner and the balance card, so the two can't disagree.
  const state = payoutState(payouts, now, say);
  // The same element is placed twice, in the page's actions and above the history, so both buttons
  // share one disabled rule: the figures must be the chosen ones and there must be a payout to
  // write.
  const exportButton = (
    <Button
      size="xs"
      variant="default"
      disabled={!isChosen(figures) || payouts.payouts.length === 0}
      leftSection={<IconDownload size={14} aria-hidden="true" />}
      onClick={() =>
        downloadCsv(payoutsCsv(payouts, formats.date, navigator.language), `dovra-payouts-${scope}.csv`)
      }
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
          onChange={(day) => setChosenDay(day === today ? '' : day)}
        />
        <Button size="xs" variant="default" onClick={() => setChosenDay('')}>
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
        <BalanceCard payouts={payouts} grossCents={grossCents} state={state} isToday={balanceDay === today} />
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

/** Before Fansly's fee, as the creators' own page tells it. */
function useGrossRevenue(scope: string): number {
  const { kept } = useCreators();
  // The scope is text, either "all" or an id, so the id is made text before the strict comparison.
  // A scope that matches no creator leaves an empty list to sum.
  const ofScope = kept.filter(({ id }) => scope === 'all' || String(id) === scope);
  return sum(ofScope, ({ verified_revenue_cents }) => verified_revenue_cents);
}

/**
 * Names the scope from the working creators, whereas the gross sum above goes over the kept ones.
 * The tone only reaches the stylesheet, through data-tone.
 */
function Banner({ state, scope }: { state: State; scope: string }) {
  const { t } = useTexts();
  const { working } = useCreators();
  return (
    <section className={styles.banner} data-tone={state.tone}>
      <div>
        <h2>{state.title}</h2>
        <p>{state.text}</p>
      </div>
      <span>{creatorScopeName(working, scope, t)}</span>
    </section>
  );
}
