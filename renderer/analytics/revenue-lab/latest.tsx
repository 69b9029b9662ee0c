import { useTexts } from '../../shell/texts/texts.tsx';
import { Empty, Panel } from '../../shell/ui/panel.tsx';
import { money, personName } from './format.ts';
import styles from './panels.module.css';
import { type ReportProps, RevenueConfidenceBadge, RevenueMediaStrip } from './parts.tsx';

/**
 * Shows at most five purchases, each with the amount paid for that purchase. The caption is
 * preferred as description and the title steps in when there is none. The media strip likewise
 * gets the thumbnail for purchases whose media items are missing.
 */
export function LatestPurchases({ report: { recentVerifiedPurchases } }: ReportProps) {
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
 * Keys are the status values of an offer, and the same keys go into data-status for styling. Each
 * pair is spread into say, so English has to come first. A new status needs an entry here, or it
 * is shown as prepared.
 */
const statuses: Record<string, readonly [english: string, swedish: string]> = {
  purchased: ['Purchased', 'Köpt'],
  expired: ['Not purchased', 'Ej köpt'],
  sent: ['Sent', 'Skickat'],
  prepared: ['Prepared', 'Förberett'],
};

/**
 * Shows at most eight offers. The price asked is always shown, while the amount below it appears
 * only for purchased offers and is a dash otherwise. An offer without a confidence level has no
 * match yet and says that it is waiting for a purchase.
 */
export function OfferJourney({ report: { recentOffers } }: ReportProps) {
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
          // An unknown status falls back to prepared before it is used, so the label, the styling
          // and the amount agree. It also guarantees that the lookup below finds a pair, which the
          // non-null assertion there depends on.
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
