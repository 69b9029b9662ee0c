/*
 * Writes daily revenue as separated text, with a head in the user's language and one line for each
 * row given. The separator and the amount format both come from csvMarks, so they suit the same
 * locale.
 */
import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import { restOfDay } from './model.ts';
import { csvMarks } from '../download.ts';
import type { Texts } from '../../shell/texts/texts.tsx';

const columns = [
  ['amount_cents', 'Total revenue', 'Total intäkt'],
  ['subscription_cents', 'Subscriptions', 'Prenumerationer'],
  ['media_cents', 'Media sales', 'Medieförsäljning'],
  ['tip_cents', 'Tips', 'Dricks'],
  ['locked_text_cents', 'Locked text', 'Låst text'],
  ['live_cents', 'Lives', 'Livesändningar'],
] as const;

/** The period's days as a table for a spreadsheet, each with its sign, so that its columns add up. */
export function insightsCsv(
  rows: readonly Partial<DailyRevenueRow>[],
  say: Texts['say'],
  locale: string,
): string {
  const { separator, amount } = csvMarks(locale);
  const head = [
    say('Date', 'Datum'),
    ...columns.map(([, english, swedish]) => say(english, swedish)),
    say('Other', 'Övrigt'),
    say('Refunds', 'Återbetalningar'),
  ];
  // The rest of a day fills one of the last two columns. A total of -2000 with 300 in tips and 200
  // from lives leaves -2500: 0.00 under Other, -25.00 under Refunds.
  const days = rows.map((row) => [
    (row.date ?? '').slice(0, 10),
    ...columns.map(([field]) => amount(row[field] ?? 0)),
    amount(Math.max(0, restOfDay(row))),
    amount(Math.min(0, restOfDay(row))),
  ]);
  return [head, ...days].map((cells) => cells.join(separator)).join('\n');
}
