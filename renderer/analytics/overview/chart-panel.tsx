/*
 * Draws the revenue chart of the overview with its controls above and two key figures below. The
 * panel keeps no state: the range and the comparison come in as props, and clicks go back out
 * through callbacks, so nothing changes until the parent passes new values. The figures around the
 * chart are worked out from the same points that it draws. Details for a single day are rendered
 * on request, when the chart calls back with a point.
 */
import { Button } from '@mantine/core';
import { formatDayLabel } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { LazyRevenueChart } from '../chart/lazy-revenue-chart.tsx';
import { percentChange, sum, shownOfDay } from '../figures.ts';
import { Change } from '../parts/change.tsx';
import { Choices } from '../../shell/ui/choices.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import styles from './chart-panel.module.css';
import { chartTop, highestDay, type OverviewPoint, type Range } from './day-figures.ts';

interface ChartPanelProps {
  points: readonly OverviewPoint[];
  range: Range;
  compare: boolean;
  onRange: (range: Range) => void;
  /**
   * Receives the wanted new state, the opposite of compare, and not just word of a click.
   */
  onCompare: (compare: boolean) => void;
  /**
   * Called both by the View more button and by the chart itself.
   */
  onOpen: () => void;
}

export function ChartPanel({ points, range, compare, onRange, onCompare, onOpen }: ChartPanelProps) {
  const { say, language } = useTexts();
  // There may be no highest day, in which case the text below shows a dash for the date.
  const highest = highestDay(points);
  // Takes the last seven points by position, so they must be in ascending date order. The average
  // divides by the number actually found: three days of 3000, 6000 and 1501 cents sum to 10501 and
  // give 3500 after rounding to whole cents.
  const lastWeek = points.slice(-7);
  const weekAverage = Math.round(sum(lastWeek, ({ amount_cents }) => amount_cents) / lastWeek.length);
  // Used twice, in the chart's summary and in the footer, so both name the same day and amount.
  const highestText = `${highest ? formatDayLabel(highest.date, language) : '-'} ${formatCents(highest?.amount_cents)}`;
  const total = formatCents(sum(points, ({ amount_cents }) => amount_cents));
  return (
    <Panel
      title={say('Revenue overview', 'Intäktsöversikt')}
      subtitle={say('Interactive view of your selected period.', 'Interaktiv överblick över vald period.')}
      actions={
        <>
          <Choices<Range>
            label={say('Period', 'Period')}
            value={range}
            options={[
              ['today', say('Today', 'Idag')],
              ['7d', '7D'],
              ['30d', '30D'],
            ]}
            onChange={onRange}
          />
          <Button
            size="xs"
            variant={compare ? 'light' : 'default'}
            aria-pressed={compare}
            onClick={() => onCompare(!compare)}
          >
            {say('Compare', 'Jämför')}
          </Button>
          <Button size="xs" variant="subtle" onClick={onOpen}>
            {say('View more', 'Visa mer')}
          </Button>
        </>
      }
    >
      <LazyRevenueChart
        points={points}
        compare={compare}
        height={280}
        top={chartTop(points)}
        label={say('Open detailed revenue analysis', 'Öppna detaljerad intäktsanalys')}
        summary={say(
          `${total} in ${points.length} days. Highest day: ${highestText}.`,
          `${total} på ${points.length} dagar. Högsta dag: ${highestText}.`,
        )}
        details={(point) => <PointDetails point={point} />}
        onOpen={onOpen}
      />
      <dl className={styles.foot}>
        <dt>{say('Highest day', 'Högsta dag')}</dt>
        <dd>{highestText}</dd>
        <dt>{say('7 day average', '7-dagars snitt')}</dt>
        <dd>{formatCents(weekAverage)}</dd>
      </dl>
    </Panel>
  );
}

/**
 * The change is worked out from the amount as displayed, after shownOfDay, so the percentage fits
 * the figure above it. An unknown number of sales shows a dash, while a known 0 is printed as 0,
 * because ?? replaces only null and undefined.
 */
function PointDetails({ point }: { point: OverviewPoint }) {
  const { say, language } = useTexts();
  return (
    <>
      {formatDayLabel(point.date, language, { weekday: 'short', month: 'short', day: 'numeric' })}
      <strong>{formatCents(shownOfDay(point.amount_cents))}</strong>
      <Change
        change={percentChange(shownOfDay(point.amount_cents), point.previous_cents)}
        none={say('No prior comparison', 'Ingen tidigare jämförelse')}
      >
        {say('vs prior period', 'mot föregående period')}
      </Change>
      <dl>
        <dt>{say('Transactions', 'Transaktioner')}</dt>
        <dd>{point.sales ?? '—'}</dd>
        <dt>Media</dt>
        <dd>{formatCents(point.media_cents)}</dd>
        <dt>{say('Tips', 'Dricks')}</dt>
        <dd>{formatCents(point.tip_cents)}</dd>
        <dt>{say('Subscriptions', 'Prenumerationer')}</dt>
        <dd>{formatCents(point.subscription_cents)}</dd>
      </dl>
    </>
  );
}
