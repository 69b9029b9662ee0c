/*
 * Building blocks shared by the Revenue Lab panels: a confidence badge, a metric card and a strip
 * of media thumbnails. The strip picks what to show and leaves each picture to MediaItem, which
 * checks the address and falls back to an icon. The only state is MediaItem's note that its
 * picture failed to load.
 */
import { useState, type ReactNode } from 'react';
import type { Icon } from '../../shell/ui/icons.ts';
import type { RevenueLabReport, SaleMediaItem } from '../../../shared/revenue-lab.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto, IconVideo } from '../../shell/ui/icons.ts';
import styles from './parts.module.css';

/** What each panel of the analysis is given. */
export interface ReportProps {
  report: RevenueLabReport;
}

type Pair = readonly [english: string, swedish: string];

/**
 * Several levels share a tone but have wording of their own. The tone goes into data-tone, where
 * the stylesheet can pick it up.
 */
const levels: Record<string, readonly [Pair, tone: string]> = {
  strong: [['Strong data', 'Stark data'], 'green'],
  exact: [['Exact match', 'Exakt match'], 'green'],
  growing: [['Growing data', 'Växande data'], 'blue'],
  high: [['High confidence', 'Hög säkerhet'], 'blue'],
  medium: [['Confident match', 'Säker match'], 'blue'],
};
const early = [['Early signal', 'Tidig signal'], 'grey'] as const;

/** How sure a figure or a match is. */
export function RevenueConfidenceBadge({ level }: { level?: string | null }) {
  const { say } = useTexts();
  // A missing or unknown level gets the weakest badge, so a new level never looks more certain
  // than it is until it is listed above.
  const [label, tone] = levels[level ?? ''] ?? early;
  return (
    <span className={styles.badge} data-tone={tone}>
      {say(...label)}
    </span>
  );
}

interface RevenueMetricCardProps {
  Icon: Icon;
  label: string;
  value: ReactNode;
  detail: string;
  tone?: 'violet' | 'green' | 'blue' | 'amber';
}

export const RevenueMetricCard = ({
  Icon,
  label,
  value,
  detail,
  tone = 'violet',
}: RevenueMetricCardProps) => (
  <section className={styles.metric} data-tone={tone}>
    <Icon size={20} stroke={1.6} aria-hidden="true" />
    <div>
      <h2>{label}</h2>
      <strong>{value}</strong>
      <p>{detail}</p>
    </div>
  </section>
);

interface RevenueMediaStripProps {
  items: readonly Partial<SaleMediaItem>[];
  /**
   * Used only when items is empty; it then stands in as a single picture.
   */
  fallbackUrl?: string;
  title?: string;
  /** Shows every item with its caption. */
  expanded?: boolean;
}

const shownCollapsed = 5;

/** The media of a message, as small pictures. */
export function RevenueMediaStrip({ items, fallbackUrl, title, expanded = false }: RevenueMediaStripProps) {
  const media = items.length
    ? items
    : fallbackUrl
      ? [{ thumbnailUrl: fallbackUrl, title: title || 'PPV media' }]
      : [];
  if (!media.length) return null;
  const shown = expanded ? media : media.slice(0, shownCollapsed);
  return (
    <span className={styles.strip} data-expanded={expanded}>
      {shown.map((item, index) => (
        <MediaItem key={index} item={item} number={index + 1} captioned={expanded} />
      ))}
      {media.length > shown.length && <span className={styles.more}>+{media.length - shown.length}</span>}
    </span>
  );
}

function MediaItem(props: { item: Partial<SaleMediaItem>; number: number; captioned: boolean }) {
  const { item, number, captioned } = props;
  const [broken, setBroken] = useState(false);
  const caption = item.title || `Media ${number}`;
  // Only https, blob and inline image addresses pass; plain http, relative paths and the rest give
  // an empty result, and the icon is shown instead. The check ignores case and surrounding spaces.
  const url = pictureUrl(item.thumbnailUrl);
  // Either sign is enough, because items can arrive with only one of them filled in.
  const isVideo = item.kind === 'video' || /^video\//i.test(item.mimetype ?? '');
  return (
    <span className={styles.item} title={caption}>
      <span className={styles.picture}>
        {url && !broken ? (
          <img
            src={url}
            alt={item.title || `PPV media ${number}`}
            loading="lazy"
            onError={() => setBroken(true)}
          />
        ) : (
          <IconPhoto size={16} aria-hidden="true" />
        )}
        {isVideo && <IconVideo size={11} className={styles.video} aria-hidden="true" />}
      </span>
      {captioned && <small>{caption}</small>}
    </span>
  );
}

/** Pictures come from what pages and messages told; only these addresses can be one. */
const pictureUrl = (url = '') => (/^(https:|blob:|data:image\/)/i.test(url.trim()) ? url.trim() : '');
