/*
 * Filters the sold PPV variants and draws the first ten that remain as ranked rows that open for
 * detail. BestSellers holds the state: the three filter values and the id of the open row. Each
 * render runs filterVariants over the full list, measures the bars against the first match, and
 * hands Row its rank, bar width and toggle callback, so Row keeps no state of its own. Nothing
 * here sorts: ranks and bars rely on the variants arriving with the highest revenue first.
 */
import { Checkbox } from '@mantine/core';
import { useState } from 'react';
import type { RevenueLabPurchasedVariant } from '../../../shared/revenue-lab.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Select } from '../../shell/ui/fields.tsx';
import { Empty, Panel } from '../../shell/ui/panel.tsx';
import styles from './best-sellers.module.css';
import { money, personName, revenueLabPriceLabel } from './format.ts';
import { RevenueConfidenceBadge, RevenueMediaStrip } from './parts.tsx';
import { copyOf, Detail } from './variant-detail.tsx';

/**
 * Limits the rows only. The status text still counts every match, so 37 matches give "37 results"
 * above ten rows.
 */
const shownRows = 10;

export interface VariantFilter {
  search: string;
  /**
   * Inclusive: 2 keeps variants with two or more purchases. The select works with strings, so its
   * value is converted with Number before it is stored here.
   */
  minimumSales: number;
  bundlesOnly: boolean;
}

/**
 * Keeps the incoming order and leaves the given array untouched. BestSellers needs that order,
 * because it takes the first match as the top seller.
 */
export function filterVariants(
  variants: readonly RevenueLabPurchasedVariant[],
  { search, minimumSales, bundlesOnly }: VariantFilter,
): RevenueLabPurchasedVariant[] {
  // Both sides are lower-cased, so " Beach " finds "beach set". A search of nothing but spaces
  // trims to nothing, which every text includes, so it excludes no variant.
  const wanted = search.trim().toLowerCase();
  // All conditions must hold, but one matching text is enough, be it the variant's own or the
  // title of a single media item. The search is not split into words: "red dress" must stand like
  // that within one text. With a minimum of 2 and bundles only, a variant with 3 purchases and 1
  // item is dropped whatever its text says.
  return variants.filter(
    ({ caption, messageText, title, creatorName, mediaItems, purchases, itemCount }) =>
      purchases >= minimumSales &&
      (!bundlesOnly || itemCount > 1) &&
      [caption, messageText, title, creatorName, ...mediaItems.map((item) => item.title)].some((text) =>
        text.toLowerCase().includes(wanted),
      ),
  );
}

