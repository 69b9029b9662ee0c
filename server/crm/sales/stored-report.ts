import { recordOf, safeJson } from '../../base/values.ts';
import type { Booking } from '../../store/booking.ts';
import type { Reader } from '../../store/database.ts';
import type { EventRow, FanRow } from '../../store/rows.ts';
import { eventBooking } from './events.ts';

/** What a stored event may have been reported with. */
export function reportOf(db: Reader, eventId: number): { booking: Booking; input: object } {
  const event = db.get<EventRow & { agency_id: number; raw_payload: string; fansly_media_id: string }>(
    `SELECT e.*, agency_id, raw_payload, fansly_media_id
     FROM events e JOIN creators c ON c.id = e.creator_id
       LEFT JOIN revenue_events r ON r.creator_id = e.creator_id AND r.source_hash = e.source_hash
       LEFT JOIN media_sales s ON s.creator_id = e.creator_id AND s.source_hash = e.source_hash AND s.fan_id = e.fan_id
     WHERE e.id = ? LIMIT 1`,
    [eventId],
  )!;
  const fan = db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [event.fan_id]);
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
