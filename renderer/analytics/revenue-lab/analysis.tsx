/*
 * Lays out a complete revenue report on one page: key figures first, then data coverage, advice,
 * best sellers and the detail panels, ending with a note on the method. The report comes in as a
 * prop and is passed down unchanged, so all sections describe the same data. The sections defined
 * here only read and format it; the one calculation is the number of repeat purchases. Insights
 * and recommendations are put into the user's language before they are drawn.
 */
import type { RevenueLabReport } from '../../../shared/revenue-lab.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconCoin, IconPhoto, IconTarget, IconUsers } from '../../shell/ui/icons.ts';
import { BestSellers } from './best-sellers.tsx';
import { Pacing, PricePoints, PurchaseDepth } from './buying-panels.tsx';
import { CopyVariants, MediaAssets } from './content-panels.tsx';
import { money, percent } from './format.ts';
import { LatestPurchases, OfferJourney } from './latest.tsx';
import { RevenueConfidenceBadge, RevenueMetricCard } from './parts.tsx';
import styles from './revenue-lab-workspace.module.css';
import { localizeRevenueInsight, localizeRevenueRecommendation } from './swedish.ts';

/**
 * Expects a loaded report, since no section here handles a missing one. Most sections take the
 * whole report and pick their part, but the best sellers get just the list of purchased media.
 */
export function Analysis({ report }: { report: RevenueLabReport }) {
  const { say } = useTexts();
  return (
    <div className={styles.analysis}>
      <Metrics report={report} />
      <DataHealth report={report} />
      <Decisions report={report} />
      <BestSellers variants={report.purchasedMedia} />
      <div className={styles.three}>
        <PricePoints report={report} />
        <PurchaseDepth report={report} />
        <Pacing report={report} />
      </div>
      <div className={styles.two}>
        <CopyVariants report={report} />
        <MediaAssets report={report} />
        <LatestPurchases report={report} />
        <OfferJourney report={report} />
      </div>
      <p className={styles.method}>
        <b>{say('How Dovra calculates:', 'Så räknar Dovra:')}</b>{' '}
        {say(
          'A purchase is linked only when customer, creator and either exact media or an unambiguous price + time combination match. Small samples are marked as early signals.',
          'Ett köp länkas bara när kund, modell och antingen exakt media eller en entydig kombination av pris + tid stämmer. Små datamängder märks som tidiga signaler.',
        )}
      </p>
    </div>
  );
}

function Metrics({ report: { verifiedMetrics } }: { report: RevenueLabReport }) {
  const { say } = useTexts();
  // Repeat purchases are those beyond each buyer's first: 12 purchases by 9 buyers give 3. The
  // floor of 0 below keeps a negative number off the card should buyers ever exceed purchases.
  // `matchedOffers` is set against purchases, so 7 of 12 appears as 7/12.
  const { purchases, buyers, revenueCents, averageOrderCents, matchedOffers } = verifiedMetrics;
  return (
    <div className={styles.metrics}>
      <RevenueMetricCard
        Icon={IconPhoto}
        label={say('Verified PPV purchases', 'Verifierade PPV-köp')}
        value={purchases}
        detail={`${buyers} ${say('paying customers', 'betalande kunder')}`}
      />
      <RevenueMetricCard
        Icon={IconCoin}
        label={say('Verified PPV revenue', 'Verifierad PPV-intäkt')}
        value={money(revenueCents)}
        detail={`${money(averageOrderCents)} ${say('average order', 'snittköp')}`}
        tone="green"
      />
      <RevenueMetricCard
        Icon={IconUsers}
        label={say('Buyers', 'Köpare')}
        value={buyers}
        detail={`${Math.max(0, purchases - buyers)} ${say('repeat purchases', 'återköp')}`}
        tone="blue"
      />
      <RevenueMetricCard
        Icon={IconTarget}
        label={say('Script attribution', 'Scriptkoppling')}
        value={`${matchedOffers}/${purchases}`}
        detail={say('exactly linked to sends', 'exakt kopplade till utskick')}
        tone="amber"
      />
    </div>
  );
}

function DataHealth({ report: { dataQuality, metrics } }: { report: RevenueLabReport }) {
  const { say } = useTexts();
  // The base for the purchase figures only. Complete details are counted against the imported
  // purchases, while identified customers are counted against the tracked offers, so the two
  // fractions can have different denominators. Both are plain text and not divided, which lets an
  // empty period read 0/0.
  const all = dataQuality.importedPurchasesAnalyzed;
  const complete = `${dataQuality.purchasesWithCompleteDetails}/${all}`;
  const identified = `${metrics.identifiedOffers}/${metrics.offers}`;
  return (
    <section className={styles.health} data-ready={dataQuality.ready}>
      <div>
        <b>{say('Analyzed purchase data', 'Analyserad köpdata')}</b>
        <p>
          {say(
            `${all} imported verified purchases in this period were analyzed. ${complete} include both full PPV copy and the complete media bundle. ${identified} tracked sends can also be tied to an exact customer.`,
            `${all} importerade, verifierade köp i perioden har analyserats. ${complete} innehåller både full PPV-text och hela mediapaketet. ${identified} spårade utskick kan dessutom kopplas till exakt kund.`,
          )}
        </p>
      </div>
      <p>
        <strong>{percent(dataQuality.purchaseAnalysisCoverage)}</strong>
        <small>{say('of imported purchases analyzed', 'av importerade köp analyserade')}</small>
      </p>
    </section>
  );
}

/** The leading insight, and what to do about it. */
function Decisions({ report }: { report: RevenueLabReport }) {
  const { say, language } = useTexts();
  // Only the first insight is shown, so the report's order decides which one leads. With no
  // insights the argument is undefined, and the signal section is left out when nothing comes
  // back. The recommendations below are drawn regardless of it.
  const insight = localizeRevenueInsight(report.insights[0], language);
  return (
    <>
      {insight && (
        <section className={styles.signal}>
          <small>{say('REVENUE SIGNAL', 'INTÄKTSSIGNAL')}</small>
          <h2>{insight.title}</h2>
          <p>{insight.body}</p>
          <small>{say('Verified matches only', 'Endast verifierade matchningar')}</small>
        </section>
      )}
      <section className={styles.decisions}>
        <header>
          <h2>{say('Next best decisions', 'Nästa bästa beslut')}</h2>
          <p>
            {say(
              'Actionable moves with visible evidence and confidence',
              'Konkreta åtgärder med synlig evidens och datastyrka',
            )}
          </p>
        </header>
        <div className={styles.two}>
          {report.optimizationRecommendations.map((recommendation) => {
            // Everything drawn comes from the localized result, including the id used as the React
            // key. Localizing must therefore keep the ids distinct.
            const { id, title, body, evidence, confidence } = localizeRevenueRecommendation(
              recommendation,
              language,
            );
            return (
              <article key={id}>
                <RevenueConfidenceBadge level={confidence} />
                <h3>{title}</h3>
                <p>{body}</p>
                <small>{evidence}</small>
              </article>
            );
          })}
        </div>
      </section>
    </>
  );
}
