/*
 * Draws what a fan has paid: the lifetime total, the videos already bought, the revenue by kind
 * and the single purchases, with a footer on where the data came from. One commerce object feeds
 * all the sections, and each takes the part it needs without changing it. The video list is worked
 * out from the purchases, while the totals are shown as they were delivered and not added up here.
 */
import { useMemo } from 'react';
import { formatCents, localTime } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useHasCloud } from '../../shell/window-context.tsx';
import styles from './commerce-summary.module.css';
import { CommercePurchaseRow } from './commerce-purchase-row.tsx';
import { earningKind, earningKinds } from './earning-kinds.tsx';
import type { FanCommerce } from './fan-history.ts';
import { PaidVideoCard } from './paid-video-card.tsx';
import { buildPurchasedVideoList } from './purchased-videos.ts';

export function CommerceSummary({ commerce }: { commerce: FanCommerce }) {
  const { language, say } = useTexts();
  // Purchases are drawn in the order they arrive, so whoever fills this object must put the newest
  // first for the heading to hold. Without a syncedAt the footer's time stays empty.
  const { purchases, totals, source, syncedAt } = commerce;
  const hasCloud = useHasCloud();
  // The source is asked before the cloud: data straight from the earnings API is called live from
  // Fansly even in a window that has a cloud. The cloud only decides the wording for other
  // sources.
  const isLive = source === 'fansly-earnings-api';
  return (
    <>
      <TotalCard commerce={commerce} />
      <PaidVideos commerce={commerce} />
      <Breakdown totals={totals} />
      <section className={styles.section}>
        <header>
          <div>
            <h3>{say('Fansly earnings activity', 'Fansly-intäktsaktivitet')}</h3>
            <small>{say('Direct from Earnings · newest first', 'Direkt från Earnings · nyast först')}</small>
          </div>
          <b>{purchases.length}</b>
        </header>
        {purchases.length > 0 ? (
          <ul className={styles.rows}>
            {purchases.map((purchase) => (
              <CommercePurchaseRow key={purchase.id} purchase={purchase} />
            ))}
          </ul>
        ) : (
          <div className={styles.empty}>
            <b>{say('No earnings reported', 'Inga intäkter rapporterade')}</b>
            <p>
              {say(
                'Fansly verified the customer but does not report any earnings for this account yet.',
                'Fansly har verifierat kunden men rapporterar ännu inga intäkter för kontot.',
              )}
            </p>
          </div>
        )}
      </section>
      <footer className={styles.footer}>
        <i aria-hidden="true" />
        {isLive
          ? say('Live directly from Fansly', 'Live direkt från Fansly')
          : hasCloud
            ? say('Live from Dovra Cloud', 'Live från Dovra Cloud')
            : say('Saved in Dovra', 'Sparat i Dovra')}
        <time>{syncedAt && localTime(syncedAt, language, { seconds: true })}</time>
      </footer>
    </>
  );
}

function TotalCard({ commerce: { totals, purchases } }: { commerce: FanCommerce }) {
  const { say } = useTexts();
  // An empty currency falls back as well as a missing one, which ?? would let through.
  const currency = totals.currency || 'USD';
  // A count of 0 also passes on to the next: activityCount 0 with transactionCount 12 shows 12,
  // and with neither it shows 0. The net amount below works differently, as only null or undefined
  // falls back to the total and a net of 0 is kept.
  const count = totals.activityCount || totals.transactionCount || 0;
  return (
    <section className={styles.total}>
      <small>
        {say('Synced from Fansly · lifetime recorded', 'Synkat från Fansly · totalt registrerat')}
      </small>
      <strong>{formatCents(totals.totalCents, totals.currency || purchases[0]?.currency)}</strong>
      <p>
        {say('Net to you', 'Netto till dig')}
        <b>{formatCents(totals.netTotalCents ?? totals.totalCents, currency)}</b>
      </p>
      <small>
        {say(
          `${count} synced earnings records · ${currency} · fees and reversals follow the latest sync`,
          `${count} synkade intäktsposter · ${currency} · avgifter och återföringar följer senaste sync`,
        )}
      </small>
    </section>
  );
}

function PaidVideos({ commerce: { mediaPurchases, purchases } }: { commerce: FanCommerce }) {
  const { say } = useTexts();
  // Joins the separate media purchases, which may be absent, with the general ones, and lets the
  // builder pick the videos out of both. The memo depends on the two source arrays, since the
  // joined one is new at each draw and would make it useless. It holds as long as those arrays are
  // replaced and not changed in place.
  const videos = useMemo(
    () => buildPurchasedVideoList([...(mediaPurchases ?? []), ...purchases]),
    [mediaPurchases, purchases],
  );
  // Serves as the heading and as the section's label, so both say the same in either language.
  const title = say('Already purchased videos', 'Redan köpta videos');
  return (
    <section className={styles.section} aria-label={title}>
      <header>
        <div>
          <h3>{title}</h3>
          <small>
            {say(
              "Matched to this customer's synced purchase history · review before resending",
              'Matchat mot kundens synkade köphistorik · granska innan du skickar igen',
            )}
          </small>
        </div>
        <b>{videos.length}</b>
      </header>
      {videos.length > 0 ? (
        <ul className={styles.strip}>
          {videos.map((video, index) => (
            <PaidVideoCard key={video.id} video={video} index={index} />
          ))}
        </ul>
      ) : (
        <div className={styles.empty}>
          <b>{say('No unlocked videos yet', 'Inga upplåsta videos ännu')}</b>
          <p>
            {say(
              'Videos that were only sent or never paid for are never shown here.',
              'Videos som bara skickats eller inte betalats visas aldrig här.',
            )}
          </p>
        </div>
      )}
    </section>
  );
}

function Breakdown({ totals }: Pick<FanCommerce, 'totals'>) {
  const { say } = useTexts();
  // Rows follow the order of the keys in earningKinds, not the size of the amounts. A kind whose
  // total is missing, zero or negative is left out: with 500 cents in one kind and 0 in the
  // others, a single row remains. The cast is there because Object.keys gives plain strings, which
  // couldn't index the totals.
  const types = (Object.keys(earningKinds) as (keyof typeof earningKinds)[]).filter(
    (type) => totals[type] > 0,
  );
  // Returns a sentence in place of the list, so that no empty dl is drawn.
  if (types.length === 0) {
    return (
      <p className={styles.empty}>
        {say('No categorized revenue recorded yet.', 'Ingen uppdelad intäkt registrerad ännu.')}
      </p>
    );
  }
  return (
    <dl className={styles.breakdown}>
      {types.map((type) => {
        const { label, Icon } = earningKind(type);
        return (
          <div key={type}>
            <dt>
              <Icon size={14} aria-hidden="true" />
              {say(...label)}
            </dt>
            <dd>{formatCents(totals[type], totals.currency || 'USD')}</dd>
          </div>
        );
      })}
    </dl>
  );
}
