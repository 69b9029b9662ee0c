/**
 * Fansly puts a price on media, not on messages. Before a priced message can go out, a copy of its medium, or one
 * bundle of several, is made in the creator's library with the price on it, for that one fan.
 */
import { firstText, recordOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { ResolveMediaLookup } from '../vault/media-lookup.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import {
  fanslyApiPriceUnits,
  flagPrices,
  firstFlagPrice,
  highestFlagPrice,
  recordsOf,
} from './fansly-answers.ts';
import type { FanslyRequests } from './fansly-requests.ts';

export interface PricedMediaMeta {
  ok: boolean;
  accountMediaId?: string;
  /**
   * In Fansly's thousandths of a dollar, not in cents.
   */
  priceUnits?: number;
  /** The attempt that succeeded. */
  via?: string;
  reason?: string;
  mediaId?: string;
  sourceAccountMediaId?: string;
  /**
   * The `via` of each post tried, in order. Empty when the medium couldn't be resolved and nothing
   * was posted.
   */
  attempts?: string[];
}

export interface BundleMeta {
  ok: boolean;
  bundleId?: string;
  priceUnits?: number;
  row?: FanslyRecord;
  via?: string;
  reason?: string;
  /**
   * Names the first medium that couldn't be resolved.
   */
  title?: string;
  status?: number;
  error?: unknown;
}

export interface CreateOptions extends RequestOptions {
  /** The fan's account; empty while unknown. */
  partnerAccountId: string;
  /** Ends the work at its next request. */
  signal?: AbortSignal;
}

export interface PricedMedia {
  createPricedAccountMediaForChat(
    item: MediaReference,
    priceCents: number,
    options: CreateOptions,
  ): Promise<PricedMediaMeta>;
  createAccountMediaBundleForChat(
    items: readonly MediaReference[],
    priceCents: number,
    options: CreateOptions,
  ): Promise<BundleMeta>;
}

/**
 * JSON within JSON: the value under `1` is itself a string, so it must be encoded before the whole
 * is.
 */
const EMPTY_METADATA = JSON.stringify({ 1: '{}' });
const ONE_FAN_ONLY = 8;

/**
 * Flag and whitelist hang on the same condition and must change together. For an unknown fan the
 * flag is 0 and the list empty, so the copy isn't tied to anybody.
 */
const accessFor = (partnerAccountId: string) => ({
  permissionFlags: partnerAccountId ? ONE_FAN_ONLY : 0,
  whitelist: partnerAccountId ? [{ accountId: partnerAccountId, permissionFlags: 0 }] : [],
});

const priceFlag = (price: number) => ({ type: 0, flags: 9, price, metadata: EMPTY_METADATA });

const pricedPermissionPayload = (price: number) => ({
  permissionFlags: [{ ...priceFlag(price), validAfter: null, validBefore: null }],
  accountPermissionFlags: { flags: 255, metadata: '{}' },
});

/**
 * A bundle's flag repeats the price in its metadata, again as a string within JSON: 5000 gives
 * `{"1":"{\"price\":5000}"}`. The spread comes first, or it would put the empty metadata back.
 */
const bundlePermissionFlag = (price: number) => ({
  ...priceFlag(price),
  metadata: JSON.stringify({ 1: JSON.stringify({ price }) }),
});

interface PricedMediaNeeds {
  requests: Pick<FanslyRequests, 'postFanslyJson' | 'fetchAccountMediaRow'>;
  resolveMediaLookup: ResolveMediaLookup;
}

