/*
 * Holds a report with fixed dates and amounts, so that it looks the same on any day. The top
 * creator's identity is taken from previewCreators.
 */
import type { YesterdayReport } from '../../../shared/dashboard.ts';
import { previewCreators } from '../../shell/preview/team.ts';

/**
 * The list must have a first entry, or loading this module throws.
 */
const { id, display_name, handle, avatar_url } = previewCreators[0]!;

/**
 * The figures depend on each other: 15,992 + 5,200 = 21,192 in total, which is 37.6 percent below
 * 33,947, and 184,740 / 7 gives the daily average of 26,391.
 */
export const previewYesterdayReport: YesterdayReport = {
  reportDay: '2026-08-04',
  comparisonDay: '2026-08-03',
  currency: 'USD',
  hasSyncedData: true,
  needsAttention: 3,
  totals: {
    totalCents: 21_192,
    previousCents: 33_947,
    changePercent: -37.6,
    subscriptionCents: 0,
    mediaCents: 15_992,
    tipCents: 5_200,
    lockedTextCents: 0,
    liveCents: 0,
  },
  rolling7: { totalCents: 184_740, previousCents: 162_500, dailyAverageCents: 26_391, changePercent: 13.7 },
  followers: {
    total: 1544,
    change: 0,
    capturedDay: '2026-08-05',
    oldestCaptureDay: '2026-08-05',
    capturedCreators: 2,
    comparableCreators: 0,
    isBaseline: true,
  },
  leadingCategory: { key: 'media', amountCents: 15_992, previousCents: 24_500 },
  topCreator: { id, display_name, handle, avatar_url, total_cents: 21_192 },
  topFan: { id: 801, display_name: 'Max', handle: '@max', avatar_url: null, total_cents: 8_600 },
  forecast: { basis: 'rolling_7_day_average', lowCents: 19_497, highCents: 22_887 },
};
