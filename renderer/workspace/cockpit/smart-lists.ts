/*
 * Turns the dashboard's smart lists into a strip of labels, hints and counts, in the fixed order
 * of the table below.
 */
import type { DashboardPayload, SmartList } from '../../../shared/dashboard.ts';
import type { TextKey } from '../../shell/texts/dictionary/index.ts';

const lists: [list: SmartList, label: TextKey, hint: TextKey][] = [
  ['whales', 'whales', 'highSpenders'],
  ['vip', 'vip', 'priorityInbox'],
  ['cold', 'cold', 'needsReengage'],
  ['newFans', 'newFans', 'thisWeek'],
];

/**
 * A given count wins, even 0; otherwise the length of the list is used, and 0 when the dashboard
 * is null or lacks both.
 */
export const smartListStrip = (
  dashboard: Partial<Pick<DashboardPayload, 'smartLists' | 'smartListCounts'>> | null,
) =>
  lists.map(([list, label, hint]) => ({
    label,
    hint,
    count: dashboard?.smartListCounts?.[list] ?? dashboard?.smartLists?.[list]?.length ?? 0,
  }));
