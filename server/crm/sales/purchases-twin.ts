import { safeJson, type JsonObject, isRecord, recordOf } from '../../base/values.ts';
import { LIVE_SOURCE_HASH } from '../../store/crm-tables.ts';
import { addSpend } from '../fans/fan-spend.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { EventRow, FanRow } from '../../store/rows.ts';
import { fansNamed, handleKey } from '../fans/fan-identity.ts';
import { joinNamesake } from '../fans/fans.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';
import { settleOffers } from './attribution.ts';
import { readLive, readMessage } from './sale-reports.ts';
import { type LiveReport, type Sale, findSameSale } from './same-sale.ts';

// A purchase that was reported live and read from its message is one event. It goes by the message's hash, and its item
// in the ledger keeps the live report: its hash, by which a repetition is known, and what it said.

export interface Purchase {
  creatorId: number;
  platform: string;
  fan: FanRow;
  amountCents: number;
  currency: string;
  createdAt: string;
  sourceHash: string;
  vaultItemId: number | null;
  fanslyMediaId: string;
  payload: JsonObject;
}

export const isVerified = (sourceHash: string | null): boolean => /^fansly-ppv:/i.test(sourceHash ?? '');

/** The verified event that a live purchase of this hash has been joined to. */
export const findJoinedEvent = (
  db: Reader,
  { creatorId, platform, sourceHash }: Pick<Purchase, 'creatorId' | 'platform' | 'sourceHash'>,
): EventRow | undefined =>
  db.get<EventRow>(
    `SELECT * FROM events WHERE creator_id = @creatorId AND platform = @platform AND source_hash = (
       SELECT source_hash FROM revenue_events
       WHERE creator_id = @creatorId AND ${LIVE_SOURCE_HASH} = @sourceHash LIMIT 1)`,
    { creatorId, platform, sourceHash },
  );

export const isKnownSale = (db: Reader, creatorId: number, sourceHash: string): boolean =>
  db.get('SELECT 1 FROM events WHERE creator_id = ? AND source_hash = ?', [creatorId, sourceHash]) !==
    undefined || findJoinedEvent(db, { creatorId, platform: 'fansly', sourceHash }) !== undefined;

/** Joins a purchase that is new to the service with the event of the same sale, if that has come already. */
export function joinTwin(db: Writer, purchase: Purchase, now: string): EventRow | undefined {
  const twin = findTwin(db, purchase, now);
  if (!twin) return undefined;
  if (isVerified(purchase.sourceHash)) verifyEvent(db, twin, purchase, now);
  else {
    savePayload(db, purchase.creatorId, twin.source_hash!, (payload) => ({
      ...payload,
      toastHash: purchase.payload.toastHash,
      liveSourceHash: purchase.sourceHash,
      live: readLive(db, purchase.payload, purchase.createdAt, purchase.fan.id, purchase.vaultItemId),
    }));
  }
  return db.get<EventRow>('SELECT * FROM events WHERE id = ?', [twin.id]);
}

type Candidate = EventRow & { raw_payload: string | null };
type KnownSale = Sale & { event: Candidate };

/** The event that the purchase is a second report of. */
function findTwin(db: Reader, purchase: Purchase, now: string): Candidate | undefined {
  const { creatorId, fan, payload, createdAt, vaultItemId, amountCents, currency, platform } = purchase;
  const report: Sale = isVerified(purchase.sourceHash)
    ? { message: readMessage(db, { ...payload, receivedAt: now }, fan, vaultItemId) }
    : { live: readLive(db, payload, createdAt, fan.id, vaultItemId) };
  const { live, message } = report;
  const names = message?.buyerNames ?? [fan.handle, fan.display_name, live?.buyerName].map(handleKey);
  const fans = new Map([fan, ...fansNamed(db, creatorId, names)].map((row) => [row.id, row]));
  const known = db
    .all<Candidate>(
      // The plus sign keeps the database from reading all of the creator's events.
      `SELECT e.*, r.raw_payload FROM events e
       JOIN revenue_events r ON r.source_hash = e.source_hash AND r.creator_id = e.creator_id
       WHERE e.fan_id IN (SELECT value FROM json_each(@fans)) AND e.creator_id = @creatorId
         AND e.amount_cents = @amountCents AND e.currency = @currency AND +e.platform = @platform`,
      { fans: JSON.stringify([...fans.keys()]), creatorId, amountCents, currency, platform },
    )
    .filter((event) => normalizeRevenueType(event.type) === 'media')
    .map((event): KnownSale => {
      const stored = readPayload(event.raw_payload);
      const { id } = fans.get(event.fan_id!)!;
      if (!isVerified(event.source_hash)) {
        return { event, live: readLive(db, stored, event.created_at, id, event.media_id) };
      }
      const live = isRecord(stored.live) ? (stored.live as unknown as LiveReport) : undefined;
      return {
        event,
        message: readMessage(db, stored, fans.get(id)!, event.media_id),
        // Older builds kept no more than the hash.
        live:
          live ??
          (stored.liveSourceHash ? readLive(db, {}, event.created_at, id, event.media_id) : undefined),
      };
    });
  return findSameSale(known, report)?.event;
}

