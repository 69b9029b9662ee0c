import { type JsonObject, toText } from '../../base/values.ts';
import { LIVE_SOURCE_HASH } from '../../store/crm-tables.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { EventRow, FanRow } from '../../store/rows.ts';
import { fansOfName, possibleFans } from '../fans/fan-identity.ts';
import type { IncomingEvent } from './incoming-event.ts';
import { findJoinedEvent, savePayload } from './purchases-twin.ts';

// One sale is reported again and again, under Fansly's number or, by older builds, under what its toast said. Here it is
// found in the books.

export const findEvent = (db: Writer, event: IncomingEvent): EventRow | undefined =>
  [event, withOwnHash(event)]
    .map(
      ({ creatorId, platform, sourceHash }) =>
        db.get<EventRow>('SELECT * FROM events WHERE creator_id = ? AND platform = ? AND source_hash = ?', [
          creatorId,
          platform,
          sourceHash,
        ]) ?? findJoinedEvent(db, { creatorId, platform, sourceHash }),
    )
    .find(Boolean);

const isNumbered = (sourceHash: string | null): boolean => /^fansly:\d{10,}$/.test(sourceHash ?? '');

/**
 * Fansly's own number of a sale may come after its toast has been booked, as older builds do. From then on the sale goes by
 * it, as it does on every other machine that has seen it.
 */
export function nameByNumber(
  db: Writer,
  payload: JsonObject,
  event: IncomingEvent,
  fan: FanRow | null,
): EventRow | undefined {
  const toastHash = toText(payload.toastHash);
  if (toastHash === event.sourceHash || findEvent(db, event)) return undefined;
  const toast = findToast(db, event, toastHash) ?? (fan && findToastOf(db, event, fan));
  // A purchase that was read from its message meanwhile has a surer name already.
  if (!toast) return findByToast(db, event, toastHash);
  const { creatorId } = event;
  const change = {
    creatorId,
    sourceHash: withFreeHash(db, event).sourceHash,
    replacedHash: toast.source_hash,
  };
  const named = db.get<EventRow>(
    'UPDATE events SET source_hash = ?, media_id = COALESCE(media_id, ?) WHERE id = ? RETURNING *',
    [change.sourceHash, event.vaultItemId, toast.id],
  );
  for (const table of ['revenue_events', 'media_sales']) {
    db.run(
      `UPDATE ${table} SET source_hash = @sourceHash WHERE creator_id = @creatorId AND source_hash = @replacedHash`,
      change,
    );
  }
  savePayload(db, creatorId, change.sourceHash, (stored) => ({ ...stored, ...payload }));
  return named;
}

const findToast = (db: Reader, event: IncomingEvent, toastHash: string): EventRow | undefined =>
  toastHash
    ? db.get<EventRow>(
        'SELECT * FROM events WHERE creator_id = @creatorId AND platform = @platform AND source_hash = @toastHash',
        { ...event, toastHash },
      )
    : undefined;

/** An older build on another machine may have booked the toast to whoever has the name, by a clock of its own. */
const findToastOf = (db: Reader, event: IncomingEvent, fan: FanRow): EventRow | undefined =>
  isNumbered(event.sourceHash)
    ? db.get<EventRow>(
        `SELECT * FROM events
         WHERE fan_id IN (SELECT value FROM json_each(@fans)) AND creator_id = @creatorId
           AND amount_cents = @amountCents AND currency = @currency AND source_hash LIKE 'fansly-toast:%'
           AND created_at BETWEEN @from AND @until
         ORDER BY created_at LIMIT 1`,
        {
          ...event,
          fans: JSON.stringify(fansOfName(db, fan)),
          ...around(event.createdAt, CLOCKS_MS),
        },
      )
    : undefined;

/** As far as a machine's clock may be off. */
const CLOCKS_MS = 3 * 60_000;

/**
 * The sale of a toast that was booked under a surer name, perhaps by another machine. `hash` is the toast's.
 */
export const findByToast = (
  db: Reader,
  event: IncomingEvent,
  hash = event.sourceHash,
): EventRow | undefined =>
  hash.startsWith('fansly-toast:')
    ? db
        .all<EventRow & { live_hash: string | null }>(
          `SELECT e.*, ${LIVE_SOURCE_HASH} AS live_hash FROM events e JOIN revenue_events r ON r.source_hash = e.source_hash
         WHERE e.creator_id = @creatorId AND e.platform = @platform
           AND e.created_at BETWEEN date(@createdAt, '-1 day') AND date(@createdAt, '+2 days')
           AND r.creator_id = e.creator_id
           AND CASE WHEN json_valid(r.raw_payload) THEN r.raw_payload ->> '$.toastHash' END = @hash`,
          { ...event, hash },
        )
        // Two numbers are two sales, however equal their toasts.
        .find(
          ({ source_hash: stored, live_hash: live }) =>
            !isNumbered(event.sourceHash) || !(isNumbered(stored) || isNumbered(live)),
        )
    : undefined;

/** A toast's name ends with its minute, and two machines may see it on either side of the full one. */
export const findInNextMinute = (db: Reader, event: IncomingEvent): EventRow | undefined => {
  const [toast, sale, minute] = /^(fansly-toast:\w+:)(.{16})/.exec(event.sourceHash) ?? [];
  return toast
    ? db.get<EventRow>(
        `SELECT * FROM events
         WHERE creator_id = @creatorId AND platform = @platform
           AND created_at BETWEEN @from AND @until
           AND source_hash LIKE @sale || '%' AND source_hash NOT LIKE @sale || @minute || '%'`,
        { ...event, sale: sale!, minute: minute!, ...around(event.createdAt, SAME_TOAST_MS) },
      )
    : undefined;
};

const SAME_TOAST_MS = 2_000;
const around = (instant: string, ms: number) => ({
  from: new Date(Date.parse(instant) - ms).toISOString(),
  until: new Date(Date.parse(instant) + ms).toISOString(),
});

/** A toast that a page drew again as it loaded, of a sale that was booked by an earlier run of the shell. */
export const findOldToast = (db: Reader, event: IncomingEvent, fan: FanRow): EventRow | undefined =>
  db.get<EventRow>(
    `SELECT * FROM events
     WHERE fan_id IN (SELECT value FROM json_each(@fans)) AND creator_id = @creatorId
       AND amount_cents = @amountCents AND currency = @currency
       AND ABS(julianday(created_at) - julianday(@createdAt)) < 1
     ORDER BY created_at DESC LIMIT 1`,
    { ...event, fans: JSON.stringify(possibleFans(db, fan)) },
  );

const withOwnHash = (event: IncomingEvent): IncomingEvent => ({
  ...event,
  sourceHash: `${event.sourceHash}:creator-${event.creatorId}`,
});

/**
 * The ledger holds each hash once over all creators, and a live one is often made from the notice's text. So a fan
 * who buys from two creators at one price may bring the same hash twice; the second sale gets one of its own.
 */
export const withFreeHash = (db: Writer, event: IncomingEvent): IncomingEvent =>
  db.get('SELECT 1 FROM revenue_events WHERE source_hash = ? AND creator_id <> ?', [
    event.sourceHash,
    event.creatorId,
  ])
    ? withOwnHash(event)
    : event;
