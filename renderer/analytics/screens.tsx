/*
 * Builds the analytics part of the app: its stores once per group, and the screens that read them.
 * One dashboard store feeds the live updates, the report loader and all four views, so a scope
 * chosen in one place holds in the others. The views load their code through dynamic imports.
 */
import { lazy, useEffect } from 'react';
import { useStore } from 'zustand';
import { hasCloud } from '../shell/live/cloud-watch.ts';
import { lazyScreen, type CreateScreenGroup } from '../shell/screen-group.ts';
import { createDailyBrief, type DailyBrief } from './brief/daily-brief.ts';
import { createDashboardData } from './data/dashboard-data.ts';
import { createLiveDashboard } from './data/live-dashboard.ts';
import { IconChartAreaLine, IconFlask, IconHome, IconWallet } from '../shell/ui/icons.ts';
import { createPurchaseScan } from './revenue-lab/purchase-scan.ts';
import { createReportData } from './revenue-lab/report-data.ts';

export const analyticsScreens: CreateScreenGroup = (app) => {
  // The calendar is handed over as a function, so a later change of it is seen at the next read.
  const data = createDashboardData(app.service, app.cache, {
    calendar: () => app.calendar.getState().calendar,
    clock: app.fanslyClock,
  });
  const live = createLiveDashboard(app, data);
  const brief = createDailyBrief(app);
  const scan = createPurchaseScan(app.environment.bridge, app.texts, () =>
    hasCloud(app.cloud.state.getState().health),
  );
  // Made here and not in the workspace because it subscribes to the dashboard store and never
  // unsubscribes. One made per visit would add a further listener each time.
  const reports = createReportData(app.service, data);
  const props = { data, pulse: live.pulse };
  return {
    views: [
      {
        id: 'overview',
        label: ['Overview', 'Översikt'],
        Icon: IconHome,
        Screen: lazyScreen(() => import('./overview/command-center.tsx'), props),
      },
      {
        id: 'revenue-lab',
        label: ['Revenue Lab', 'Revenue Lab'],
        Icon: IconFlask,
        Screen: lazyScreen(() => import('./revenue-lab/revenue-lab-workspace.tsx'), {
          data,
          scan,
          reports,
        }),
      },
      {
        id: 'analytics',
        label: ['Creator analytics', 'Modellanalys'],
        Icon: IconChartAreaLine,
        Screen: lazyScreen(() => import('./insights/insights-workspace.tsx'), props),
      },
      {
        id: 'income',
        label: ['Income', 'Intäkter'],
        Icon: IconWallet,
        Screen: lazyScreen(() => import('./income/payouts-workspace.tsx'), props),
      },
    ],
    examples: async () => (await import('./examples.tsx')).analyticsExamples(props),
    overlays: [() => <Brief brief={brief} />],
    realtime: live.realtime,
    // Starts the live updates and the brief, and returns one function that stops both. The caller
    // must keep it and call it when the sign-in ends.
    whileSignedIn() {
      const stops = [live.follow(), brief.offer()];
      return () => stops.forEach((stop) => stop());
    },
  };
};

const YesterdayReportModal = lazy(() => import('./brief/yesterday-report.tsx'));

/**
 * The same `noteFocus` reference is added and removed, as the browser needs to find the listener
 * again. The lazy modal is rendered only once there is a report, so its code isn't fetched before.
 */
function Brief({ brief }: { brief: DailyBrief }) {
  useEffect(() => {
    window.addEventListener('focus', brief.noteFocus);
    return () => window.removeEventListener('focus', brief.noteFocus);
  }, [brief]);
  const report = useStore(brief.state, (state) => state.report);
  return report && <YesterdayReportModal report={report} onClose={brief.close} />;
}
