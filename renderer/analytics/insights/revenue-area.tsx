/*
 * Draws the revenue chart that the overview and revenue tabs share, along with a summary in words
 * and the details of a single point. Its figures come ready from `insights.model`; only the
 * wording, the height and the formatting are settled here. A period without points gets a notice
 * in place of the chart.
 */
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { LazyRevenueChart } from '../chart/lazy-revenue-chart.tsx';
import { Empty } from '../../shell/ui/panel.tsx';
import { shownOfDay } from '../figures.ts';
import type { InsightsPoint } from './model.ts';
import { insightsTexts as texts } from './texts.ts';
import type { Insights } from './use-insights.ts';

/** The period's revenue as a chart. */
export function RevenueArea({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  const { model, compare, expanded } = insights;
  if (!model.points.length) return <Empty>{say(...texts.noData)}</Empty>;
  const highest = model.highest ? `${model.highest.date} ${formatCents(model.highest.amount_cents)}` : '—';
  const total = formatCents(model.total);
  const days = model.points.length;
  // The height follows the ids of the two modules that hold this chart: 330 when either is
  // expanded, otherwise 235. Renaming one of them there means renaming it here.
  return (
    <LazyRevenueChart
      points={model.points}
      compare={compare}
      height={expanded === 'revenue-overview' || expanded === 'revenue-comparison' ? 330 : 235}
      label={say('Revenue by day', 'Intäkt per dag')}
      summary={say(
        `${total} in ${days} ${days === 1 ? 'day' : 'days'}. Highest day: ${highest}.`,
        `${total} på ${days} ${days === 1 ? 'dag' : 'dagar'}. Högsta dag: ${highest}.`,
      )}
      details={(point) => <PointDetails point={point} />}
    />
  );
}

/**
 * Amounts are in cents except `previous`, which is multiplied by 100. Rounding removes the
 * floating point remainder: 19.99 * 100 gives 1998.9999999999998, which becomes 1999. A missing
 * `sales` shows as a dash, but 0 stays 0.
 */
function PointDetails({ point }: { point: InsightsPoint }) {
  const { say } = useTexts();
  return (
    <>
      {point.tick}
      <dl>
        <dt>{say('Revenue', 'Intäkt')}</dt>
        <dd>{formatCents(shownOfDay(point.amount_cents))}</dd>
        <dt>{say('Previous', 'Jämförelse')}</dt>
        <dd>{formatCents(Math.round(point.previous * 100))}</dd>
        <dt>Media</dt>
        <dd>{formatCents(point.media_cents)}</dd>
        <dt>{say(...texts.tips)}</dt>
        <dd>{formatCents(point.tip_cents)}</dd>
        <dt>{say(...texts.subscriptions)}</dt>
        <dd>{formatCents(point.subscription_cents)}</dd>
        <dt>{say(...texts.transactions)}</dt>
        <dd>{point.sales ?? '—'}</dd>
      </dl>
    </>
  );
}
