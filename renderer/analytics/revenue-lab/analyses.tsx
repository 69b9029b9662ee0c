/*
 * Draws the detail panels of a revenue report, from price points and repeat purchases to copy
 * variants, media, and recent sales and offers. Each panel takes the whole report, picks out its
 * own part and renders it without keeping state. Nothing is sorted here: ranks are positions in
 * the report's lists, and where a list is cut, the cut keeps its first entries. Amounts arrive in
 * cents and pass through `money`. The bar lists share one row component, which expects its share
 * in percent.
 */
import type { ReactNode } from 'react';
import type { RevenueLabReport } from '../../../shared/revenue-lab.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Empty, Panel } from '../parts/panel.tsx';
import styles from './analyses.module.css';
import { money, percent, personName } from './format.ts';
import { RevenueConfidenceBadge, RevenueMediaStrip } from './parts.tsx';
import { waitLabel } from './swedish.ts';

type Props = { report: RevenueLabReport };

interface BarRowProps {
  label: string;
  value: string;
  /** In percent. */
  share: number;
  /**
   * The small line under the bar, for figures that the bar and the value leave out.
   */
  detail: ReactNode;
}

/**
 * The value and the bar are given separately and may tell different things: one panel prints a
 * count beside a bar that shows its portion of a total. The bar is never narrower than 3 percent,
 * so a share of 0 still leaves a visible stub, while 45 is drawn as 45. It is hidden from screen
 * readers because the text carries the figures.
 */
const BarRow = ({ label, value, share, detail }: BarRowProps) => (
  <li>
    <span className={styles.pair}>
      <b>{label}</b>
      <b>{value}</b>
    </span>
    <span className={styles.bar} aria-hidden="true">
      <i style={{ width: `${Math.max(3, share)}%` }} />
    </span>
    <small>{detail}</small>
  </li>
);

/**
 * `conversionRate` is a fraction. It goes to `percent` as it is but is multiplied by 100 for the
 * bar, so 0.25 fills a quarter of the track. Changing the unit in one place alone would make text
 * and bar disagree. At most ten price points are listed.
 */
export function PricePoints({ report: { pricePoints } }: Props) {
  const { say } = useTexts();
  return (
    <Panel
      title={say('Exact price points', 'Exakta prisnivåer')}
      subtitle={say(
        'Compare actual prices, not broad ranges',
        'Jämför verkliga priser – inte breda intervall',
      )}
    >
      <ul className={styles.bars}>
        {pricePoints.slice(0, 10).map(({ id, label, conversionRate, purchases, offers, ...point }) => (
          <BarRow
            key={id}
            label={label}
            value={percent(conversionRate)}
            share={conversionRate * 100}
            detail={`${purchases}/${offers} ${say('purchases/offers', 'köp/erbjudanden')} · ${money(point.revenuePerOfferCents)} ${say('per offer', 'per erbjudande')}`}
          />
        ))}
      </ul>
    </Panel>
  );
}

/**
 * The badge counts rows while `step` is the report's own purchase number, so the two agree only
 * when the steps start at 1 and have no gaps. By its label, `buyers` is cumulative: a customer
 * with three purchases belongs to steps 1, 2 and 3. Adding up the buyers of several rows would
 * therefore count people more than once.
 */
export function PurchaseDepth({ report: { purchaseSteps } }: Props) {
  const { say } = useTexts();
  return (
    <Panel
      title={say('Repeat purchase depth', 'Djup för återkommande köp')}
      subtitle={say(
        'Descriptive purchase history — not an exposure funnel or causal drop-off',
        'Beskrivande köphistorik – inte en exponeringsfunnel eller kausalt kundtapp',
      )}
    >
      {purchaseSteps.length === 0 && (
        <Empty>
          {say(
            'The purchase ladder appears after a successful Fansly scan.',
            'Köpstegen visas efter en lyckad Fansly-skanning.',
          )}
        </Empty>
      )}
      <ol className={styles.rows}>
        {purchaseSteps.map(({ step, buyers, reachRate, averagePriceCents, revenueCents }, index) => (
          <li key={step}>
            <span className={styles.rank}>{index + 1}</span>
            <div>
              <b>
                {say('Purchase number', 'Köp nummer')} {step}
              </b>
              <small>
                {buyers} {say('customers with at least this many purchases', 'kunder med minst så många köp')}
              </small>
              <small>
                {percent(reachRate)} · {money(averagePriceCents)} {say('average price', 'snittpris')}
              </small>
            </div>
            <strong>{money(revenueCents)}</strong>
          </li>
        ))}
      </ol>
    </Panel>
  );
}

