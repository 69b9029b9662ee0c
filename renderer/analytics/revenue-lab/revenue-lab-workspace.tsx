import { Button } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { RevenueLabReport } from '../../../shared/revenue-lab.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { LoadFailure } from '../../shell/ui/load-failure.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { useAppWindow, useCreators } from '../../shell/window-context.tsx';
import type { DashboardData } from '../data/dashboard-data.ts';
import { IconCoin, IconFlask, IconPhoto, IconRefresh, IconTarget, IconUsers } from '../icons.ts';
import { Choices } from '../parts/fields.tsx';
import page from '../parts/analytics-page.module.css';
import {
  CopyVariants,
  LatestPurchases,
  MediaAssets,
  OfferJourney,
  Pacing,
  PricePoints,
  PurchaseDepth,
} from './analyses.tsx';
import { BestSellers } from './best-sellers.tsx';
import { money, percent } from './format.ts';
import { RevenueConfidenceBadge, RevenueMetricCard } from './parts.tsx';
import type { PurchaseScan } from './purchase-scan.ts';
import { type ReportLoad, useReport } from './report-load.ts';
import styles from './revenue-lab-workspace.module.css';
import { localizeRevenueInsight, localizeRevenueRecommendation } from './swedish.ts';

interface RevenueLabWorkspaceProps {
  data: DashboardData;
  scan: PurchaseScan;
}

/** Which priced messages, texts and prices sell, told by verified purchases alone. */
export default function RevenueLabWorkspace({ data, scan }: RevenueLabWorkspaceProps) {
  const { say } = useTexts();
  const scope = useStore(data.state, (state) => state.scope);
  const [days, setDays] = useState(30);
  const load = useReport(scope, days);
  const { data: report, loading, error } = load;
  const isEmpty = report && report.metrics.offers === 0 && report.verifiedMetrics.purchases === 0;
  return (
    <DesktopPage
      className={page.page}
      eyebrow="REVENUE LAB"
      title={say(
        'Sell the next PPV with evidence, not instinct.',
        'Sälj nästa PPV med bevis, inte magkänsla.',
      )}
      subtitle={say(
        'Dovra compares every tracked offer, verified purchase, title, price and media combination to reveal what actually drives revenue.',
        'Dovra jämför varje spårat erbjudande, verifierat köp, titel, pris och mediakombination för att hitta vad som faktiskt driver intäkt.',
      )}
    >
      <Controls scope={scope} days={days} onDays={setDays} load={load} scan={scan} />
      {error && <LoadFailure onRetry={load.reload}>{error}</LoadFailure>}
      <ScanLine scan={scan} />
      {loading && !report && (
        <div className={styles.waiting} role="status" aria-busy="true">
          <i />
          <i />
          <i />
        </div>
      )}
      {isEmpty && !loading && <RevenueLabEmptyState />}
      {report && !isEmpty && <Analysis report={report} />}
    </DesktopPage>
  );
}

interface ControlsProps {
  scope: string;
  days: number;
  onDays: (days: number) => void;
  load: ReportLoad;
  scan: PurchaseScan;
}

function Controls({ scope, days, onDays, load, scan }: ControlsProps) {
  const { say, t } = useTexts();
  const { working } = useCreators();
  const isScanning = useStore(scan.state, ({ running }) => running);
  const creator = working.find(({ id }) => String(id) === scope);
  const scanProgress = load.data?.scanProgress ?? [];
  const isComplete = scanProgress.length > 0 && scanProgress.every(({ historyComplete }) => historyComplete);
  const start = (older: boolean) =>
    void scan.scanFanslyPurchases({
      force: true,
      older,
      activeCreatorId: scope,
      creators: working,
      scanProgress,
      reload: load.reload,
    });
  return (
    <div className={styles.controls}>
      <span>
        {say('View', 'Vy')} <b>{creator?.display_name || creator?.handle || t('allCreators')}</b>
      </span>
      <Choices
        label={say('Time period', 'Tidsperiod')}
        value={days}
        options={[30, 90, 180, 365].map((days) => [days, `${days}d`] as const)}
        onChange={onDays}
      />
      <Button
        size="xs"
        variant="default"
        disabled={load.loading}
        aria-label={say('Refresh', 'Uppdatera')}
        title={say('Refresh', 'Uppdatera')}
        onClick={() => void load.reload()}
      >
        <IconRefresh size={14} className={load.loading ? styles.turning : ''} aria-hidden="true" />
      </Button>
      <Button size="xs" disabled={isScanning} onClick={() => start(false)}>
        {isScanning ? say('Scanning…', 'Skannar…') : say('Sync new purchases', 'Synka nya köp')}
      </Button>
      <Button size="xs" variant="default" disabled={isScanning || isComplete} onClick={() => start(true)}>
        {isComplete
          ? say('All history loaded', 'All historik inläst')
          : say('Load older history', 'Ladda äldre historik')}
      </Button>
    </div>
  );
}

function ScanLine({ scan }: Pick<RevenueLabWorkspaceProps, 'scan'>) {
  const { say } = useTexts();
  const { running, message, error } = useStore(scan.state);
  return (
    <div role="status">
      {(running || message || error) && (
        <p className={styles.scan} data-tone={error ? 'bad' : undefined}>
          {running && <IconRefresh size={14} className={styles.turning} aria-hidden="true" />}
          {error ? `${say('Fansly scan failed', 'Fansly-skanning misslyckades')}: ${error}` : message}
        </p>
      )}
    </div>
  );
}

function RevenueLabEmptyState() {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  const steps = [
    say('Prepare a PPV in Scripts', 'Förbered PPV i Scripts'),
    say('Send to a verified chat', 'Skicka till en verifierad chatt'),
    say('Purchases match automatically', 'Köp matchas automatiskt'),
  ];
  return (
    <section className={styles.empty}>
      <IconFlask size={34} stroke={1.3} aria-hidden="true" />
      <small>REVENUE LAB · LIVE BETA</small>
      <h2>
        {say(
          'Your winning PPV ladder starts with clean data.',
          'Din vinnande PPV-stege börjar med ren data.',
        )}
      </h2>
      <p>
        {say(
          'Send priced scripts from Dovra. When a verified purchase arrives, Revenue Lab links the customer, title, price and media — without guessing.',
          'Skicka prissatta scripts från Dovra. När ett verifierat köp kommer in kopplar Revenue Lab ihop kund, titel, pris och media — utan att gissa.',
        )}
      </p>
      <ol>
        {steps.map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
      <Button onClick={() => navigation.show('scripts')}>{say('Open Scripts', 'Öppna Scripts')}</Button>
    </section>
  );
}

function Analysis({ report }: { report: RevenueLabReport }) {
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
