/*
 * Draws the Revenue Lab page and turns the user's choices into report requests and purchase scans.
 * The scope comes from the dashboard's store and the period from the page's own state; a change of
 * either goes to `reports.show`, and the result comes back through the store in `reports.state`.
 * The controls read that same store to tell whether the report on screen is the chosen one. Scans
 * report through a store of their own, and get the report's reload function to call.
 */
import { Button } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { LoadFailure } from '../../shell/ui/load-failure.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { useCreators } from '../../shell/window-context.tsx';
import type { DashboardData } from '../data/dashboard-data.ts';
import { IconRefresh } from '../../shell/ui/icons.ts';
import { Choices } from '../../shell/ui/choices.tsx';
import page from '../parts/analytics-page.module.css';
import { creatorScopeName } from '../parts/scope-name.ts';
import { Analysis } from './analysis.tsx';
import { RevenueLabEmptyState } from './empty-state.tsx';
import type { PurchaseScan } from './purchase-scan.ts';
import type { ReportData } from './report-data.ts';
import styles from './revenue-lab-workspace.module.css';

interface RevenueLabWorkspaceProps {
  data: DashboardData;
  scan: PurchaseScan;
  reports: ReportData;
}

/** Which priced messages, texts and prices sell, told by verified purchases alone. */
export default function RevenueLabWorkspace({ data, scan, reports }: RevenueLabWorkspaceProps) {
  const { say } = useTexts();
  const scope = useStore(data.state, (state) => state.scope);
  const [days, setDays] = useState(30);
  const { report, wanted, shown, loading, error } = useStore(reports.state);
  // Needs no cleanup of its own: `show` replaces the wanted address, and the load it starts aborts
  // the one before.
  useEffect(() => reports.show(scope, days), [reports, scope, days]);
  // Kept apart from the effect above because `leave` empties the whole state. As a cleanup up
  // there it would wipe the report at each change of period, and nothing would stay on screen
  // while the next one loads.
  useEffect(() => () => reports.leave(), [reports]);
  // Both counts must be zero. A report with no tracked offers but 3 verified purchases still gets
  // its analysis.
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
      <Controls scope={scope} days={days} onDays={setDays} reports={reports} scan={scan} />
      {error && <LoadFailure onRetry={reports.reload}>{error}</LoadFailure>}
      <ScanLine scan={scan} />
      {loading && !report && (
        <div className={styles.waiting} role="status" aria-busy="true">
          <span>{say('Loading Revenue Lab…', 'Laddar Revenue Lab…')}</span>
          <i />
          <i />
          <i />
        </div>
      )}
      {isEmpty && !loading && <RevenueLabEmptyState />}
      {report && !isEmpty && (
        // The figures of another period or creator look it until the chosen ones arrive.
        <div className={page.content} data-stale={shown !== wanted} aria-busy={shown !== wanted}>
          <Analysis report={report} />
        </div>
      )}
    </DesktopPage>
  );
}

interface ControlsProps {
  scope: string;
  days: number;
  onDays: (days: number) => void;
  reports: ReportData;
  scan: PurchaseScan;
}

/**
 * Scope, period and creators decide what a scan covers, while the report on screen tells how far
 * earlier scans came. That progress counts only if the report belongs to the current choice.
 */
function Controls({ scope, days, onDays, reports, scan }: ControlsProps) {
  const { say, t } = useTexts();
  const { working } = useCreators();
  const isScanning = useStore(scan.state, ({ running }) => running);
  const { report, wanted, shown, loading } = useStore(reports.state);
  // After a switch from 30 to 90 days `wanted` ends in days=90 while `shown` still ends in
  // days=30, so this is false until the new report lands.
  const isKnown = shown === wanted;
  const scanProgress = (isKnown && report?.scanProgress) || [];
  // `every` is true for an empty list, so without the length check the button would claim that all
  // history is loaded before any progress is known.
  const isComplete = scanProgress.length > 0 && scanProgress.every(({ historyComplete }) => historyComplete);
  // `reload` goes along without a period, since it looks up the wanted address when it is called.
  // A scan begun at 30 days thus refreshes the 365-day report if the user has switched meanwhile.
  const start = (older: boolean) =>
    void scan.scanFanslyPurchases({
      force: true,
      older,
      activeCreatorId: scope,
      creators: working,
      scanProgress,
      reload: reports.reload,
    });
  return (
    <div className={styles.controls}>
      <span>
        {say('View', 'Vy')} <b>{creatorScopeName(working, scope, t, 'allCreators')}</b>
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
        disabled={loading}
        aria-label={say('Refresh', 'Uppdatera')}
        title={say('Refresh', 'Uppdatera')}
        onClick={() => void reports.reload()}
      >
        <IconRefresh size={14} className={loading ? styles.turning : ''} aria-hidden="true" />
      </Button>
      <Button size="xs" disabled={isScanning} onClick={() => start(false)}>
        {isScanning ? say('Scanning…', 'Skannar…') : say('Sync new purchases', 'Synka nya köp')}
      </Button>
      <Button
        size="xs"
        variant="default"
        disabled={isScanning || isComplete || !isKnown}
        onClick={() => start(true)}
      >
        {isComplete
          ? say('All history loaded', 'All historik inläst')
          : say('Load older history', 'Ladda äldre historik')}
      </Button>
    </div>
  );
}

/**
 * The status element stays in the page even when it has nothing to say, because screen readers
 * announce changes inside a live region more dependably than a region that has just been added. An
 * error takes the place of the message.
 */
function ScanLine({ scan }: Pick<RevenueLabWorkspaceProps, 'scan'>) {
  const { say } = useTexts();
  const { running, message, error } = useStore(scan.state);
  return (
    <div role="status" className={styles.outcome}>
      {(running || message || error) && (
        <p className={styles.scan} data-tone={error ? 'bad' : undefined}>
          {running && <IconRefresh size={14} className={styles.turning} aria-hidden="true" />}
          {error ? `${say('Fansly scan failed', 'Fansly-skanning misslyckades')}: ${error}` : message}
        </p>
      )}
    </div>
  );
}