/** What sold best, with what it said and what was in it. */
export function BestSellers({ variants }: { variants: readonly RevenueLabPurchasedVariant[] }) {
  const { say } = useTexts();
  const [filter, setFilter] = useState<VariantFilter>({ search: '', minimumSales: 1, bundlesOnly: false });
  // Holding one id rather than a flag per row means that opening a row closes the one before. The
  // id survives filtering, so an open row that is filtered away is open again when it returns.
  const [openId, setOpenId] = useState('');
  const found = filterVariants(variants, filter);
  // The full width of the bars. It comes from the filtered list, so the best match fills its bar
  // even when better sellers are hidden. The floor of 1 avoids dividing by zero when there is no
  // match or no revenue. With a top of 50000 cents, 20000 gives 40%, while 500 gives 1% and is
  // raised to 4 so that the bar stays visible.
  const topRevenue = Math.max(1, found[0]?.revenueCents ?? 0);
  return (
    <>
      <div
        className={styles.filters}
        role="search"
        aria-label={say('Filter PPV results', 'Filtrera PPV-resultat')}
      >
        <input
          type="search"
          placeholder={say('Search copy, media or creator…', 'Sök text, media eller modell…')}
          aria-label={say('Search copy, media or creator…', 'Sök text, media eller modell…')}
          value={filter.search}
          onChange={(event) => setFilter({ ...filter, search: event.target.value })}
        />
        <Select
          label={say('Minimum sales', 'Minsta antal köp')}
          hideLabel
          value={String(filter.minimumSales)}
          options={[
            ['1', say('At least 1 sale', 'Minst 1 köp')],
            ['2', say('At least 2 sales', 'Minst 2 köp')],
            ['3', say('At least 3 sales', 'Minst 3 köp')],
          ]}
          onChange={(value) => setFilter({ ...filter, minimumSales: Number(value) })}
        />
        <Checkbox
          label={say('Bundles only', 'Endast paket')}
          checked={filter.bundlesOnly}
          onChange={(event) => setFilter({ ...filter, bundlesOnly: event.target.checked })}
        />
        <span role="status">
          {found.length} {say('results', 'resultat')}
        </span>
      </div>
      <Panel
        title={say('Best-selling PPV content', 'Bästsäljande PPV-innehåll')}
        subtitle={say(
          'The same media bundle + copy is combined and ranked by total verified revenue — not the highest single sale',
          'Samma mediapaket + samma text slås ihop och rankas efter total verifierad intäkt — inte högsta engångsköp',
        )}
        actions={
          <small>
            {variants.length} {say('unique PPV variants', 'unika PPV-varianter')}
          </small>
        }
      >
        {found.length === 0 ? (
          <Empty>
            {say(
              'Scan Fansly to import verified PPV purchases.',
              'Skanna Fansly för att hämta verifierade PPV-köp.',
            )}
          </Empty>
        ) : (
          <div className={styles.list}>
            <div className={styles.columns} aria-hidden="true">
              <span>PPV</span>
              <span>{say('Purchases', 'Köp')}</span>
              <span>{say('Buyers', 'Köpare')}</span>
              <span>{say('Revenue', 'Intäkt')}</span>
            </div>
            {found.slice(0, shownRows).map((variant, index) => (
              <Row
                key={variant.id}
                variant={variant}
                rank={index + 1}
                share={Math.max(4, (variant.revenueCents / topRevenue) * 100)}
                isOpen={openId === variant.id}
                onToggle={() => setOpenId(openId === variant.id ? '' : variant.id)}
              />
            ))}
          </div>
        )}
      </Panel>
    </>
  );
}

interface RowProps {
  variant: RevenueLabPurchasedVariant;
  /**
   * Position among the filtered matches, starting at 1, so it changes with the filter. The row
   * with rank 1 carries the winner mark.
   */
  rank: number;
  /**
   * A percentage used directly as the CSS width; the caller has already applied the minimum.
   */
  share: number;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * The whole summary is one button, so a click anywhere on it toggles the row. The detail sits
 * outside that button and is mounted only while the row is open, so it is built anew at each
 * opening.
 */
function Row({ variant, rank, share, isOpen, onToggle }: RowProps) {
  const { say, language } = useTexts();
  const { purchases, buyers, itemCount, revenueCents, averagePriceCents, confidence } = variant;
  const media = `${itemCount} ${say('media', 'medier')}`;
  return (
    <article className={styles.row} data-winner={rank === 1}>
      <button type="button" aria-expanded={isOpen} onClick={onToggle}>
        <span className={styles.rank}>{rank}</span>
        <span className={styles.name}>
          <b>{copyOf(variant) || variant.title}</b>
          <small>
            {[
              `${purchases} ${say('sales', 'köp')}`,
              revenueLabPriceLabel(variant, say),
              media,
              personName(variant.creatorName, language),
            ].join(' · ')}
          </small>
          <RevenueMediaStrip
            items={variant.mediaItems}
            fallbackUrl={variant.thumbnailUrl}
            title={variant.title}
          />
          <span className={styles.bar} aria-hidden="true">
            <i style={{ width: `${share}%` }} />
          </span>
        </span>
        <span className={styles.count} data-label={say('Purchases', 'Köp')}>
          {purchases}
        </span>
        <span className={styles.count} data-label={say('Buyers', 'Köpare')}>
          {buyers}
        </span>
        <span className={styles.revenue}>
          <strong>{money(revenueCents)}</strong>
          <small>
            {money(averagePriceCents)} {say('average price', 'snittpris')}
          </small>
          <RevenueConfidenceBadge level={confidence} />
        </span>
      </button>
      {isOpen && <Detail variant={variant} />}
    </article>
  );
}