export function Pacing({ report: { repeatTiming, verifiedMetrics } }: Props) {
  const { say, language } = useTexts();
  // The base for the bars is all verified purchases, not the sum of the buckets, so the shares
  // need not add up to 100. With 40 purchases, a bucket of 10 gives a bar of 25 percent. The floor
  // of 1 keeps a report without purchases from dividing by zero.
  const all = Math.max(1, verifiedMetrics.purchases);
  return (
    <Panel
      title={say('Pacing between sold PPVs', 'Tempo mellan sålda PPV:er')}
      subtitle={say(
        'Time between offers later purchased — not inferred response time',
        'Tid mellan utskicken som senare köptes – inte påstådd svarstid',
      )}
    >
      {repeatTiming.length === 0 && (
        <Empty>
          {say(
            'More than one purchase from the same customer is required.',
            'Fler än ett köp från samma kund krävs.',
          )}
        </Empty>
      )}
      <ul className={styles.bars}>
        {repeatTiming.map((bucket) => (
          <BarRow
            key={bucket.id}
            label={waitLabel(bucket, language)}
            value={String(bucket.purchases)}
            share={(bucket.purchases / all) * 100}
            detail={`${money(bucket.revenueCents)} ${say('revenue', 'intäkt')}`}
          />
        ))}
      </ul>
    </Panel>
  );
}

/**
 * Two cuts apply: five bundles, and three variants within each. The confidence badge belongs to
 * the whole comparison, not to a single variant. The rank is the variant's place in the report, so
 * the report has to deliver the variants in the order they should be ranked. A variant with an
 * empty caption keeps its row and figures under a substitute text.
 */
export function CopyVariants({ report: { captionExperiments } }: Props) {
  const { say } = useTexts();
  return (
    <Panel
      title={say('Copy variants for the same bundle', 'Textvarianter för samma paket')}
      subtitle={say(
        'Verified sales; conversion appears only when send counts are known',
        'Verifierade försäljningar; konvertering visas först när antal utskick är känt',
      )}
    >
      {captionExperiments.length === 0 && (
        <Empty>
          {say(
            'The same bundle needs sales with at least two copy variants before comparison.',
            'Samma paket behöver säljas med minst två olika texter för en jämförelse.',
          )}
        </Empty>
      )}
      <ul className={styles.experiments}>
        {captionExperiments.slice(0, 5).map(({ id, mediaItems, variants, confidence }) => (
          <li key={id}>
            <span className={styles.pair}>
              <RevenueMediaStrip items={mediaItems} />
              <RevenueConfidenceBadge level={confidence} />
            </span>
            <ol>
              {variants.slice(0, 3).map((variant, index) => (
                <li key={variant.id}>
                  <span className={styles.rank}>{index + 1}</span>
                  <span className={styles.copy}>
                    {variant.caption || say('Copy unavailable', 'Text saknas')}
                  </span>
                  <small>
                    {variant.purchases} {say('sales', 'köp')} · {money(variant.revenueCents)}
                  </small>
                </li>
              ))}
            </ol>
          </li>
        ))}
      </ul>
    </Panel>
  );
}

/**
 * The amount is the revenue of the bundles that contain the asset, not the asset's own part of it.
 * A bundle sold for 3000 cents with two assets would count 3000 for both, and adding the rows
 * would give 6000. That is why the row warns against summing and the amount carries a title. The
 * strip takes a list, hence the single asset wrapped in an array.
 */
export function MediaAssets({ report: { mediaAssetPerformance } }: Props) {
  const { say } = useTexts();
  return (
    <Panel
      title={say('Media included in the most sales', 'Media som ingår i flest köp')}
      subtitle={say(
        'Bundle attribution — correlation, not proof that one asset caused the sale',
        'Paketattribution – visar samband, inte att en enskild fil orsakade köpet',
      )}
    >
      <ol className={styles.rows}>
        {mediaAssetPerformance.slice(0, 8).map((asset, index) => (
          <li key={asset.id}>
            <span className={styles.rank}>{index + 1}</span>
            <RevenueMediaStrip items={[asset]} />
            <div>
              <b>{asset.title}</b>
              <small>
                {asset.purchases} {say('bundle sales', 'paketköp')} · {asset.buyers} {say('buyers', 'köpare')}{' '}
                · {say('do not sum this value across assets', 'beloppet får inte summeras mellan filer')}
              </small>
            </div>
            <span className={styles.end}>
              <strong
                title={say(
                  'Revenue from bundles containing this asset',
                  'Intäkt från paket där filen ingick',
                )}
              >
                {money(asset.bundledRevenueCents)}
              </strong>
              <RevenueConfidenceBadge level={asset.confidence} />
            </span>
          </li>
        ))}
      </ol>
    </Panel>
  );
}

