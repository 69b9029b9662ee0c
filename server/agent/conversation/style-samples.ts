/*
 * Collects examples of how a creator writes, cleaned of fan names. Pinned lines from the settings
 * come first, then the newest own messages with the purchases that followed them. Both kinds go
 * through the same set of ordinary words, are merged without duplicates and cut to a common limit.
 */
import { OWN_VOICE } from '../../store/crm-tables.ts';
import type { Reader } from '../../store/database.ts';
import { normalizeOndiVoiceLines } from '../settings/settings.ts';
import { safeJsonArray } from '../../base/values.ts';
import { fanNames, namesIn, ordinaryWords, withoutNames } from './fan-names.ts';

/**
 * Applies to the learned messages in the query and again to the merged list. With 10 pinned lines
 * and 240 learned ones, all different, the 10 oldest messages drop out.
 */
const mostSamples = 240;

/** One example of the creator's own writing. */
export interface OndiStyleSample {
  /**
   * The text after names were cut out, so it may differ from the stored message.
   */
  body: string;
  /**
   * Null for a pinned example, which belongs to no message.
   */
  createdAt: string | null;
  /** What the fan bought in the twelve hours after it. */
  verifiedPurchasesAfter: number;
  /**
   * The sum of the purchased offers in cents. An offer bought within twelve hours of several
   * messages counts for each of them.
   */
  verifiedRevenueAfterCents: number;
  /** An example that the operator chose, in contrast to one found in the chats. */
  isPinnedExample: boolean;
}

/** The operator's examples, then the creator's newest own messages. */
export function ondiStyleSamples(db: Reader, creatorId: number): OndiStyleSample[] {
  const pinned = db.value<string>(
    'SELECT pinned_voice_examples FROM ai_agent_settings WHERE creator_id = ?',
    [creatorId],
  );
  const lines = normalizeOndiVoiceLines(safeJsonArray(pinned));
  // Needed by both kinds of sample, and read once since it goes through up to a thousand messages.
  const ordinary = ordinaryWords(db, creatorId);
  // Nobody knows to whom a pinned line went, so the names found in any of them are cut out of all
  // of them.
  const names = namesIn(db, creatorId, lines);
  const samples = [
    ...lines.map((line) => ({
      body: withoutNames(line, names, ordinary),
      createdAt: null,
      verifiedPurchasesAfter: 0,
      verifiedRevenueAfterCents: 0,
      isPinnedExample: true,
    })),
    ...learnedSamples(db, creatorId, ordinary),
  ];
  // The first sample with a text wins and keeps its place. A pinned line therefore beats a learned
  // twin, and a newer message an older one, whose purchases are then not added.
  const unique = new Map<string, OndiStyleSample>();
  for (const sample of samples) {
    // Compared after the names are gone: "Hey Marcus" and "hey Anna" become one sample if both are
    // names of the fans concerned. A message that was nothing but a name is empty by now and is
    // dropped.
    const key = sample.body.toLocaleLowerCase('sv');
    if (key && !unique.has(key)) unique.set(key, sample);
  }
  return [...unique.values()].slice(0, mostSamples);
}

/** Fansly's copies of the agent's own replies are left out, or the agent would learn from itself. */
const learnedSamples = (db: Reader, creatorId: number, ordinary: ReadonlySet<string>): OndiStyleSample[] =>
  db
    .all<{ body: string; names: string | null; created_at: string; purchases: number; revenue: number }>(
      `SELECT trim(m.body) AS body, ${fanNames('m.fan_id')} AS names, m.created_at, COUNT(o.id) AS purchases,
         COALESCE(SUM(o.purchase_amount_cents), 0) AS revenue
       FROM (
         SELECT * FROM messages WHERE creator_id = @creatorId AND ${OWN_VOICE} AND NOT EXISTS (
           SELECT 1 FROM ai_agent_drafts d JOIN messages asked ON asked.id = d.source_message_id
           WHERE d.fan_id = messages.fan_id AND d.creator_id = @creatorId AND d.status = 'sent'
             AND lower(trim(d.body)) = lower(trim(messages.body))
             AND julianday(messages.created_at) BETWEEN julianday(asked.created_at)
               AND julianday(asked.created_at) + 30.0 / 1440)
         ORDER BY created_at DESC, id DESC LIMIT ${mostSamples}) AS m
       LEFT JOIN ppv_offers o ON o.fan_id = m.fan_id AND o.creator_id = @creatorId AND o.status = 'purchased'
         AND julianday(o.purchased_at) BETWEEN julianday(m.created_at) AND julianday(m.created_at) + 0.5
       GROUP BY m.id ORDER BY m.created_at DESC, m.id DESC`,
      { creatorId },
    )
    .map((row) => ({
      body: withoutNames(row.body, row.names, ordinary),
      createdAt: row.created_at,
      verifiedPurchasesAfter: row.purchases,
      verifiedRevenueAfterCents: row.revenue,
      isPinnedExample: false,
    }));
