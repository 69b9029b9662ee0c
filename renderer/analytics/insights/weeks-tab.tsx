/*
 * Draws the weekly view of one month in the insights: month figures on top, a board with one card
 * per calendar week, then tiles with the month's income by kind. All amounts arrive ready-made in
 * the insights model as cents, so the code here only scales bars, picks wording and formats. The
 * week rows have the shape that buildMonthWeekRows produces, and a click on a card hands its whole
 * row back through insights.openWeek. Bar lengths are relative to the weeks on the board, so they
 * can't be compared between months.
 */
import { formatDayLabel } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { groupedNumber } from '../figures.ts';
import { IconCalendarStats, IconChevronRight } from '../../shell/ui/icons.ts';
import { Change } from '../parts/change.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import { Tiles } from './module.tsx';
import { insightsTexts as texts } from './texts.ts';
import { monthName } from './toolbar.tsx';
import type { Insights } from './use-insights.ts';
import styles from './weeks-tab.module.css';
import type { WeekRow } from './weeks.ts';

export function InsightsWeeksTab({ insights }: { insights: Insights }) {
  // say takes the English text first and the Swedish second. The shared entries in texts are such
  // pairs, which is why they are spread into the call.
  const { say, language } = useTexts();
  // The month's figures come from the model, while insights.month is the value that monthName
  // turns into the heading. A follower count of 0 is shown as a dash, and a follower change of 0
  // takes the good tone because only a loss is bad.
  const { month } = insights.model;
  return (
    <>
      <div className={styles.head}>
        <Panel className={styles.title}>
          <small>{say(...texts.selectedMonth)}</small>
          <h2>{monthName(insights.month, language)}</h2>
          <p>
            {say(
              'Compare revenue, revenue mix and follower growth for every calendar week.',
              'Jämför intäkt, intäktsmix och följartillväxt för varje kalendervecka.',
            )}
          </p>
        </Panel>
        <Panel className={styles.figure}>
          <small>{say('Monthly summary', 'Månadssummering')}</small>
          <strong>{formatCents(month.total)}</strong>
        </Panel>
        <Panel className={styles.figure}>
          <small>{say('FOLLOWER STATUS', 'FÖLJARSTATUS')}</small>
          <strong>{month.followers ? groupedNumber(month.followers, language) : '—'}</strong>
          <p data-tone={month.followerChange < 0 ? 'bad' : 'good'}>
            {signed(month.followerChange)} {say('this month', 'denna månad')}
          </p>
          <p>{snapshots(month.snapshots, say)}</p>
        </Panel>
      </div>
      <InsightsWeekBoard weeks={month.weeks} onOpen={insights.openWeek} />
      <Tiles
        tiles={[
          { label: say(...texts.mediaSales), value: formatCents(month.media) },
          { label: say(...texts.subscriptions), value: formatCents(month.subscriptions) },
          { label: say(...texts.tips), value: formatCents(month.tips) },
          { label: say('Weekly average', 'Veckosnitt'), value: formatCents(month.weeklyAverage) },
        ]}
      />
      <p className={styles.note}>
        {say(
          'The total is the latest verified Fansly snapshot. Change appears once Dovra has two daily snapshots and is never estimated.',
          'Totalen är den senaste verifierade Fansly-mätningen. Förändring visas först när Dovra har två dagliga snapshots och uppskattas aldrig.',
        )}
      </p>
    </>
  );
}

/**
 * Adds the plus that number formatting leaves out: 5 becomes "+5", -3 keeps its own minus, and 0
 * stays "0" without a sign.
 */
const signed = (value: number) => `${value > 0 ? '+' : ''}${value}`;

/**
 * A change needs two snapshots to compare, so a count of one is announced as a saved baseline and
 * zero as still waiting. From two upwards the count itself is shown.
 */
function snapshots(count: number, say: Texts['say']): string {
  if (count > 1) return say(`${count} daily snapshots`, `${count} dagliga mätningar`);
  return count === 1
    ? say('Baseline saved · next snapshot shows change', 'Baslinje sparad · nästa mätning visar förändring')
    : say('Waiting for first Fansly snapshot', 'Väntar på första Fansly-mätningen');
}

