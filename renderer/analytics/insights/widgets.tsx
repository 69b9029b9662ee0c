/*
 * Supplies the small building blocks of the insights views: a trend line, a list of revenue
 * sources, two day charts, lists of people and sales, and a short recommendation. They hold no
 * state and load nothing; what they draw depends on their props and the current language. Where
 * there is an expanded flag, it only changes how many entries are shown. Lists are cut from the
 * order they are given in, so sorting is up to the caller. Most fall back to an Empty notice when
 * there is nothing to list.
 */
import type { CSSProperties, ReactNode } from 'react';
import type { DashboardEvent, DashboardFan } from '../../../shared/dashboard.ts';
import { revenueTypeOf } from '../../../shared/revenue-types.ts';
import { formatDayLabel } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import type { TopSpender } from '../data/top-spenders.ts';
import { shownOfDay } from '../figures.ts';
import { IconDiamond, IconPhoto } from '../../shell/ui/icons.ts';
import { Empty } from '../../shell/ui/panel.tsx';
import { sparklinePath } from '../parts/sparkline.tsx';
import type { InsightsModel, Source } from './model.ts';
import { insightsTexts as texts } from './texts.ts';
import styles from './widgets.module.css';

/** An amount's course over the period's days. One day has none, nor has a period without income. */
export const InsightsMiniTrend = ({
  values,
  accent,
}: {
  /**
   * A sequence such as 0, 0, 500 draws a line. A single 500, or a run of zeros, draws nothing.
   */
  values: readonly number[];
  accent: Source['accent'];
}) =>
  values.length > 1 && values.some((value) => value > 0) ? (
    <svg className={styles.miniTrend} data-accent={accent} viewBox="0 0 116 34" aria-hidden="true">
      <path d={sparklinePath(values)} />
    </svg>
  ) : null;

