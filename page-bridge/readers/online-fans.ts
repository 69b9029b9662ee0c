/*
 * Counts and names the fans online from what the page shows. The count comes from phrases in the
 * page's text such as "Online fans (23)", the names from visible rows that say "online". The two
 * are gathered apart, so the count may be larger than the list, which holds each name once and
 * stops at 100.
 */
import { cleanText, COUNT, countOf } from '../dom/texts.ts';
import type { PageView } from './page-view.ts';

export interface OnlineFans {
  onlineCount: number;
  onlineFans: { name: string }[];
  /** False when the page shows no list of them: the count is then unknown, not 0. */
  onlineObserved: boolean;
}

const COUNTS = new RegExp(
  String.raw`online\s*fans\s*\(?\s*(${COUNT})\b|(?<![\d.,])(${COUNT})\s*online\s*fans`,
  'gi',
);
const ROWS = 'li, button, [role="listitem"], [class*="online" i], [class*="fan" i]';
const MAX_FANS = 100;

export function onlineFansSnapshot({ text, onScreen }: PageView): OnlineFans {
  const counts = [...text.matchAll(COUNTS)].map(([, after, before]) => countOf(after ?? before));
  const names = new Set<string>();
  for (const { node } of onScreen) {
    if (names.size === MAX_FANS) break;
    const name = node.matches(ROWS) ? nameInRow(cleanText(node.textContent)) : '';
    if (name) names.add(name);
  }
  return {
    onlineCount: Math.max(0, ...counts),
    onlineFans: [...names].map((name) => ({ name })),
    onlineObserved: counts.length > 0 || names.size > 0,
  };
}

function nameInRow(row: string): string {
  if (row.length < 3 || row.length > 80 || !/\bonline\b/i.test(row)) return '';
  if (/online fans|notifications|pop-up|refresh/i.test(row)) return '';
  // "3 Ada Online" becomes "Ada": the status goes first, then a number of up to three digits at
  // the start.
  return cleanText(row.replace(/\bonline\b/gi, '').replace(/^\s*\d{1,3}\b/, ''));
}
