/*
 * Rebuilds, from rows that are already in the database, the input that a booking takes, and hands
 * it back together with that booking. An event's id leads through one join to a payload for the
 * event booking; ids of daily statistics lead to a body for the batch booking. Both ways only
 * read, and neither runs the booking it names.
 */
import { recordOf, safeJson } from '../../base/values.ts';
import type { StoredReports } from '../../store/booking.ts';
import type { Reader } from '../../store/database.ts';
import type { DailyStatRow, EventRow, FanRow } from '../../store/rows.ts';
import { batchBooking } from '../revenue/revenue-routes.ts';
import { eventBooking } from './events.ts';

export const createStoredReports = (db: Reader): StoredReports => ({
  event: (id) => reportOf(db, id),
  days(ids) {
    const rows = db.all<DailyStatRow>(
      'SELECT * FROM daily_stats WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id',
      [JSON.stringify(ids)],
    );
    const body = { source: 'stored', rows: rows.map((totals) => ({ ...totals, totals })) };
    // The time of the whole batch is the day of the row with the lowest id, so at least one id
    // must have a row.
    return { booking: batchBooking, input: { body, millis: Date.parse(rows[0]!.day) } };
  },
});

function reportOf(db: Reader, eventId: number): ReturnType<StoredReports['event']> {
  // The left joins keep an event that has no revenue row or media sale; those columns are null
  // then.
  const event = db.get<EventRow & { agency_id: number; raw_payload: string; fansly_media_id: string }>(
    `SELECT e.*, agency_id, raw_payload, fansly_media_id
     FROM events e JOIN creators c ON c.id = e.creator_id
       LEFT JOIN revenue_events r ON r.creator_id = e.creator_id AND r.source_hash = e.source_hash
       LEFT JOIN media_sales s ON s.creator_id = e.creator_id AND s.source_hash = e.source_hash AND s.fan_id = e.fan_id
     WHERE e.id = ? LIMIT 1`,
    [eventId],
  )!;
  const fan = db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [event.fan_id]);
  // The order counts: what the event's own columns say replaces fields of the same name in the
  // stored payload, and the nulls at the end clear its ids.
  const payload = {
    ...recordOf(safeJson(event.raw_payload)),
    type: event.type,
    amountCents: event.amount_cents,
    currency: event.currency,
    platform: event.platform,
    sourceHash: event.source_hash,
    rawText: event.raw_text,
    createdAt: event.created_at,
    fanslyMediaId: event.fansly_media_id,
    fan: fan && { platformFanId: fan.platform_fan_id, handle: fan.handle, displayName: fan.display_name },
    // Ids of the vault's items are those of the database that gave them out.
    mediaId: null,
    media_id: null,
    vaultItemId: null,
    mayBeOld: false,
  };
  return {
    booking: eventBooking,
    input: { payload, agencyId: event.agency_id, now: event.created_at },
  };
}
