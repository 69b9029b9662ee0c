import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import { csvMarks } from '../download.ts';
import type { Texts } from '../../shell/texts/texts.tsx';

const columns = [
  ['amount_cents', 'Total revenue', 'Total intäkt'],
  ['subscription_cents', 'Subscriptions', 'Prenumerationer'],
  ['media_cents', 'Media sales', 'Medieförsäljning'],
  ['tip_cents', 'Tips', 'Dricks'],
  ['locked_text_cents', 'Locked text', 'Låst text'],
] as const;

/** The period's days as a table for a spreadsheet. */
export function insightsCsv(
  rows: readonly Partial<DailyRevenueRow>[],
  say: Texts['say'],
  locale: string,
): string {
  const { separator, amount } = csvMarks(locale);
  const head = [say('Date', 'Datum'), ...columns.map(([, english, swedish]) => say(english, swedish))];
  const days = rows.map((row) => [
    (row.date ?? '').slice(0, 10),
    ...columns.map(([field]) => amount(row[field] ?? 0)),
  ]);
  return [head, ...days].map((cells) => cells.join(separator)).join('\n');
}
