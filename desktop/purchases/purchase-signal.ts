/**
 * Finds the sales in what Fansly tells its own pages: answers of its API and messages on its socket. The same sale has
 * the same fingerprint wherever it is seen.
 */
import {
  cleanPurchaseText,
  parsePurchaseText,
  purchaseTextHash,
  UNKNOWN_BUYER,
  type PurchaseSignal,
} from '../../shared/fansly/purchase-text.ts';
import type { FanslyRecord } from '../../shared/fansly/records.ts';
import {
  accountIdentity,
  both,
  cleanId,
  eventTimestamp,
  explicitAmountCents,
  fanslyBalanceToCents,
  isRecord,
  mediaIdentity,
  objectValue,
} from './signal-fields.ts';

/**
 * Separators or the ends of the text must enclose the word, so `tip_received` counts and
 * `multiple` doesn't. `purchase_offer` passes here too, which is why the next pattern is needed.
 */
const STRUCTURED_PURCHASE_TYPE =
  /(^|[_:\s-])(purchased?|unlock(ed)?|tip(_received)?|media_sale|sale_completed|payment_received)($|[_:\s-])/i;
/**
 * Matches anywhere in the type and outweighs the pattern above: `unlock_required` has the word
 * `unlock`, but nothing was paid.
 */
const NON_PURCHASE_TYPE = /offer|price|permission|required|preview|draft|pending|failed|refunded|chargeback/i;

const TYPE = [...both(['eventType']), 'type', 'action', 'event', 'kind', 'category'];
const TEXTS = ['text', 'message', 'body', 'description', 'title', 'content'];
const TEXT_ID = both(['transactionId', 'eventId', 'id']);
const EVENT_ID = both(['transactionId', 'eventId', 'purchaseId', 'id']);
const CURRENCY = ['currency', ...both(['currencyCode'])];
const METADATA_PRICE = both(['accountMediaPrice', 'mediaPrice', 'purchasePrice', 'price']);

// A large answer must not hold up the shell.
const MAX_VALUES = 4_000;
/**
 * JSON text that is unpacked counts as a level of its own.
 */
const MAX_DEPTH = 12;
const MAX_NESTED_JSON = 500_000;
/**
 * The socket check has its own, lower limit.
 */
const MAX_EVENT_VALUES = 200;

export interface SignalOptions {
  /** Stands where the source doesn't tell when the sale happened. */
  now: string;
  /** The address that it came from. */
  sourceUrl?: string;
}

/** Every sale in an answer or message, once each. */
export function parseFanslyPurchasePayload(input: unknown, options: SignalOptions): PurchaseSignal[] {
  // Text that isn't JSON stays as it is and is read as a sentence in the loop.
  const root = typeof input === 'string' ? (parsedJsonObject(input) ?? input) : input;
  // Keyed by fingerprint: a sale that is met again replaces the earlier entry and adds none.
  const found = new Map<string, PurchaseSignal>();
  const collect = (signal: PurchaseSignal | null) => signal && found.set(signal.fingerprint, signal);
  const visited = new Set<unknown>();
  const queue = [{ value: root, depth: 0 }];

  // The queue grows while it is read, so its length is taken anew on each pass. Reading by index
  // leaves the entries in place and goes level by level, so what lies near the top is reached
  // before the limit.
  for (let taken = 0; taken < Math.min(queue.length, MAX_VALUES); taken += 1) {
    const { value, depth } = queue[taken]!;
    if (typeof value === 'string') {
      // Unpacked JSON goes to the end of the queue, so that the checks for depth, repeats and chat
      // messages hold for it as well.
      const nested = value.length <= MAX_NESTED_JSON ? parsedJsonObject(value) : null;
      if (nested) queue.push({ value: nested, depth: depth + 1 });
      else collect(parsePurchaseText(value, { detectedAt: options.now, sourceUrl: options.sourceUrl }));
      continue;
    }
    // `visited` compares by identity: it ends circles, while equal copies are told apart by
    // fingerprint alone.
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH || visited.has(value)) continue;
    visited.add(value);
    // Must come before the members are queued, or the message's `content` would be read as a
    // sentence about a sale.
    if (isChatMessage(value)) continue;
    // The notification comes first because it insists on Fansly's own number. A record that yields
    // a sale isn't searched further, as its texts could give the same sale again under another
    // fingerprint.
    const signal = parseFanslyNotificationPurchase(value, options) ?? parseStructuredPurchase(value, options);
    if (signal) collect(signal);
    else for (const member of membersOf(value)) queue.push({ value: member, depth: depth + 1 });
  }
  return [...found.values()];
}

