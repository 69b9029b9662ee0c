/*
 * Shows revenue in depth: a chart with its comparison, the sources, a calendar, a forecast card
 * and a row of totals. The comparison controls keep no values themselves. They display
 * `compareMode` and `customComparison` from `insights` and write back through its setters, after
 * which the model is worked out again and the chart and totals follow from it.
 */
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Change } from '../parts/change.tsx';
import { DateField, Select } from '../../shell/ui/fields.tsx';
import { Empty } from '../../shell/ui/panel.tsx';
import { Grid, InsightsModule, Tiles } from './module.tsx';
import { isSpan, type CompareMode } from './period.ts';
import { RevenueArea } from './revenue-area.tsx';
import styles from './revenue-tab.module.css';
import { insightsTexts as texts } from './texts.ts';
import type { Insights } from './use-insights.ts';
import { InsightsRevenueHeatmap, InsightsSourceList, InsightsTimeBars } from './widgets.tsx';

/**
 * The comparison module is 'full' from the start, so it has the same class whether expanded or
 * not. What its button changes in the layout is the chart's height, through the id
 * 'revenue-comparison' that `RevenueArea` looks for.
 */
export function InsightsRevenueTab({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  const { model, range } = insights;
  // `averageOrder` is null when there is no average, and is turned into undefined because the dash
  // in `Tiles` is a default value, which null would not trigger. The test is for null, so an
  // average of 0 is still formatted as an amount.
  return (
    <Grid>
      <InsightsModule
        insights={insights}
        id="revenue-comparison"
        title={say('Revenue comparison', 'Intäktsjämförelse')}
        help={say(
          'Compares matching calendar positions. Missing days do not shift the series.',
          'Jämför identiska kalenderpositioner. Saknade dagar flyttar inte serien.',
        )}
        width="full"
      >
        <Comparison insights={insights} />
      </InsightsModule>
      <InsightsModule
        insights={insights}
        id="revenue-sources-detail"
        title={say('Revenue sources', 'Intäktskällor')}
      >
        <InsightsSourceList sources={model.sources} total={model.mixTotal} />
      </InsightsModule>
      <InsightsModule
        insights={insights}
        id="revenue-calendar"
        title={say('Revenue calendar', 'Intäktskalender')}
      >
        <InsightsRevenueHeatmap days={model.days} expanded />
      </InsightsModule>
      <InsightsModule
        insights={insights}
        id="revenue-forecast"
        title={
          range === 'today'
            ? say("Today's forecast", 'Dagens prognos')
            : say('Period forecast', 'Periodprognos')
        }
      >
        <div>
          <strong className={styles.unknown}>—</strong>
          <Empty>
            {say(
              'Insufficient verified forecast data for this period.',
              'Otillräcklig verifierad prognosdata för perioden.',
            )}
          </Empty>
        </div>
        <InsightsTimeBars days={model.days} expanded />
      </InsightsModule>
      <Tiles
        tiles={[
          { label: say('Calendar days', 'Kalenderdagar'), value: String(model.period.calendarDays) },
          { label: say('Daily average', 'Dagssnitt'), value: formatCents(model.dailyAverage) },
          { label: say('Period total', 'Periodtotal'), value: formatCents(model.total) },
          { label: 'AOV', value: model.averageOrder === null ? undefined : formatCents(model.averageOrder) },
          { label: 'ARPPU' },
        ]}
      />
    </Grid>
  );
}

/**
 * Choosing a mode also turns `compare` on, so the second series appears without a press on the
 * toolbar's button. Editing a date changes neither the mode nor `compare`: dates entered under
 * 'weekday' are kept, and count once 'custom' is chosen.
 */
function Comparison({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  // Each date field sends one bound, which is merged over the stored pair, so the pair can be
  // unfinished or reversed for a while. A start on the 10th with an end on the 1st is stored,
  // fails `isSpan`, and puts the notice in the chart's place. The other modes don't use these
  // dates, so the check applies to 'custom' alone.
  const { model, compareMode, customComparison } = insights;
  // The previous total depends on whether there are comparison rows, not on the sum, because rows
  // that exist may add up to 0. Without rows it is a dash, which keeps missing data apart from
  // zero revenue. The dates are checked separately: a valid span without rows still shows its days
  // under the dash.
  return (
    <>
      <div className={styles.controls}>
        <Select<CompareMode>
          label={say('Compare periods', 'Jämför perioder')}
          value={compareMode}
          options={[
            ['previous', say(...texts.previousPeriod)],
            ['weekday', say('Same weekday last week', 'Samma veckodag förra veckan')],
            ['month', say('Same period last month', 'Samma period förra månaden')],
            ['custom', say('Custom period', 'Valfri period')],
          ]}
          onChange={insights.setCompareMode}
        />
        <DateField
          label={say(...texts.from)}
          value={customComparison.from}
          onChange={(from) => insights.setCustomComparison({ from })}
        />
        <DateField
          label={say(...texts.to)}
          value={customComparison.to}
          onChange={(to) => insights.setCustomComparison({ to })}
        />
      </div>
      {compareMode === 'custom' && !isSpan(customComparison) ? (
        <Empty>{say('Choose a valid comparison range.', 'Välj ett giltigt jämförelseintervall.')}</Empty>
      ) : (
        <RevenueArea insights={insights} />
      )}
      <dl className={styles.cards}>
        <div>
          <dt>{say(...texts.thisPeriod)}</dt>
          <dd>{formatCents(model.total)}</dd>
          <dd className={styles.change}>
            <Change change={model.change} none={say(...texts.noComparison)} />
          </dd>
        </div>
        <div>
          <dt>{say(...texts.previousPeriod)}</dt>
          <dd>{model.comparisonRows.length ? formatCents(model.comparisonTotal) : '—'}</dd>
          {isSpan(model.comparison) && (
            <dd className={styles.change}>
              {model.comparison.from} – {model.comparison.to}
            </dd>
          )}
        </div>
        <div>
          <dt>{say(...texts.transactions)}</dt>
          <dd>{model.transactions ?? '—'}</dd>
        </div>
      </dl>
    </>
  );
}
