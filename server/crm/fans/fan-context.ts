/*
 * A request is resolved to one fan of one creator, by account id or by handle, and that fan's rows
 * become a single purchase list with totals. Purchases come from events and from media sales,
 * paired by `source_hash` so that one told by both appears once. What was sold is described from
 * the message payload if the event is verified, otherwise from the linked vault item. Nothing here
 * writes to the database.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { AccessScope } from '../../auth/scope.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import { queryText } from '../../base/list-page.ts';
import {
  type JsonObject,
  isRecord,
  parseJsonArray,
  recordOf,
  safeJson,
  toNumber,
  toText,
} from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { EventRow, FanRow, MediaSaleRow } from '../../store/rows.ts';
import { handleKey, hasHandle } from './fan-identity.ts';
import { isVerified } from '../sales/purchases-twin.ts';
import { type Previews, createPreviews, selectPreviews } from '../vault/vault-previews.ts';
import { normalizeRevenueType, type RevenueType } from '../revenue/revenue-values.ts';

/** What the customer of the open chat has bought. */
export function createFanContextRoutes({
  db,
  scope,
  clock,
}: {
  db: Reader;
  scope: AccessScope;
  clock: Clock;
}) {
  return { show } satisfies Record<string, RequestHandler>;

  function show(request: Request, response: Response): void {
    // Account ids and handles are looked up within one creator, so a scope of "all" is refused
    // like a missing one.
    const creator = scope.scopedCreatorId(request, request.query.creatorId);
    if (creator === null || creator === 'all') refuse(400, 'A specific creator is required');
    const creatorId = Number(creator);
    const platformFanId = queryText(request.query.platformFanId).trim();
    // Normalizing comes before the check below, so a handle of just "@" is treated as empty.
    const handle = handleKey(queryText(request.query.handle).trim());
    if (!platformFanId && !handle) refuse(400, 'A verified account id or handle is required');

    // An account id decides alone: a handle can change, or pass to another account.
    const matchedBy = platformFanId ? 'platform_fan_id' : 'exact_handle';
    const fan = platformFanId
      ? db.get<FanRow>(
          `SELECT * FROM fans WHERE creator_id = ? AND platform = 'fansly' AND platform_fan_id = ?`,
          [creatorId, platformFanId],
        )
      : fanByHandle(db, creatorId, handle);
    // Finding no fan is an ordinary answer, not an error. It returns the keys that were searched
    // for.
    response.json(
      fan
        ? { matched: true, matchedBy, ...fanCommerceContext(db, fan, clock.now()) }
        : { matched: false, creatorId, platformFanId, handle },
    );
  }
}

/** The only fan of the creator who has, or had, this handle. */
function fanByHandle(db: Reader, creatorId: number, handle: string): FanRow | undefined {
  // `id IN` yields a fan once even if both its current handle and an alias match. The alias
  // subquery isn't limited to the creator; the outer condition does that. Two rows are enough to
  // know that the handle is ambiguous.
  const fans = db.all<FanRow>(
    `SELECT * FROM fans WHERE creator_id = @creatorId AND platform = 'fansly' AND id IN (
       SELECT id FROM fans WHERE creator_id = @creatorId AND ${hasHandle(handle)}
       UNION SELECT fan_id FROM fan_aliases WHERE ${hasHandle(handle)})
     LIMIT 2`,
    { creatorId, name: handle },
  );
  return fans.length === 1 ? fans[0] : undefined;
}

/** The vault item that a purchase links to; every column is null without one. */
interface LinkedItem {
  vault_item_id: number | null;
  vault_fansly_media_id: string | null;
  account_media_id: string | null;
  content_id: string | null;
  media_title: string | null;
  local_path: string | null;
  mimetype: string | null;
  media_type: number | null;
}
/**
 * The aliases keep vault columns apart from those that `e.*` and `s.*` bring along, such as
 * `media_id` on events and `fansly_media_id` on sales. NULLIF lets an empty custom filename give
 * way to the title.
 */
