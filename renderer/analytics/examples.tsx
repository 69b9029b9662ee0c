/*
 * Sets up the example screens: two load their code on demand, and one of those lies under an open
 * report. The dashboard request is answered with example figures.
 */
import { lazy, type ComponentType } from 'react';
import { lazyScreen, type Examples } from '../shell/screen-group.ts';
import type { AnalyticsProps } from './data/use-dashboard.ts';
import { previewDashboard } from './examples/dashboard.ts';
import { previewYesterdayReport } from './examples/yesterday-report.ts';

/**
 * reportOver and the modal are declared further down, so call this only once the module has
 * finished loading.
 */
export const analyticsExamples = (props: AnalyticsProps): Examples => ({
  answers: { 'GET /api/dashboard': previewDashboard },
  screens: {
    overview: 'overview',
    analytics: 'analytics',
    income: 'income',
    leaderboard: lazyScreen(() => import('./leaderboard/leaderboard-countdown.tsx')),
    'yesterday-report': reportOver(lazyScreen(() => import('./overview/command-center.tsx'), props)),
  },
});

/**
 * Made once at module level, since a lazy component created during a render would be mounted anew
 * each time. While it loads it suspends, so a Suspense boundary is needed above it.
 */
const YesterdayReportModal = lazy(() => import('./brief/yesterday-report.tsx'));

/** The brief as it opens over a screen. It stays, so that it can be looked at. */
const reportOver = (Screen: ComponentType) => () => (
  <>
    <Screen />
    <YesterdayReportModal report={previewYesterdayReport} onClose={() => undefined} />
  </>
);
