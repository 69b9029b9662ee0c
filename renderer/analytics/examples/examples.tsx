/*
 * Offers the overview screen alone, with the example dashboard as its data.
 */
import type { Examples } from '../../shell/screen-group.ts';
import { previewDashboard } from './dashboard.ts';

export const analyticsExamples: Examples = {
  answers: { 'GET /api/dashboard': previewDashboard },
  screens: { overview: 'overview' },
};
