/*
 * Lays out the first tab of the insights: key figures, then buttons with counts, then a grid of
 * modules. It holds no state and reads everything from the one `insights` object. Figures worked
 * out for the chosen period come from `model`, while top fans and recent events are taken from
 * `dashboard` directly. Clicks go back through methods of the same object: `openRawData`,
 * `showTab` and, by way of the modules, `toggleExpanded`.
 */
import { Button } from '@mantine/core';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { groupedNumber } from '../figures.ts';
import { IconChevronRight } from '../../shell/ui/icons.ts';
import { Change } from '../parts/change.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import { Grid, InsightsModule } from './module.tsx';
import styles from './overview-tab.module.css';
import type { Tab } from './period.ts';
import { RevenueArea } from './revenue-area.tsx';
import { insightsTexts as texts } from './texts.ts';
import type { Insights } from './use-insights.ts';
import {
  InsightsMediaSalesList,
  InsightsMiniTrend,
  InsightsRecommendation,
  InsightsRevenueHeatmap,
  InsightsSourceList,
  InsightsTimeBars,
  InsightsTopFanList,
} from './widgets.tsx';

/**
 * Several ids are written twice, once for the module and once in a test such as `expanded ===
 * 'heatmap'` for the widget inside. They have to change together, or the card would widen without
 * its content being told. The id 'revenue-overview' is also tested in `RevenueArea`, which picks
 * the chart's height by it.
 */