const linkedItem = `
  v.id AS vault_item_id, v.fansly_media_id AS vault_fansly_media_id, v.account_media_id, v.media_id AS content_id,
  COALESCE(NULLIF(v.custom_filename, ''), v.title) AS media_title, v.local_path, v.mimetype, v.media_type`;

/**
 * The payload comes from the matching revenue event and is null where there is none.
 */
type PaidEvent = EventRow & LinkedItem & { raw_payload: string | null };
type Sale = MediaSaleRow & LinkedItem;

interface FanPurchase {
  /**
   * Prefixed with "event-" or "media-", since ids of the two tables can coincide.
   */
  id: string;
  type: RevenueType;
  sourceType: string;
  amountCents: number;
  currency: string;
  createdAt: string;
  description: string;
  /**
   * This and the other optional fields are set for events only; a purchase built from a sale alone
   * leaves them out.
   */
  messageText?: string;
  /** Read from the chat's own message, with the exact media. */
  verified?: boolean;
  aggregated?: boolean;
  source?: 'fansly-message-api' | 'dovra-cloud';
  /**
   * Null if neither a vault item nor a media id is known, as with a plain tip.
   */
  media: object | null;
}

/** A fan's purchases and tips, newest first, each with what was sold, and what the fan has spent on what. */
function fanCommerceContext(db: Reader, fan: FanRow, now: string) {
  // The left joins keep events that have no payload or vault item. An event appears once only as
  // long as a creator has at most one revenue event per `source_hash`. Amounts of zero or less are
  // left out, here and in the sums by type.
  const events = db.all<PaidEvent>(
    `SELECT e.*, r.raw_payload, ${linkedItem} FROM events e
     LEFT JOIN revenue_events r ON r.source_hash = e.source_hash AND r.creator_id = e.creator_id
     LEFT JOIN vault_items v ON v.id = e.media_id
     WHERE e.fan_id = ? AND e.creator_id = ? AND e.amount_cents > 0
     ORDER BY e.created_at DESC, e.id DESC`,
    [fan.id, fan.creator_id],
  );
  const sales = db.all<Sale>(
    `SELECT s.*, ${linkedItem} FROM media_sales s LEFT JOIN vault_items v ON v.id = s.vault_item_id
     WHERE s.fan_id = ? AND s.creator_id = ? ORDER BY s.sold_at DESC, s.id DESC`,
    [fan.id, fan.creator_id],
  );
  // Loaded once for the creator and shared by all events below.
  const previews = createPreviews(db.all(selectPreviews, { creatorId: fan.creator_id }));
  // Sales without a hash stay out, or they would all share one key and be paired with events that
  // have no hash either. If two sales share a hash, the map keeps the older one, and the other is
  // listed on its own.
  const saleOf = new Map(sales.filter((sale) => sale.source_hash).map((sale) => [sale.source_hash, sale]));
  // Holds the sale objects themselves, so the filter below compares by identity. Events without a
  // sale add only `undefined`.
  const told = new Set(events.map((event) => saleOf.get(event.source_hash)));
  // Each query is ordered only within its own table, and the stored time formats can differ, so
  // the merged list is sorted again by parsed instant. At equal times, events stay ahead of sales.
  const purchases = [
    ...events.map((event) => eventPurchase(event, saleOf.get(event.source_hash), previews)),
    ...sales.filter((sale) => !told.has(sale)).map(salePurchase),
  ].sort((a, b) => parseInstant(b.createdAt) - parseInstant(a.createdAt));

  // Needs a key for every type that `normalizeRevenueType` can return, or the sum becomes NaN.
  // Only events are added up, not sales that stand alone.
  const byType = { media: 0, tip: 0, subscription: 0, live: 0, locked_text: 0, other: 0 };
  for (const event of events) byType[normalizeRevenueType(event.type)] += event.amount_cents;
  // `totalCents` is the spend stored on the fan, while `transactionCount` is the length of the
  // list, so the listed amounts need not add up to the total.
  return {
    fan: {
      id: fan.id,
      creatorId: fan.creator_id,
      platformFanId: fan.platform_fan_id,
      handle: fan.handle ?? '',
      displayName: fan.display_name ?? '',
      avatarUrl: fan.avatar_url ?? '',
      totalSpendCents: fan.total_spend_cents,
    },
    totals: {
      totalCents: fan.total_spend_cents,
      transactionCount: purchases.length,
      currency: purchases[0]?.currency ?? 'USD',
      ...byType,
    },
    purchases,
    mediaPurchases: purchases.filter(({ verified }) => verified),
    syncedAt: now,
  };
}

