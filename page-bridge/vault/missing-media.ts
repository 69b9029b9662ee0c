/** Tells which media of a refused message are the reason: deleted at Fansly, or never this creator's. */
import type { MissingMedium } from '../../shared/fansly/staging.ts';
import { firstText, recordOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { PageContext } from '../context.ts';
import type { Gateway, RequestOptions } from '../gateway/gateway.ts';
import type { ResolveMediaLookup } from './media-lookup.ts';
import type { MediaReference } from './media-reference.ts';

/** One request for all of them. Never fails: what can't be told isn't missing. */
export type FindMissingMedia = (
  items: readonly MediaReference[],
  options?: RequestOptions,
) => Promise<MissingMedium[]>;

interface MissingMediaNeeds extends Pick<PageContext, 'site'> {
  gateway: Pick<Gateway, 'fetchFanslyResponse'>;
  identities: Pick<ChatIdentities, 'isSomebodyElse'>;
  resolveMediaLookup: ResolveMediaLookup;
}

/**
 * Resolves all items to account ids, asks for these together, and reports those that don't come
 * back as the creator's own.
 */
export function createFindMissingMedia({
  site,
  gateway,
  identities,
  resolveMediaLookup,
}: MissingMediaNeeds): FindMissingMedia {
  // A row that is marked as deleted, or that belongs to another account, counts as if Fansly had
  // not sent it.
  const isHers = ({ deleted, accountId }: FanslyRecord) =>
    !deleted && !identities.isSomebodyElse(firstText(accountId));

  return async (items, options = {}) => {
    const lookups = await Promise.all(items.map((item) => resolveMediaLookup(item, options)));
    // The title is for people to read: without a name, account id '123456' is shown as "Media
    // 3456". A medium without an account id can't be asked for and is left out, so it is never
    // reported.
    const wanted = lookups
      .map(({ title, accountMediaId }) => ({
        title: title || `Media ${accountMediaId.slice(-4)}`,
        accountMediaId,
      }))
      .filter(({ accountMediaId }) => accountMediaId !== '');
    if (wanted.length === 0) return [];
    const ids = encodeURIComponent(wanted.map(({ accountMediaId }) => accountMediaId).join());
    const address = `${site.apiOrigin}/api/v1/account/media?ids=${ids}&ngsw-bypass=true`;
    // A failed request must differ from an empty list. Null ends in "nothing is missing", whereas
    // an empty list means that Fansly has none of the media and all are reported.
    const rows = await gateway.fetchFanslyResponse(address, undefined, 8_000, options).catch(() => null);
    if (!Array.isArray(rows)) return [];
    const there = new Set(
      rows
        .map(recordOf)
        .filter(isHers)
        .map(({ id }) => firstText(id)),
    );
    // The order of the items is kept, and a medium that was named twice is reported twice.
    return wanted.filter(({ accountMediaId }) => !there.has(accountMediaId));
  };
}
