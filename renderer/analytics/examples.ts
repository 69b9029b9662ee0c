/*
 * Answers the dashboard request with the example figures and names three screens to show.
 */
import type { Examples } from '../shell/screen-group.ts';
import { previewDashboard } from './examples/dashboard.ts';

export const analyticsExamples: Examples = {
  answers: { 'GET /api/dashboard': previewDashboard },
  screens: { overview: 'overview', analytics: 'analytics', income: 'income' },
};
