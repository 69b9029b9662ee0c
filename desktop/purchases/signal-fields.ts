/** Where Fansly's records of sales may keep their amount, buyer, time and media. Their names vary from place to place. */
import { cleanPurchaseText, UNKNOWN_BUYER } from '../../shared/fansly/purchase-text.ts';
import { recordOf, type FanslyRecord } from '../../shared/fansly/records.ts';

const MAX_CENTS = 100_000_000;
const MAX_ID = 180;

const CENTS = both(['amount', 'price', 'revenue', 'tip', 'paid', 'purchase'].map((name) => `${name}Cents`));
const BUYER = both(['buyer', 'buyerName', 'username', 'handle', 'displayName']);
const BUYER_HOLDERS = both(['buyer', 'fan', 'buyerAccount', 'account', 'user', 'sender']);
const NAME = both(['username', 'handle', 'displayName', 'name']);
const TIME = both(['createdAt', 'timestamp', 'date', 'occurredAt']);
const MEDIA = both(['fanslyMediaId', 'mediaId', 'contentId']);
const MEDIA_HOLDERS = both(['media', 'content', 'attachment', 'lockedMedia', 'post']);
const MEDIA_ID = both(['fanslyMediaId', 'mediaId', 'id']);

/** Each name in both spellings: "createdAt" and "created_at". */
export function both(names: readonly string[]): string[] {
  return names.flatMap((name) => [
    ...new Set([name, name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)]),
  ]);
}

/** The value of the first of these fields that has one. */
export const objectValue = (record: FanslyRecord, keys: readonly string[]): unknown =>
  keys.map((key) => record[key]).find((value) => value !== undefined && value !== null && value !== '');

export const isRecord = (value: unknown): value is FanslyRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const cleanId = (value: unknown): string => cleanPurchaseText(value, MAX_ID);

/** 0 without a usable amount. */
export function explicitAmountCents(record: FanslyRecord): number {
  const cents = Number(objectValue(record, CENTS));
  return cents > 0 && cents <= MAX_CENTS ? Math.round(cents) : 0;
}

/** Notifications count thousandths of a dollar. What is left of a cent is dropped. */
export function fanslyBalanceToCents(units: unknown): number {
  const number = Number(units);
  return number > 0 && number <= 10 * MAX_CENTS ? Math.floor(number / 10) : 0;
}

export function accountIdentity(record: FanslyRecord): string {
  const own = objectValue(record, BUYER);
  const value =
    own !== undefined && typeof own !== 'object'
      ? own
      : inHolders(record, BUYER_HOLDERS, (holder) => objectValue(holder, NAME));
  return cleanPurchaseText(value, 80).replace(/^@/, '') || UNKNOWN_BUYER;
}

export function mediaIdentity(record: FanslyRecord): string {
  const own = objectValue(record, MEDIA);
  if (own !== undefined && typeof own !== 'object') return cleanId(own);
  return cleanId(inHolders(record, MEDIA_HOLDERS, (holder) => objectValue(holder, MEDIA_ID)));
}

/** When it happened; empty when the record doesn't tell. */
export function eventTimestamp(record: FanslyRecord): string {
  const value = objectValue(record, TIME);
  const text = cleanPurchaseText(value);
  const number = Number(text);
  const isInstant = text.length >= 10 && Number.isFinite(number);
  const date = new Date(isInstant ? number * (number < 10_000_000_000 ? 1_000 : 1) : text);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString();
}

const inHolders = (
  record: FanslyRecord,
  holders: readonly string[],
  read: (holder: FanslyRecord) => unknown,
) =>
  holders
    .map((key) => record[key])
    .filter(isRecord)
    .map((holder) => read(recordOf(holder)))
    .find((value) => value !== undefined && typeof value !== 'object');
