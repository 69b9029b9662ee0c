import { type JsonObject, toNumber } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { EventRow } from '../../store/rows.ts';
import { fansNamed, handleKey, nameInId, withKnownIdentity } from '../fans/fan-identity.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';
import { isVerified } from './purchases-twin.ts';

/**
 * The buyer as a fan who is known already. A notice shows the handle or the display name; the latter counts when just
 * one fan of that name has a purchase at this price that was read from the chat.
 */
export function knownBuyer(
  db: Reader,
  creatorId: number,
  fan: JsonObject,
  { type, amountCents }: JsonObject,
): JsonObject {
  const reportedAs = handleKey(nameInId(fan.platformFanId));
  const known = withKnownIdentity(db, creatorId, fan);
  if (!reportedAs) return known;
  if (!nameInId(known.platformFanId)) return { ...known, reportedAs };
  // The chat doesn't show tips.
  if (normalizeRevenueType(type) === 'tip') return known;
  const buyers = fansNamed(db, creatorId, [reportedAs]).filter(
    ({ id, platform_fan_id }) =>
      !nameInId(platform_fan_id) &&
      db
        .all<EventRow>('SELECT * FROM events WHERE fan_id = ? AND creator_id = ? AND amount_cents = ?', [
          id,
          creatorId,
          toNumber(amountCents),
        ])
        .some((event) => isVerified(event.source_hash)),
  );
  return buyers.length === 1
    ? {
        ...known,
        platformFanId: buyers[0]!.platform_fan_id,
        handle: undefined,
        displayName: undefined,
        reportedAs,
      }
    : known;
}