export function InsightsOverviewTab({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  // `expanded` is one id or null, so at most one of the tests below is true at a time. `compare`
  // decides whether the legend names the previous series, and the chart reads the same flag from
  // `insights`, which keeps the two in step.
  const { dashboard, model, expanded, compare } = insights;
  return (
    <>
      <KeyFigures insights={insights} />
      <QuickStatus insights={insights} />
      <Grid>
        <InsightsModule
          insights={insights}
          id="revenue-overview"
          title={say('Revenue overview', 'Intäktsöversikt')}
          help={say(
            'Shows synced revenue over the selected period. Hover the chart for details.',
            'Visar synkade intäkter över vald period. Hovra över grafen för detaljer.',
          )}
          width="wide"
        >
          <div className={styles.legend}>
            <span data-series="current">{say(...texts.thisPeriod)}</span>
            {compare && <span data-series="previous">{say(...texts.previousPeriod)}</span>}
            <Button size="xs" variant="subtle" onClick={insights.openRawData}>
              {say('View raw data', 'Visa rådata')}
            </Button>
          </div>
          <RevenueArea insights={insights} />
          <dl className={styles.foot}>
            <dt>{say('Highest day', 'Högsta dag')}</dt>
            <dd>{model.highest ? formatCents(model.highest.amount_cents) : '—'}</dd>
            <dt>{say('Daily average for period', 'Dagssnitt för perioden')}</dt>
            <dd>{formatCents(model.dailyAverage)}</dd>
          </dl>
        </InsightsModule>
        <InsightsModule
          insights={insights}
          id="heatmap"
          title={say('Revenue heatmap', 'Intäktsvärmekarta')}
          help={say(
            'Shows which days in the period produced the most synced revenue.',
            'Visar vilka dagar i perioden som står för mest synkad intäkt.',
          )}
        >
          <InsightsRevenueHeatmap days={model.days} expanded={expanded === 'heatmap'} />
        </InsightsModule>
        <InsightsModule
          insights={insights}
          id="sources"
          title={say('Revenue sources', 'Intäktskällor')}
          help={say('Breakdown by synced revenue type.', 'Fördelning per typ av synkad intäkt.')}
        >
          <InsightsSourceList sources={model.sources} total={model.mixTotal} />
        </InsightsModule>
        <InsightsModule insights={insights} id="top-fans" title={say('Top fans', 'Toppkunder')}>
          <InsightsTopFanList fans={dashboard.topFans} expanded={expanded === 'top-fans'} />
        </InsightsModule>
        <InsightsModule insights={insights} id="media" title={say('Media performance', 'Mediaprestanda')}>
          <InsightsMediaSalesList events={dashboard.recentEvents} expanded={expanded === 'media'} />
        </InsightsModule>
        <InsightsModule insights={insights} id="best-time" title={say(...texts.bestTime)}>
          <InsightsTimeBars days={model.days} expanded={expanded === 'best-time'} />
        </InsightsModule>
        <InsightsModule
          insights={insights}
          id="ai-overview"
          title={say('AI insight', 'AI-insikt')}
          width="wide"
        >
          <InsightsRecommendation model={model} />
        </InsightsModule>
      </Grid>
    </>
  );
}

/**
 * Shows the total first and then at most four sources, in the order in which the model lists them.
 * A source's `key` both identifies its card and picks its own series from `trendOf`, while 'total'
 * picks the series for the whole.
 */
function KeyFigures({ insights: { model, range } }: { insights: Insights }) {
  const { say } = useTexts();
  // A source's share is measured against `mixTotal`, not against `total`: 2,500 of 10,000 cents
  // gives 25.0%. When `mixTotal` is 0 the share is set to 0 and shows as 0.0%, since 0 divided by
  // 0 would print as NaN.
  return (
    <div className={styles.cards}>
      <Panel className={styles.card}>
        <h2>{say(...texts.totalRevenue)}</h2>
        <div className={styles.amount}>
          <strong>{formatCents(model.total)}</strong>
          <InsightsMiniTrend values={model.trendOf('total')} accent="pink" />
        </div>
        <p>
          <Change change={model.change} none={say(...texts.noComparison)} />{' '}
          {say('vs previous period', 'mot föregående period')}
        </p>
        <small>{say('No period target set', 'Inget periodmål angivet')}</small>
      </Panel>
      {model.sources.slice(0, 4).map(({ key, label, amount, accent }) => (
        <Panel key={key} className={styles.card}>
          <h2>{say(...label)}</h2>
          <div className={styles.amount}>
            <strong>{formatCents(amount)}</strong>
            <InsightsMiniTrend values={model.trendOf(key)} accent={accent} />
          </div>
          <p>
            {(model.mixTotal ? (amount / model.mixTotal) * 100 : 0).toFixed(1)}%{' '}
            {say('of period revenue', 'av periodintäkten')}
          </p>
        </Panel>
      ))}
      <Panel className={styles.card}>
        <h2>{range === 'today' ? say("Today's target", 'Dagens mål') : say('Period target', 'Periodmål')}</h2>
        <div className={styles.amount}>
          <strong>—</strong>
        </div>
        <p>{say('Set a target for the same period', 'Ange ett mål för samma period')}</p>
      </Panel>
    </div>
  );
}

/** Counts that lead to the tab which tells more. */
function QuickStatus({ insights: { dashboard, model, showTab } }: { insights: Insights }) {
  const { say, language } = useTexts();
  const followUps = dashboard.smartListCounts.needsFollowUp;
  // Each entry holds a label, a count and the tab that a click opens. Null means that there is no
  // figure and becomes a dash, whereas a count of 0 is shown as 0, which is why the test below is
  // for null and not for a falsy value. The labels are also the React keys, so they must differ
  // from each other in both languages.
  const buttons: [label: string, value: number | null, tab: Tab][] = [
    [say('Unread messages', 'Olästa meddelanden'), followUps, 'fans'],
    [say('Fans in scope', 'Fans i scope'), dashboard.totals.fan_count, 'fans'],
    [say('Identified whales', 'Identifierade storkunder'), model.whales.length, 'fans'],
    [say('Active subs', 'Aktiva prenumerationer'), null, 'revenue'],
    [say('Follow-ups', 'Uppföljningar'), followUps, 'ai'],
  ];
  // `showTab` changes the tab and nothing else, which suits the targets above. The 'weeks' tab
  // would need `selectTab`, because that one also turns the period into a whole month.
  return (
    <div className={styles.status}>
      {buttons.map(([label, value, tab]) => (
        <button key={label} type="button" onClick={() => showTab(tab)}>
          <span>{label}</span>
          <b>{value === null ? '—' : groupedNumber(value, language)}</b>
          <IconChevronRight size={14} aria-hidden="true" />
        </button>
      ))}
    </div>
  );
}