function InsightsWeekBoard({
  weeks,
  onOpen,
}: {
  weeks: readonly WeekRow[];
  onOpen: (week: WeekRow) => void;
}) {
  const { say } = useTexts();
  // The week list is empty when the chosen month begins after today, which is why the message
  // suggests an earlier month or waiting.
  if (!weeks.length) {
    return (
      <Panel className={styles.empty}>
        <IconCalendarStats size={28} stroke={1.4} aria-hidden="true" />
        <b>{say('No completed period yet', 'Ingen avslutad period ännu')}</b>
        <p>
          {say(
            'Choose an earlier month or wait until the selected month has started.',
            'Välj en tidigare månad eller vänta tills den valda månaden har börjat.',
          )}
        </p>
      </Panel>
    );
  }
  // The best week sets the full bar width for all cards. The floor of 1 keeps the division in
  // WeekCard from being 0 / 0 when no week has earned anything.
  const top = Math.max(1, ...weeks.map(({ revenue }) => revenue));
  return (
    <div className={styles.board}>
      {weeks.map((week) => (
        <WeekCard key={week.fullWeekStart} week={week} top={top} onOpen={() => onOpen(week)} />
      ))}
    </div>
  );
}

/**
 * The card is a single button, so its contents are inline elements such as span, b and i. The
 * volume bar is at least 4% wide: with a top of 50000 cents, a week of 1000 would come to 2% and
 * is drawn at 4%, as is a week without income.
 */
function WeekCard({ week, top, onOpen }: { week: WeekRow; top: number; onOpen: () => void }) {
  const { say, language } = useTexts();
  // Live income is folded into the locked part, so the bar has four segments for five kinds of
  // income. The figures further down list neither of the two, so they can add up to less than the
  // week's revenue. The const assertion keeps the pairs as tuples, which lets amount be typed as a
  // number in the sum below.
  const parts = [
    ['media', week.media],
    ['subscription', week.subscriptions],
    ['tip', week.tips],
    ['locked', week.locked + week.live],
  ] as const;
  // Segments are measured against the sum of the parts and not against week.revenue, so they fill
  // the bar even if the two differ. Parts of 6000, 3000, 1000 and 0 give 60%, 30%, 10% and 0%. A
  // week without income divides by 1, and its segments get no width.
  const mix = Math.max(
    1,
    parts.reduce((sum, [, amount]) => sum + amount, 0),
  );
  // These are the clipped ends of the week, so a first week that begins in the previous month is
  // labelled from the 1st.
  const days = [week.start, week.end].map((day) =>
    formatDayLabel(day, language, { day: 'numeric', month: 'short' }),
  );
  return (
    <button type="button" className={styles.week} onClick={onOpen}>
      <span className={styles.weekHead}>
        <b>
          {say('WEEK', 'VECKA')} {week.week}
        </b>
        <small>{days.join('–')}</small>
      </span>
      <span className={styles.revenue}>
        <strong>{formatCents(week.revenue)}</strong>
        <Change change={week.change} none="—" />
      </span>
      <span className={styles.volume} aria-hidden="true">
        <i style={{ width: `${Math.max(4, (week.revenue / top) * 100)}%` }} />
      </span>
      <span className={styles.mix} role="img" aria-label={say('Revenue mix', 'Intäktsfördelning')}>
        {parts.map(([key, amount]) => (
          <i key={key} data-part={key} style={{ width: `${(amount / mix) * 100}%` }} />
        ))}
      </span>
      <span className={styles.figures}>
        <Figure label="Media" value={formatCents(week.media)} />
        <Figure label={say('Subs', 'Pren.')} value={formatCents(week.subscriptions)} />
        <Figure label={say(...texts.tips)} value={formatCents(week.tips)} />
        <Followers week={week} />
      </span>
      <span className={styles.weekFoot}>
        {week.activeDays}{' '}
        {week.activeDays === 1 ? say('active day', 'aktiv dag') : say('active days', 'aktiva dagar')}
        <IconChevronRight size={14} aria-hidden="true" />
      </span>
    </button>
  );
}

interface FigureProps {
  label: string;
  value: string;
  detail?: string;
  bad?: boolean;
}

/**
 * An absent or empty detail leaves out the second small line. Without bad the tone attribute is
 * undefined, and React then omits it from the element.
 */
const Figure = ({ label, value, detail, bad = false }: FigureProps) => (
  <span>
    <small>{label}</small>
    <b data-tone={bad ? 'bad' : undefined}>{value}</b>
    {detail && <small>{detail}</small>}
  </span>
);

/**
 * A week that gained or lost followers shows that change. At a change of 0 it falls back to the
 * latest known total, and without a total to a dash with a note that a snapshot is awaited.
 */
function Followers({ week: { followers, followerTotal } }: { week: WeekRow }) {
  const { say, language } = useTexts();
  const label = say('Followers', 'Följare');
  if (followers !== 0) {
    return (
      <Figure
        label={label}
        value={signed(followers)}
        detail={say('change', 'förändring')}
        bad={followers < 0}
      />
    );
  }
  return followerTotal > 0 ? (
    <Figure
      label={label}
      value={groupedNumber(followerTotal, language)}
      detail={say('total · baseline', 'totalt · baslinje')}
    />
  ) : (
    <Figure label={label} value="—" detail={say('awaiting snapshot', 'väntar på mätning')} />
  );
}