/**
 * Shows at most five purchases. The caption stands first, and the title takes its place when the
 * caption is empty. The strip also receives the purchase's thumbnail and title besides the media
 * items, so it has something to work with when those items don't suffice.
 */
export function LatestPurchases({ report: { recentVerifiedPurchases } }: Props) {
  const { say, language } = useTexts();
  return (
    <Panel
      title={say('Latest verified PPV purchases', 'Senaste verifierade PPV-köp')}
      subtitle={say('Actual purchases imported directly from Fansly', 'Riktiga köp direkt från Fansly')}
    >
      {recentVerifiedPurchases.length === 0 && (
        <Empty>
          {say('No verified purchases in the selected period.', 'Inga verifierade köp i vald period.')}
        </Empty>
      )}
      <ul className={styles.rows}>
        {recentVerifiedPurchases.slice(0, 5).map((purchase) => (
          <li key={purchase.id}>
            <div>
              <b>{personName(purchase.fanName, language)}</b>
              <small>
                {purchase.caption || purchase.title} · {purchase.itemCount} {say('media', 'medier')}
              </small>
              <RevenueMediaStrip
                items={purchase.mediaItems}
                fallbackUrl={purchase.thumbnailUrl}
                title={purchase.title}
              />
            </div>
            <strong>{money(purchase.amountCents)}</strong>
          </li>
        ))}
      </ul>
    </Panel>
  );
}

/**
 * Serves both as the texts and as the list of known statuses. A status added here gets its own
 * label, and its key also reaches the stylesheet through `data-status`.
 */
const statuses: Record<string, readonly [english: string, swedish: string]> = {
  purchased: ['Purchased', 'Köpt'],
  expired: ['Not purchased', 'Ej köpt'],
  sent: ['Sent', 'Skickat'],
  prepared: ['Prepared', 'Förberett'],
};

/**
 * Each row shows two amounts: the asking price beside the status, and below it what was paid. The
 * second is a dash until the status is purchased. The confidence badge depends on the offer's own
 * confidence and not on its status; without one, the row says that a verified purchase is awaited.
 */
export function OfferJourney({ report: { recentOffers } }: Props) {
  const { say, language } = useTexts();
  return (
    <Panel
      title={say('Recent PPV journey', 'Senaste PPV-resan')}
      subtitle={say(
        'Full transparency from prepared offer to verified purchase',
        'Full transparens från förberett erbjudande till verifierat köp',
      )}
      actions={<small>{say('No hidden AI guessing', 'Ingen dold AI-gissning')}</small>}
    >
      <ul className={styles.rows}>
        {recentOffers.slice(0, 8).map((offer) => {
          // A status without an entry in the table is treated as prepared. An offer marked
          // 'queued', for example, would show the label and styling of 'prepared' and a dash for
          // the paid amount. This also makes the non-null assertion below hold, so the 'prepared'
          // entry must not be removed.
          const status = statuses[offer.status] ? offer.status : 'prepared';
          return (
            <li key={offer.id}>
              <div>
                <b>{offer.title}</b>
                <small>
                  {personName(offer.fanName, language)} · {personName(offer.creatorName, language)} ·{' '}
                  {offer.media.length} {say('media', 'medier')}
                </small>
                <small>
                  {offer.confidence ? (
                    <RevenueConfidenceBadge level={offer.confidence} />
                  ) : (
                    say('Awaiting verified purchase', 'Inväntar verifierat köp')
                  )}
                </small>
              </div>
              <span className={styles.end}>
                <span className={styles.pair}>
                  <span className={styles.status} data-status={status}>
                    {say(...statuses[status]!)}
                  </span>
                  <b>{money(offer.priceCents)}</b>
                </span>
                <strong>{status === 'purchased' ? money(offer.purchaseAmountCents) : '—'}</strong>
              </span>
            </li>
          );
        })}
      </ul>
    </Panel>
  );
}
