import { type Clock, parseInstant } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { recordDelivery } from './record.ts';

const windowMs = 30 * 60_000;
const draftsLookedAt = 12;

/** Drafts that wait or may have been sent, each with the time of the message, purchase or offer that it answers. */
const waitingDrafts = `
  FROM ai_agent_drafts d
  LEFT JOIN messages m ON m.id = d.source_message_id AND m.direction = 'inbound'
  LEFT JOIN events e ON e.id = d.trigger_event_id
  LEFT JOIN ppv_offers o ON o.id = d.trigger_offer_id
  WHERE (d.status = 'pending' OR d.status = 'rejected' AND d.ordered_at IS NOT NULL)`;
const askedAt = 'COALESCE(m.created_at, e.created_at, o.sent_at, d.ordered_at)';

/** Fansly may change the white space of a text on its way. */
const normalizeOndiDeliveryBody = (text: string): string => text.replaceAll(/\s+/g, ' ').trim();

/**
 * Marks the pending draft whose text Fansly shows as sent. The window's own report of a delivery can get lost after
 * Fansly has accepted the message. Answers the number of drafts marked.
 */
export function reconcileOndiDraftFromFanslyOutbound(
  { db, clock }: { db: Writer; clock: Clock },
  creatorId: number,
  fanId: number,
  { body, createdAt, attachmentIds }: { body: string; createdAt: string; attachmentIds?: unknown },
): number {
  const text = normalizeOndiDeliveryBody(body);
  const sentAt = parseInstant(createdAt);
  if (!text || Number.isNaN(sentAt)) return 0;
  const drafts = db.all<AiAgentDraftRow & { asked_at: string }>(
    `SELECT d.*, ${askedAt} AS asked_at ${waitingDrafts} AND d.creator_id = ? AND d.fan_id = ?
     ORDER BY d.id DESC LIMIT ${draftsLookedAt}`,
    [creatorId, fanId],
  );
  const draft = drafts.find(
    (candidate) =>
      normalizeOndiDeliveryBody(candidate.body) === text &&
      isWithinWindow(parseInstant(candidate.asked_at), sentAt),
  );
  return draft && recordDelivery({ db, clock }, draft, createdAt, attachmentIds) ? 1 : 0;
}

/** The same for every message stored already. Runs before each snapshot, so that none brings an answered chat back. */
export function reconcileStoredOndiDeliveries(deps: { db: Writer; clock: Clock }, agencyId: number): number {
  const { db } = deps;
  const asked = db.all<{ creator_id: number; fan_id: number; asked_at: string }>(
    `SELECT DISTINCT d.creator_id, d.fan_id, ${askedAt} AS asked_at ${waitingDrafts}
       AND d.creator_id IN (SELECT id FROM creators WHERE agency_id = ?)`,
    [agencyId],
  );
  const sent = new Map<string, { creatorId: number; fanId: number; body: string; createdAt: string }>();
  for (const { creator_id: creatorId, fan_id: fanId, asked_at } of asked) {
    const askedAt = parseInstant(asked_at);
    if (Number.isNaN(askedAt)) continue;
    // The index knows stored times as text in several forms, so it narrows the search to the days around.
    const messages = db.all<{ body: string; created_at: string }>(
      `SELECT body, created_at FROM messages
       WHERE fan_id = ? AND created_at BETWEEN ? AND ? AND creator_id = ? AND direction = 'outbound'`,
      [fanId, day(askedAt, -1), day(askedAt, 2), creatorId],
    );
    for (const { body, created_at: createdAt } of messages) {
      if (!isWithinWindow(askedAt, parseInstant(createdAt))) continue;
      sent.set(JSON.stringify([creatorId, fanId, body, createdAt]), { creatorId, fanId, body, createdAt });
    }
  }
  return [...sent.values()]
    .sort((a, b) => parseInstant(b.createdAt) - parseInstant(a.createdAt))
    .reduce(
      (count, { creatorId, fanId, body, createdAt }) =>
        count + reconcileOndiDraftFromFanslyOutbound(deps, creatorId, fanId, { body, createdAt }),
      0,
    );
}

const isWithinWindow = (askedAt: number, sentAt: number): boolean =>
  sentAt >= askedAt && sentAt - askedAt <= windowMs;

const day = (instant: number, days: number): string =>
  new Date(instant + days * 86_400_000).toISOString().slice(0, 10);
