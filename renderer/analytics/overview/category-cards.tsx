/*
 * Draws one card for each of four revenue categories, with the day's amount, a sparkline over the
 * period and the change. A single table drives all of it: the bucket name in each entry is used to
 * read the day's row, the points of the period and the change, so the three always speak of the
 * same category.
 */
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Change } from '../parts/change.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import { CommandSparkline, type SparklineTone } from '../parts/sparkline.tsx';
import type { DayFigures } from './day-cards.tsx';
import { shownOfDay } from '../figures.ts';
import type { Bucket, OverviewPoint } from './day-figures.ts';
import styles from './small-cards.module.css';

/**
 * The order here is the order on the page. Each label is an English and Swedish pair, ready to be
 * spread into say.
 */
const categories: readonly [Bucket, SparklineTone, readonly [english: string, swedish: string]][] = [
  ['subscription_cents', 'cyan', ['Subscriptions', 'Prenumerationer']],
  ['media_cents', 'violet', ['Media sales', 'Medieförsäljning']],
  ['tip_cents', 'pink', ['Tips', 'Dricks']],
  ['locked_text_cents', 'gold', ['Locked text', 'Låst text']],
];

export function CategoryCards({
  figures,
  points,
}: {
  /**
   * Until isSynced is true the change gives way to a waiting note, while the amount and the
   * sparkline are drawn regardless.
   */
  figures: DayFigures;
  points: readonly OverviewPoint[];
}) {
  const { say } = useTexts();
  return (
    <div className={styles.cards}>
      {categories.map(([bucket, tone, label]) => (
        <Panel key={bucket} className={styles.card}>
          <h2>{say(...label)}</h2>
          <div className={styles.row}>
            <strong>{formatCents(figures.row[bucket])}</strong>
            <CommandSparkline values={points.map((point) => shownOfDay(point[bucket]))} tone={tone} />
          </div>
          <p>
            {figures.isSynced ? (
              <Change change={figures.bucketChange(bucket)} none="-" />
            ) : (
              say('Awaiting sync', 'Väntar på synk')
            )}
          </p>
        </Panel>
      ))}
    </div>
  );
}
