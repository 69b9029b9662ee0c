/*
 * Turns a reported sale into the values that are stored for it, with a default for each field that
 * the report may leave out. It looks up the vault item by the identities the report gives, and
 * makes up a source hash where there is none.
 */
import { readInstant } from '../../base/clock.ts';
import { cents, type JsonObject, isRecord, parseJsonArray, toNumber, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';
import { findVaultItem } from '../vault/vault-lookup.ts';

/** A sale as it is reported, in the form in which it is stored. */
export type IncomingEvent = ReturnType<typeof readEvent>;

export function readEvent(
  db: Writer,
  payload: JsonObject,
  creatorId: number,
  fan: FanRow | null,
  now: string,
) {
  const { type } = payload;
  // NaN is no safe integer, so a missing count of cents falls through to `amount` below, as does a
  // fraction such as 1250.5.
  const amountCents = toNumber(payload.amountCents, NaN);
  const reportedAt = toText(payload.createdAt);
  const rawText = toText(payload.rawText);
  const fanslyMediaId = toText(payload.fanslyMediaId).trim();
  const item = findVaultItem(db, creatorId, {
    vault_item_id: payload.mediaId || payload.media_id || payload.vaultItemId,
    fansly_media_id: fanslyMediaId,
    // What is sold in a chat is a copy with a number of its own.
    media_id: payload.fanslyFileId || onlyItem(payload)?.mediaId,
  });
  // A tip for creator 3 without fan, text or time gets the hash `tip:3:none::` followed by `now`,
  // so the same report read at another moment gets another hash.
  return {
    creatorId,
    fanId: fan?.id ?? null,
    platform: toText(payload.platform) || 'fansly',
    type: toText(type) || 'event',
    revenueType: normalizeRevenueType(type || payload.eventType),
    amountCents: Number.isSafeInteger(amountCents) ? amountCents : cents(payload.amount),
    currency: toText(payload.currency) || 'USD',
    sourceHash:
      toText(payload.sourceHash) ||
      [toText(type), creatorId, fan?.id ?? 'none', rawText, reportedAt || now].join(':'),
    rawText,
    createdAt: readInstant(reportedAt, now),
    fanslyMediaId,
    vaultItemId: item?.id ?? null,
  };
}

/**
 * Of several items none can stand for the sale, so two give undefined.
 */
const onlyItem = ({ mediaItems }: JsonObject): JsonObject | undefined => {
  const items = parseJsonArray(mediaItems).filter(isRecord);
  return items.length === 1 ? items[0] : undefined;
};