export function createPricedMedia({ requests, resolveMediaLookup }: PricedMediaNeeds): PricedMedia {
  const { postFanslyJson, fetchAccountMediaRow } = requests;

  async function createPricedAccountMediaForChat(
    item: MediaReference,
    priceCents: number,
    options: CreateOptions,
  ): Promise<PricedMediaMeta> {
    const lookup = await resolveMediaLookup(item, options);
    // 500 cents become 5000 units. From here on prices are compared in units only.
    const units = fanslyApiPriceUnits(priceCents);
    const { mediaId } = lookup;
    const { whitelist, permissionFlags } = accessFor(options.partnerAccountId);
    const model = {
      mediaId,
      previewId: null,
      permissionFlags,
      whitelist,
      permissions: { permissionFlags: [priceFlag(units)] },
      tags: [],
    };
    // Both tries carry the price in the permission flag. The second also writes it into the
    // medium's own `price` field, for when the first yields no medium at the right price.
    const tries = [
      { via: 'create_with_permissions', price: 0 },
      { via: 'create_with_price_field', price: units },
    ];
    const attempts: string[] = [];
    // Without a media id there is nothing to copy, so the loop is skipped and the failure below
    // reports no attempts.
    for (const { via, price } of mediaId ? tries : []) {
      attempts.push(via);
      // A rejected request isn't caught, so an abort ends the whole work instead of leading to the
      // next try.
      const { ok, payload } = await postFanslyJson('/account/media', [{ ...model, price }], options);
      // The answer may hold the new medium in a list or as a single object.
      const created = recordOf(recordsOf(payload?.response)[0] ?? payload?.response);
      const accountMediaId = firstText(created.id);
      if (!ok || !accountMediaId) continue;
      const priceUnits = await ensurePrice(created, { mediaId, permissionFlags, units }, options);
      // At any other price the medium stays unsent: the fan would be asked for a sum that nobody chose.
      if (priceUnits === units) return { ok: true, accountMediaId, priceUnits, via };
    }
    return {
      ok: false,
      reason: 'priced_media_create_failed',
      mediaId,
      sourceAccountMediaId: firstText(
        lookup.accountMediaId,
        item.account_media_id,
        item.fansly_media_id,
        item.fanslyMediaId,
      ),
      attempts,
    };
  }

  /** The price on a new medium, set once more when Fansly has made it at another. */
  async function ensurePrice(
    created: FanslyRecord,
    wanted: { mediaId: string; permissionFlags: number; units: number },
    options: CreateOptions,
  ): Promise<number> {
    // The answer to the creation may come without price flags. Only then is the medium read again,
    // which saves a request otherwise.
    const hasFlags = flagPrices(created).length > 0;
    const medium = hasFlags ? created : await fetchAccountMediaRow(firstText(created.id), options);
    // A medium without flags, or one that couldn't be read, counts as priced at 0. So it passes
    // when 0 is wanted and is edited when any other price is.
    if (firstFlagPrice(medium) === wanted.units) return wanted.units;
    const read = medium ?? {};
    // Each field is taken from the creation's answer first, then from the row that was read.
    // `permissionFlags` falls back with `||`, so that a 0 gives way to the next source too, while
    // the others give way only when null or undefined.
    const edit = {
      id: firstText(created.id),
      accountId: created.accountId ?? read.accountId ?? '',
      mediaId: created.mediaId ?? read.mediaId ?? wanted.mediaId,
      previewId: created.previewId ?? read.previewId ?? null,
      createdAt: created.createdAt ?? read.createdAt ?? 0,
      permissionFlags: created.permissionFlags || read.permissionFlags || wanted.permissionFlags,
      price: 0,
      permissions: pricedPermissionPayload(wanted.units),
      deleted: false,
    };
    const { ok, payload } = await postFanslyJson('/account/media/permissions', edit, options);
    // After a refused edit the old price is returned. It differs from the wanted one, so the
    // caller drops this medium and goes on to its next try.
    if (!ok) return firstFlagPrice(medium);
    const [editedPrice] = flagPrices(payload?.response);
    // An edit may succeed without telling the price. The medium is then read once more, because
    // the caller needs the price that Fansly holds, not the one asked for.
    return editedPrice ?? firstFlagPrice(await fetchAccountMediaRow(firstText(created.id), options));
  }

  async function createAccountMediaBundleForChat(
    items: readonly MediaReference[],
    priceCents: number,
    options: CreateOptions,
  ): Promise<BundleMeta> {
    // Turned away before any lookup or post; a single medium goes through
    // `createPricedAccountMediaForChat`.
    if (items.length < 2) return { ok: false, reason: 'bundle_requires_multiple_media' };
    const lookups = await Promise.all(items.map((item) => resolveMediaLookup(item, options)));
    // `Promise.all` keeps the order of the items, so the index fits both lists. When all are
    // resolved it is -1, and `items[-1]` is undefined.
    const unresolved = items[lookups.findIndex(({ mediaId }) => !mediaId)];
    if (unresolved) {
      const title = firstText(unresolved.title, unresolved.custom_filename, unresolved.filename);
      return { ok: false, reason: 'bundle_media_not_resolved', title };
    }
    const units = fanslyApiPriceUnits(priceCents);
    // The bundle and each medium in it get the same access. Their `price` fields stay 0, and the
    // sum stands only in the bundle's permission flag.
    const access = { ...accessFor(options.partnerAccountId), previewId: null, price: 0 };
    const accountMediaModels = lookups.map(({ mediaId }) => ({ mediaId, ...access }));
    const permissions = { permissionFlags: [bundlePermissionFlag(units)] };
    const { ok, status, payload } = await postFanslyJson(
      '/account/media/bundle',
      { ...access, accountMediaModels, permissions, tags: [] },
      options,
    );
    const row = bundleRowFromPayload(payload, items.length);
    // A row is read again only when a price was wanted and the answer shows none. For a free
    // bundle, missing flags already count as the wanted 0.
    const isPriceUnknown = ok && row && units > 0 && flagPrices(row).length === 0;
    // The highest of all flags is compared, so one flag above the wanted price is enough to reject
    // the bundle.
    const priceUnits = highestFlagPrice(
      isPriceUnknown ? await fetchAccountMediaRow(firstText(row.id), options) : row,
    );
    // Without a sure price the fan might get it all for nothing.
    if (!ok || !row || priceUnits !== units) {
      // `status` may well be 200 here, as a missing row or a differing price ends here too.
      return { ok: false, reason: 'bundle_create_failed', status, error: payload?.error ?? payload };
    }
    return { ok: true, bundleId: firstText(row.id), priceUnits, row, via: 'fansly_account_media_bundle' };
  }

  return { createPricedAccountMediaForChat, createAccountMediaBundleForChat };
}

/** Fansly answers bundles in several shapes; the right one holds all the media. */
function bundleRowFromPayload(payload: FanslyRecord | null, mediaCount: number): FanslyRecord | undefined {
  const response = payload?.response ?? payload?.data;
  const holder = recordOf(response);
  const rows = [
    ...recordsOf(holder.accountMediaBundles),
    ...recordsOf(response),
    ...recordsOf(holder.data),
    holder,
  ];
  // With three media asked for, a row that lists two is passed over. `holder` comes last, for an
  // answer that is itself the bundle.
  return rows.find(
    ({ id, accountMediaIds }) =>
      firstText(id) !== '' && Array.isArray(accountMediaIds) && accountMediaIds.length >= mediaCount,
  );
}