/** What the revenue is made of, each source with its share. */
export function InsightsSourceList({ sources, total }: { sources: readonly Source[]; total: number }) {
  const { say } = useTexts();
  return (
    <ul className={styles.sources}>
      {sources.map(({ key, label, amount, accent }) => {
        // Shares are rounded one by one and need not add up to 100: three equal sources show 33%
        // each. A total of 0 gives 0 instead of a division by zero. The bar's width is held at 0
        // or above, since a negative amount would otherwise give an invalid negative width, while
        // the printed share keeps its sign.
        const share = total ? Math.round((amount / total) * 100) : 0;
        return (
          <li key={key} data-accent={accent}>
            <span>{say(...label)}</span>
            <span className={styles.bar} aria-hidden="true">
              <i style={{ width: `${Math.max(0, share)}%` }} />
            </span>
            <b>{formatCents(amount)}</b>
            <small>{share}%</small>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Read off the model's own type, so the day charts follow a change to its shape without an edit
 * here.
 */
type Days = InsightsModel['days'];
/**
 * The floor of 1 keeps the callers from dividing by zero when all the days shown are without
 * income.
 */
const highest = (days: Days) => Math.max(1, ...days.map(({ amount_cents }) => amount_cents));

/** The last days of the period, the stronger the more they earned. */
export function InsightsRevenueHeatmap({ days, expanded }: { days: Days; expanded: boolean }) {
  const { say, language } = useTexts();
  // A negative slice start counts from the end, so these are the last 28 or 14 days. A shorter
  // period is simply shown whole.
  const shown = days.slice(expanded ? -28 : -14);
  if (!shown.length) return <Empty>{say(...texts.noDataYet)}</Empty>;
  // The scale is taken from the shown days only, so expanding the list can change the strength of
  // days already visible. With a top of 10000 cents, a day of 5000 gets strength 0.5, while a day
  // of 500 would get 0.05 and is lifted to 0.12 so that its tile stays visible.
  const top = highest(shown);
  return (
    <ul className={styles.heatmap}>
      {shown.map(({ date, amount_cents }) => (
        <li
          key={date}
          title={`${date}: ${formatCents(shownOfDay(amount_cents))}`}
          style={{ '--strength': Math.max(0.12, amount_cents / top) } as CSSProperties}
        >
          <small>{formatDayLabel(date, language)}</small>
          <b>{formatCents(shownOfDay(amount_cents))}</b>
        </li>
      ))}
    </ul>
  );
}

export function InsightsTimeBars({ days, expanded }: { days: Days; expanded: boolean }) {
  const { say, language } = useTexts();
  const shown = days.slice(expanded ? -14 : -7);
  if (!shown.length) return <Empty>{say(...texts.noDataYet)}</Empty>;
  // Here too the scale comes from the shown days. Bars never drop below 10% of the height: against
  // a top of 20000 cents, a day of 5000 is drawn at 25%, and one of 1000 at 10% instead of 5%. The
  // title has the amount itself.
  const top = highest(shown);
  return (
    <ul className={styles.timeBars}>
      {shown.map(({ date, amount_cents }) => (
        <li key={date} title={formatCents(shownOfDay(amount_cents))}>
          <span>
            <i style={{ height: `${Math.max(10, (amount_cents / top) * 100)}%` }} />
          </span>
          <small>{formatDayLabel(date, language)}</small>
        </li>
      ))}
    </ul>
  );
}

interface PersonRowProps {
  /**
   * Whatever stands in front of the name: a rank with an initial, a gem or an icon.
   */
  mark: ReactNode;
  name: string;
  detail: string;
  amount: string;
}

/**
 * Renders a list item, so it has to sit directly inside an ol or ul. The amount comes in as
 * finished text because the callers differ in whether they pass a currency to the formatter.
 */
const PersonRow = ({ mark, name, detail, amount }: PersonRowProps) => (
  <li>
    {mark}
    <div>
      <b>{name}</b>
      <small>{detail}</small>
    </div>
    <strong>{amount}</strong>
  </li>
);

/**
 * The rank is just the position in the list, so fans must arrive sorted by spending for the
 * numbers to be right.
 */
export function InsightsTopFanList({ fans, expanded }: { fans: readonly DashboardFan[]; expanded: boolean }) {
  const { say } = useTexts();
  if (!fans.length) return <Empty>{say(...texts.noData)}</Empty>;
  return (
    <ol className={styles.people}>
      {fans.slice(0, expanded ? 12 : 5).map((fan, index) => {
        const handle = (fan.handle ?? '').replace(/^@+/, '');
        return (
          <PersonRow
            key={fan.id}
            mark={
              <>
                <small className={styles.rank}>#{index + 1}</small>
                <Initial text={fan.display_name || handle || '?'} />
              </>
            }
            name={fan.display_name || handle || 'Fansly'}
            detail={handle ? `@${handle}` : 'Fansly'}
            amount={formatCents(fan.total_spend_cents)}
          />
        );
      })}
    </ol>
  );
}

/**
 * Shows at most the first eight and has no expanded form. The amount is formatted in the spender's
 * own currency, unlike in the fan list, where no currency is passed.
 */
export function InsightsWhaleList({ whales }: { whales: readonly TopSpender[] }) {
  const { say } = useTexts();
  if (!whales.length) return <Empty>{say(...texts.noData)}</Empty>;
  return (
    <ol className={styles.people}>
      {whales.slice(0, 8).map(({ id, fanName, fanHandle, creatorName, totalSpentCents, currency }) => (
        <PersonRow
          key={id}
          mark={
            <>
              <IconDiamond size={15} className={styles.gem} aria-hidden="true" />
              <Initial text={fanName || fanHandle.replace(/^@+/, '') || '?'} />
            </>
          }
          name={fanName || fanHandle || 'Fan'}
          detail={creatorName || 'Dovra'}
          amount={formatCents(totalSpentCents, currency)}
        />
      ))}
    </ol>
  );
}

/** Sales of media among the latest events, under whatever name they were reported. */
export function InsightsMediaSalesList(props: { events: readonly DashboardEvent[]; expanded: boolean }) {
  const { say } = useTexts();
  // revenueTypeOf maps the reported event name to a revenue type, and locked text counts as a
  // media sale here. Filtering comes before the cut to 12 or 5, so other events do not use up
  // places in the list.
  const sales = props.events.filter(({ type }) => ['media', 'locked_text'].includes(revenueTypeOf(type)));
  if (!sales.length) return <Empty>{say(...texts.noData)}</Empty>;
  return (
    <ul className={styles.people}>
      {sales.slice(0, props.expanded ? 12 : 5).map((sale) => (
        <PersonRow
          key={sale.id}
          mark={<IconPhoto size={18} className={styles.media} aria-hidden="true" />}
          name={sale.raw_text || say('PPV media', 'PPV-media')}
          detail={sale.created_at.slice(0, 10)}
          amount={formatCents(sale.amount_cents, sale.currency)}
        />
      ))}
    </ul>
  );
}

/** What to do next, in one sentence. */
export function InsightsRecommendation({
  model,
  detailed = false,
}: {
  model: InsightsModel;
  /**
   * Adds two fixed hints below the advice; they do not depend on the model.
   */
  detailed?: boolean;
}) {
  // The headline and the advice are chosen independently. Equal totals count as ahead, so 0
  // against 0 reads as ahead as well. The advice depends only on whether the model has any whales,
  // not on how revenue is doing.
  const { say } = useTexts();
  return (
    <div className={styles.recommendation}>
      <b>
        {model.total >= model.comparisonTotal
          ? say('Revenue is ahead of the comparison period.', 'Intäkten ligger före jämförelseperioden.')
          : say('Revenue is below the comparison period.', 'Intäkten ligger under jämförelseperioden.')}
      </b>
      <p>
        {model.whales.length
          ? say(
              'Follow up with your most recently active whales first. A personal message is the clearest next lever.',
              'Följ upp dina mest aktiva storkunder först. Ett personligt meddelande är nästa tydliga hävstång.',
            )
          : say(
              'Keep syncing purchases. Dovra will surface actions as soon as a clear pattern exists.',
              'Fortsätt analysera med synkade köp. Dovra lyfter åtgärder när ett tydligt mönster finns.',
            )}
      </p>
      {detailed && (
        <ul>
          <li>
            {say(
              'Check the Fans tab for follow-ups waiting.',
              'Kontrollera fliken Fans för väntande uppföljningar.',
            )}
          </li>
          <li>
            {say(
              'Compare the period in Revenue before changing offers.',
              'Jämför perioden i Intäkter innan du ändrar erbjudanden.',
            )}
          </li>
        </ul>
      )}
    </div>
  );
}
