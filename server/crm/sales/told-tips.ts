/*
 * Brings Fansly's ledger and the booked events together from both sides. In one direction the
 * reported rows become tips, the events of the fan and of namesakes are gathered, and countTips
 * settles which tips are lost and which were booked under a name. In the other, a sale that comes
 * in after its tip was booked from the ledger is joined to that event. Counting only reads, while
 * joining marks the event's stored payload so that it is not joined to another sale.
 */
import { parseInstant } from '../../base/clock.ts';
import {
  type JsonObject,
  isRecord,
  parseJsonArray,
  recordOf,
  safeJson,
  toNumber,
  toText,
} from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { EventRow, FanRow } from '../../store/rows.ts';
import { fansNamed, handleKey, nameInId, possibleFans } from '../fans/fan-identity.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';
import { clockSlackMs } from './offer-match.ts';
import { isVerified, type Purchase, savePayload } from './purchases-twin.ts';
import { type BookedTip, countTips, isSameTime, type TipCount, type ToldTip } from './tip-ledger.ts';

// What Fansly's ledger tells of one fan's tips, beside those that are booked.

const TOLD = 'fansly-earnings:';

/** The rows of the ledger as the shell reports them. What can't be read is left out. */
export function readToldTips(value: unknown): ToldTip[] {
  // A type other than 'live' becomes a tip. Only whole cents above zero pass, since countTips
  // takes amounts off a row until nothing is left of it: 0 or 4.5 drops the row.
  return parseJsonArray(value)
    .filter(isRecord)
    .map(({ id, type, amountCents, createdAt }) => ({
      id: toText(id),
      type: type === 'live' ? ('live' as const) : ('tip' as const),
      amountCents: toNumber(amountCents),
      paidAt: parseInstant(toText(createdAt)),
    }))
    .filter(
      ({ id, amountCents, paidAt }) =>
        id.startsWith(TOLD) && Number.isSafeInteger(amountCents) && amountCents > 0 && !Number.isNaN(paidAt),
    );
}

/** The condition that a medium is known to have been bought with event `e`. */
const HAS_MEDIUM = `(e.media_id IS NOT NULL
  OR EXISTS (SELECT 1 FROM ppv_offers o
             WHERE o.purchase_event_id = e.id AND o.attribution_confidence IN ('exact', 'high'))
  OR EXISTS (SELECT 1 FROM revenue_events r
             WHERE r.source_hash = e.source_hash AND r.creator_id = e.creator_id
               AND CASE WHEN json_valid(r.raw_payload) THEN r.raw_payload ->> '$.fanslyFileId' END <> ''))`;

/** A notification doesn't always tell a tip from a purchase. */
const mayBeTip = (type: unknown): boolean => ['tip', 'live', 'media'].includes(normalizeRevenueType(type));

type Booked = BookedTip & { event: EventRow };

/** Compares the ledger with the books of the fan, and of those of whom only a name is known that is the fan's too. */
export function countToldTips(
  db: Reader,
  creatorId: number,
  fan: JsonObject,
  told: readonly ToldTip[],
  readAt: number,
): TipCount<Booked> {
  const platformFanId = toText(fan.platformFanId);
  const known = db.get<FanRow>(
    `SELECT * FROM fans WHERE creator_id = ? AND platform = 'fansly' AND platform_fan_id = ?`,
    [creatorId, platformFanId],
  );
  const names = [fan.handle, fan.displayName, known?.handle, known?.display_name].map(handleKey);
  // Of those with the same name only the ones whose id is made of a name are taken. One with an
  // account number of their own is another person.
  const namesakes = fansNamed(db, creatorId, names).filter(({ platform_fan_id }) =>
    nameInId(platform_fan_id),
  );
  // If neither the fan nor a namesake has a row, the list of ids is empty, no event is found and
  // every told tip counts as lost.
  const events = db.all<EventRow>(
    `SELECT * FROM events e
     WHERE fan_id IN (SELECT value FROM json_each(?)) AND creator_id = ? AND platform = 'fansly'
       AND NOT ${HAS_MEDIUM}`,
    [JSON.stringify([known, ...namesakes].flatMap((row) => row?.id ?? [])), creatorId],
  );
  const booked = events
    .filter(({ source_hash }) => !isVerified(source_hash))
    .flatMap((event): Booked[] => {
      if (!mayBeTip(event.type)) return [];
      // An infinite amount never equals a row and never fits into one. Only the last claim of
      // countTips, which doesn't compare amounts, can place it, and then nothing of that row is
      // left to be lost. While the fan has no row of their own, no event is theirs.
      return [
        {
          event,
          sourceHash: event.source_hash ?? '',
          amountCents: event.currency === 'USD' ? event.amount_cents : Infinity,
          paidAt: parseInstant(event.created_at),
          isTheirs: event.fan_id === known?.id,
          isTip: normalizeRevenueType(event.type) !== 'media',
        },
      ];
    });
  return countTips(told, booked, readAt);
}

/** Joins a sale that is reported late with the tip that the ledger has told meanwhile. */
export function joinToldTip(db: Writer, sale: Purchase): EventRow | undefined {
  const { creatorId, fan, payload, sourceHash, amountCents, createdAt } = sale;
  // A hash with the ledger's prefix is a booking from the ledger itself, which has nothing to be
  // joined with.
  if (!mayBeTip(payload.type) || isVerified(sourceHash) || sourceHash.startsWith(TOLD)) return undefined;
  if (payload.fanslyFileId || sale.vaultItemId !== null) return undefined;
  const paidAt = parseInstant(createdAt);
  const apart = ({ created_at }: EventRow) => Math.abs(parseInstant(created_at) - paidAt);
  // The sale may come under a name while the tip is booked under the account, so all possible fans
  // are searched. The amount must be equal to the cent.
  const told = db
    .all<EventRow & { raw_payload: string | null }>(
      `SELECT e.*, r.raw_payload FROM events e
       JOIN revenue_events r ON r.source_hash = e.source_hash AND r.creator_id = e.creator_id
       WHERE e.fan_id IN (SELECT value FROM json_each(?)) AND e.creator_id = ? AND e.amount_cents = ?
         AND e.source_hash LIKE '${TOLD}%'`,
      [JSON.stringify(possibleFans(db, fan)), creatorId, amountCents],
    )
    .filter((event) => {
      // An event that already has a `liveSourceHash` is taken. Two equal toasts therefore need two
      // told tips.
      const { liveSourceHash, receivedAt } = recordOf(safeJson(event.raw_payload));
      // What was paid after the ledger's report came in can't be in it, apart from the clocks'
      // slack.
      const isTold = paidAt <= parseInstant(toText(receivedAt)) + clockSlackMs;
      return !liveSourceHash && isTold && isSameTime({ paidAt: parseInstant(event.created_at) }, paidAt);
    })
    .sort((a, b) => apart(a) - apart(b))[0];
  // Of several that fit, the nearest in time was taken: one 2 seconds away goes before one 40
  // seconds away.
  if (!told) return undefined;
  savePayload(db, creatorId, told.source_hash!, (stored) => ({
    ...stored,
    toastHash: payload.toastHash,
    liveSourceHash: sourceHash,
  }));
  return told;
}