/** What somebody is called is no sentence, so of a record's texts only those count that say something, or hold more. */
const membersOf = (value: object): unknown[] =>
  Array.isArray(value)
    ? (value as unknown[])
    : Object.entries(value)
        .filter(
          ([key, member]) => typeof member !== 'string' || TEXTS.includes(key) || /^\s*[{[]/.test(member),
        )
        .map(([, member]) => member as unknown);

/** People write whatever they like to each other, "I bought it for $500" too. Only what Fansly says itself counts. */
const isChatMessage = (value: object): boolean => 'senderId' in value || 'sender_id' in value;

function parseFanslyNotificationPurchase(record: unknown, { now }: SignalOptions): PurchaseSignal | null {
  // Any type will do. The three numbers and a price in the metadata decide.
  if (!isRecord(record) || record.type === undefined) return null;
  const id = cleanId(objectValue(record, ['id', ...both(['notificationId'])]));
  const correlationId = cleanId(objectValue(record, both(['correlationId'])));
  const groupId = cleanId(objectValue(record, both(['correlationGroupId'])));
  const metadata = parsedJsonObject(record.metadata);
  if (!id || !correlationId || !groupId || !isRecord(metadata)) return null;
  const amountCents = fanslyBalanceToCents(objectValue(metadata, METADATA_PRICE));
  if (amountCents === 0) return null;

  const currency = cleanPurchaseText(metadata.currency || 'USD', 8).toUpperCase();
  const happenedAt = eventTimestamp(record);
  return {
    amountCents,
    amount: amountCents / 100,
    currency,
    buyer: UNKNOWN_BUYER,
    kind: 'purchase',
    rawText: `A customer purchased content for ${(amountCents / 100).toFixed(2)} ${currency}`,
    detectedAt: happenedAt || now,
    ...(happenedAt && { happenedAt }),
    fanslyMediaId: correlationId,
    chatGroupId: groupId,
    fingerprint: `fansly:${id}`,
  };
}

function parseStructuredPurchase(record: unknown, { now, sourceUrl }: SignalOptions): PurchaseSignal | null {
  if (!isRecord(record)) return null;
  const type = cleanPurchaseText(objectValue(record, TYPE), 120);
  // With the type `purchase_offer` the first test passes and the second rejects it.
  if (!STRUCTURED_PURCHASE_TYPE.test(type) || NON_PURCHASE_TYPE.test(type)) return null;
  const happenedAt = eventTimestamp(record);
  const sale = {
    buyer: accountIdentity(record),
    detectedAt: happenedAt || now,
    ...(happenedAt && { happenedAt }),
    fanslyMediaId: mediaIdentity(record),
  };

  // Sentences go before fields: "Ada sent a tip of $5" gives 500 cents though the record has no
  // amount. The first text that tells of a sale wins, and the buyer and time of the record go
  // along with it.
  for (const text of TEXTS.map((key) => record[key]).filter((value) => typeof value === 'string')) {
    const signal = parsePurchaseText(text, { ...sale, sourceUrl, id: objectValue(record, TEXT_ID) });
    if (signal) return signal;
  }
  return structuredSale(record, type, sale, sourceUrl);
}

function structuredSale(
  record: FanslyRecord,
  type: string,
  sale: Pick<PurchaseSignal, 'buyer' | 'detectedAt' | 'happenedAt' | 'fanslyMediaId'>,
  sourceUrl?: string,
): PurchaseSignal | null {
  // Zero stands for no usable amount, and then there is no sale.
  const amountCents = explicitAmountCents(record);
  // A missing currency becomes USD, but an odd one such as `US$` drops the sale rather than being
  // replaced.
  const currency = cleanPurchaseText(objectValue(record, CURRENCY) ?? 'USD', 8).toUpperCase();
  if (amountCents === 0 || !/^[A-Z]{3}$/.test(currency)) return null;

  const kind = /(^|[_:\s-])tip/i.test(type) ? 'tip' : 'purchase';
  const action = kind === 'tip' ? 'sent a tip' : 'purchased content';
  // For 999 cents of an unknown buyer this reads "En kund purchased content for 9.99 USD".
  const rawText = `${sale.buyer} ${action} for ${(amountCents / 100).toFixed(2)} ${currency}`;
  const id = cleanId(objectValue(record, EVENT_ID));
  // Used only where the record has no number. The time is left out, so the same sale seen again at
  // another moment keeps its fingerprint. The address is part of it, so another source gives
  // another one.
  const parts = [sourceUrl || 'transport', type, sale.buyer, amountCents, rawText];
  return {
    ...sale,
    amountCents,
    amount: amountCents / 100,
    currency,
    kind,
    rawText,
    fingerprint: `fansly:${id || purchaseTextHash(parts.join(':'))}`,
  };
}

/** Whether a message on the socket says that there is a new notification. It often lacks the price. */
export function isFanslyNotificationCreatePayload(input: unknown): boolean {
  // A socket message can be wrapped in lists, records and JSON text, so this walks through it as
  // the parser above does, but stops at the first match.
  const visited = new Set<unknown>();
  const queue = [input];
  for (let taken = 0; taken < Math.min(queue.length, MAX_EVENT_VALUES); taken += 1) {
    // Plain text gives null here and is skipped, so `ping` ends the walk at once.
    const value = parsedJsonObject(queue[taken]);
    if (!value || visited.has(value)) continue;
    visited.add(value);
    const { serviceId, event } = value as FanslyRecord;
    const told = parsedJsonObject(event);
    // `Number` lets "9" count as 9. An empty notification is enough, as only its presence is asked
    // for.
    if (Number(serviceId) === 9 && isRecord(told) && Number(told.type) === 1 && told.notification)
      return true;
    queue.push(...Object.values(value).filter((member) => typeof member === 'string' || isObject(member)));
  }
  return false;
}

/**
 * Lists count too.
 */
const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

/** A record or list, also when it comes as JSON text; null for anything else. */
function parsedJsonObject(value: unknown): object | null {
  if (isObject(value)) return value;
  if (typeof value !== 'string' || !/^\s*[{[]/.test(value)) return null;
  try {
    // The text starts with a brace or bracket, so whatever parses is a record or list, never a
    // bare number or null.
    return JSON.parse(value) as object;
  } catch {
    // Broken JSON is no error: the parser reads it as a sentence, and the socket check passes over
    // it.
    return null;
  }
}