/** Turns a live event into the verified purchase that it was, buyer included. Amount, time and totals stand. */
function verifyEvent(db: Writer, event: Candidate, purchase: Purchase, now: string): void {
  const { creatorId, fan, sourceHash, vaultItemId, fanslyMediaId, payload } = purchase;
  const change = { creatorId, fanId: fan.id, sourceHash, liveHash: event.source_hash };
  giveTo(db, event, fan.id);
  db.run('UPDATE events SET source_hash = ?, media_id = COALESCE(?, media_id) WHERE id = ?', [
    sourceHash,
    vaultItemId,
    event.id,
  ]);
  db.run(
    `UPDATE revenue_events SET source_hash = @sourceHash
     WHERE creator_id = @creatorId AND source_hash = @liveHash`,
    change,
  );
  savePayload(db, creatorId, sourceHash, (live) => ({
    ...payload,
    toastHash: live.toastHash,
    receivedAt: now,
    liveSourceHash: event.source_hash,
    live: readLive(db, live, event.created_at, event.fan_id!, event.media_id),
  }));
  db.run(
    `UPDATE media_sales SET source_hash = @sourceHash,
       vault_item_id = COALESCE(@vaultItemId, vault_item_id),
       fansly_media_id = COALESCE(NULLIF(@fanslyMediaId, ''), fansly_media_id)
     WHERE creator_id = @creatorId AND fan_id = @fanId AND source_hash = @liveHash`,
    { ...change, vaultItemId, fanslyMediaId },
  );
}

/** Books what was sold to another fan than the one it was booked with. */
export function giveTo(db: Writer, event: EventRow, fanId: number): void {
  const { id, creator_id, fan_id, source_hash, amount_cents } = event;
  if (fan_id === fanId) return;
  db.run('UPDATE events SET fan_id = ? WHERE id = ?', [fanId, id]);
  for (const table of ['revenue_events', 'media_sales']) {
    db.run(`UPDATE ${table} SET fan_id = ? WHERE creator_id = ? AND fan_id IS ? AND source_hash = ?`, [
      fanId,
      creator_id,
      fan_id,
      source_hash,
    ]);
  }
  addSpend(db, fan_id, -amount_cents, event.created_at);
  addSpend(db, fanId, amount_cents, event.created_at);
  // The offer that it had used up is open again.
  if (fan_id !== null) settleOffers(db, { creatorId: creator_id, fanId: fan_id, at: event.created_at });
  joinNamesake(db, fan_id, fanId);
}

/** Replaces the details that the ledger keeps of a purchase. */
export function savePayload(
  db: Writer,
  creatorId: number,
  sourceHash: string,
  change: (stored: JsonObject) => JsonObject,
): void {
  const item = db.get<{ id: number; raw_payload: string | null }>(
    'SELECT id, raw_payload FROM revenue_events WHERE creator_id = ? AND source_hash = ?',
    [creatorId, sourceHash],
  );
  if (!item) return;
  const details = JSON.stringify(change(readPayload(item.raw_payload)));
  if (withoutSignatures(details) === withoutSignatures(item.raw_payload ?? '')) return;
  db.run('UPDATE revenue_events SET raw_payload = ? WHERE id = ?', [details, item.id]);
}

/** An open chat is read each minute, and signs the addresses of its previews anew each time. */
const withoutSignatures = (details: string) => details.replaceAll(/("https:[^"?]*)\?[^"]*/g, '$1');

const readPayload = (text: string | null): JsonObject => recordOf(safeJson(text));
