/*
 * Two report panels about what was sold: the texts tried on the same media bundle, and the single
 * media items found in sold bundles. Both cut the report's lists to a fixed length and number the
 * entries by position, so the order has to be settled before the data gets here. Both draw their
 * pictures and confidence marks with the shared parts and keep no state.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { Empty, Panel } from '../../shell/ui/panel.tsx';
import { money } from './format.ts';
import styles from './panels.module.css';
import { type ReportProps, RevenueConfidenceBadge, RevenueMediaStrip } from './parts.tsx';

/**
 * Shows at most five bundles with three texts each; anything beyond that is dropped without a
 * notice. The number beside a text is its place within its own bundle, so it starts again at 1 for
 * the next one. A variant without a caption keeps its row and figures and gets a substitute text,
 * since its sales still count in the comparison.
 */
export function CopyVariants({ report: { captionExperiments } }: ReportProps) {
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
 * Shows the first eight assets, each passed to the media strip as a list of one. The amount is the
 * revenue of whole bundles that contained the asset, so one sale can appear under several assets:
 * a $20 bundle of three files adds $20 to each of them, not $60 in revenue. That is why every row
 * warns against adding the amounts up.
 */
export function MediaAssets({ report: { mediaAssetPerformance } }: ReportProps) {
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
