import type { Clock } from '../../base/clock.ts';
import type { Reader } from '../../store/database.ts';
import { ageHoldCondition } from '../drafts/age-hold.ts';
import type { OndiCommerceTrigger } from '../generation/occasion.ts';

// Two moments at which the agent writes first: right after a purchase, and when an offer has lain unanswered for a
// while. Both are skipped once the chat has gone on without it.

export type FoundTrigger = OndiCommerceTrigger & { fanId: number };

const minute = 60_000;
const ago = (clock: Clock, minutes: number) => new Date(clock.millis() - minutes * minute).toISOString();
const notHeld = (fan: string) =>
  `NOT EXISTS (SELECT 1 FROM ai_agent_drafts h WHERE h.fan_id = ${fan} AND h.${ageHoldCondition})`;

/** The condition that somebody has written since the purchase of event `e`. */
export const wroteSincePurchase = `EXISTS (
  SELECT 1 FROM messages m WHERE m.fan_id = e.fan_id AND m.created_at > e.created_at)`;

/** The condition that somebody has written since offer `o`, which stands among the messages itself. */
export const wroteSinceOffer = `EXISTS (
  SELECT 1 FROM messages m WHERE m.fan_id = o.fan_id AND m.created_at > o.sent_at
    AND NOT (m.direction = 'outbound' AND trim(m.body) = trim(o.script_body)))`;

export const purchasesToFollowUp = (
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
): FoundTrigger[] =>
  db.all<FoundTrigger>(
    `SELECT 'purchase_followup' AS kind, e.fan_id AS fanId, e.id AS eventId, o.id AS offerId,
       o.script_id AS scriptId, e.amount_cents AS amountCents, o.price_cents AS priceCents, e.created_at AS createdAt
     FROM events e JOIN ppv_offers o ON o.purchase_event_id = e.id AND o.status = 'purchased'
     WHERE e.creator_id = ? AND e.created_at >= ? AND e.fan_id IS NOT NULL
       AND NOT EXISTS (SELECT 1 FROM ai_agent_drafts d WHERE d.trigger_event_id = e.id AND d.fan_id = e.fan_id)
       AND NOT ${wroteSincePurchase} AND ${notHeld('e.fan_id')}
     ORDER BY e.created_at, e.id LIMIT 3`,
    [creatorId, ago(clock, 15)],
  );

export const offersToNudge = (
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
  agencyId: number,
): FoundTrigger[] =>
  db.all<FoundTrigger>(
    `SELECT 'offer_nudge' AS kind, o.fan_id AS fanId, NULL AS eventId, o.id AS offerId, o.script_id AS scriptId,
       0 AS amountCents, o.price_cents AS priceCents, o.sent_at AS createdAt
     FROM ppv_offers o
     WHERE o.agency_id = ? AND o.sent_at BETWEEN ? AND ? AND +o.creator_id = ? AND o.status = 'sent'
       AND o.fan_id IS NOT NULL
       AND NOT EXISTS (
         SELECT 1 FROM ai_agent_drafts d WHERE d.trigger_offer_id = o.id AND d.trigger_kind = 'offer_nudge')
       AND NOT ${wroteSinceOffer} AND ${notHeld('o.fan_id')}
     ORDER BY o.sent_at, o.id LIMIT 2`,
    [agencyId, ago(clock, 12), ago(clock, 7), creatorId],
  );