function eventPurchase(event: PaidEvent, sale: Sale | undefined, previews: Previews): FanPurchase {
  // A null or damaged payload ends up without items, which makes the purchase unverified instead
  // of failing the whole answer.
  const payload = recordOf(safeJson(event.raw_payload));
  const items = parseJsonArray(payload.mediaItems)
    .filter(isRecord)
    .map((item) => ({
      ...item,
      thumbnailUrl: previews([item.accountMediaId, item.mediaId], item.thumbnailUrl),
    }));
  // Both are needed: the form of the hash and at least one media item in the payload.
  const verified = isVerified(event.source_hash) && items.length > 0;
  const description = event.raw_text ?? '';
  // An unverified purchase prefers the vault link of its sale and uses the event's own link only
  // if there is no sale. Its message text stays empty, while `description` still carries the raw
  // text.
  return {
    id: `event-${event.id}`,
    type: normalizeRevenueType(event.type),
    sourceType: event.type || 'event',
    amountCents: event.amount_cents,
    currency: event.currency || 'USD',
    createdAt: event.created_at,
    description,
    messageText: verified ? toText(payload.ppvCaption) || toText(payload.messageText) || description : '',
    verified,
    aggregated: false,
    source: verified ? 'fansly-message-api' : 'dovra-cloud',
    media: verified
      ? exactMedia(payload, items, description, previews)
      : linkedMedia(sale ?? event, sale?.fansly_media_id),
  };
}

/**
 * For sales that no event tells of. With `verified` unset, they never enter `mediaPurchases`.
 */
const salePurchase = (sale: Sale): FanPurchase => ({
  id: `media-${sale.id}`,
  type: 'media',
  sourceType: 'media_sale',
  amountCents: sale.amount_cents,
  currency: sale.currency || 'USD',
  createdAt: sale.sold_at,
  description: sale.raw_text ?? '',
  media: linkedMedia(sale, sale.fansly_media_id),
});

/**
 * Called only with at least one item. The count is the largest of 1, the payload's own figure and
 * the items listed, so two items without a stated count give 2. If the purchase has no thumbnail,
 * the first item that has one supplies it.
 */
const exactMedia = (
  payload: JsonObject,
  items: { thumbnailUrl: string }[],
  description: string,
  previews: Previews,
) => ({
  title: toText(payload.mediaTitle) || toText(payload.ppvCaption) || description || 'Fansly PPV',
  thumbnailUrl:
    previews([payload.fanslyMediaId], payload.mediaThumbnailUrl) ||
    (items.find(({ thumbnailUrl }) => thumbnailUrl)?.thumbnailUrl ?? ''),
  accountMediaId: toText(payload.fanslyMediaId),
  itemCount: Math.max(1, toNumber(payload.mediaItemCount), items.length),
  items,
});

function linkedMedia(item: LinkedItem, soldMediaId: string | undefined) {
  // The id recorded with the sale comes first, because it is there even when no vault item is
  // linked.
  const fanslyMediaId = soldMediaId ?? item.vault_fansly_media_id ?? '';
  if (!item.vault_item_id && !fanslyMediaId) return null;
  // Built even without a vault item, as long as a media id is known; the texts then fall back to
  // defaults and `vaultItemId` is null.
  return {
    vaultItemId: item.vault_item_id,
    fanslyMediaId,
    accountMediaId: item.account_media_id ?? '',
    contentId: item.content_id ?? '',
    title: item.media_title || 'Sold media',
    thumbnailUrl: item.local_path ?? '',
    mimetype: item.mimetype ?? '',
    mediaType: item.media_type,
  };
}
