/**
 * Resolves a script's medium into all that Fansly knows it by. Fansly has two ids for it: that of the entry in the
 * creator's library, which carries permissions and a price, and that of the file. Older scripts hold only one.
 */
import type { PageContext } from '../context.ts';
import { firstText, recordOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { Gateway, RequestOptions } from '../gateway/gateway.ts';
import type { MediaReference } from './media-reference.ts';

/**
 * What isn't known is an empty text, never missing. `title` and `customFilename` hold the same
 * text in every answer.
 */
export interface MediaLookup {
  /** Every id known for the medium, in the order found. */
  ids: string[];
  previewUrl: string;
  title: string;
  customFilename: string;
  accountMediaId: string;
  mediaId: string;
}

export type ResolveMediaLookup = (item: MediaReference, options?: RequestOptions) => Promise<MediaLookup>;

interface LookupNeeds {
  site: PageContext['site'];
  gateway: Pick<Gateway, 'fetchFanslyResponse'>;
  readVaultSnapshot: () => { items: readonly object[] };
}

/** Asks Fansly only for a medium whose file is unknown. Never fails. */
export function createMediaLookup({ site, gateway, readVaultSnapshot }: LookupNeeds): ResolveMediaLookup {
  // A failed request and an answer that is no list both become no rows, so the caller simply goes
  // on to the next id.
  async function readRows(id: string, { priority }: RequestOptions): Promise<FanslyRecord[]> {
    const address = `${site.apiOrigin}/api/v1/account/media?ids=${encodeURIComponent(id)}&ngsw-bypass=true`;
    try {
      const rows = await gateway.fetchFanslyResponse(address, undefined, 20_000, { priority });
      return Array.isArray(rows) ? rows.map(recordOf) : [];
    } catch {
      return [];
    }
  }

  return async (item, options = {}) => {
    const direct = {
      account: firstText(item.account_media_id, item.accountMediaId),
      media: firstText(item.media_id, item.mediaId, recordOf(item.media).id),
    };
    // The kind of this id is open: `fansly_media_id` may hold that of the entry or that of the
    // file. `direct` keeps the ids whose kind is told by their name.
    const base = firstText(item.fansly_media_id, item.fanslyMediaId, direct.account, direct.media);
    const stored = readVaultSnapshot()
      .items.map(recordOf)
      .find((entry) => isSameMedium(entry, base, direct, firstText(item.vault_item_id)));
    const known: FanslyRecord = stored ?? {};

    // A set keeps the order in which ids are added, and that order decides which two are asked for
    // below. The item's own ids therefore go in before the stored ones.
    const ids = new Set([base, direct.account, direct.media]);
    for (const id of [known.account_media_id, known.media_id, known.fansly_media_id]) ids.add(firstText(id));
    ids.delete('');
    const customFilename = firstText(item.custom_filename, known.custom_filename, item.title, known.title);
    const accountMediaId = firstText(direct.account, known.account_media_id);
    const mediaId = firstText(direct.media, known.media_id);
    const lookup = {
      previewUrl: firstText(item.path, item.local_path, known.local_path),
      title: customFilename,
      customFilename,
    };
    // The file's id is enough, from the item or from the vault. `accountMediaId` may be empty
    // here: an item with nothing but `media_id` 'm9' gets no account id.
    if (mediaId) return { ids: [...ids], ...lookup, accountMediaId, mediaId };

    // The list is copied before the loop, so ids that an answer adds are returned but not asked
    // for. The second request is made only if the first told nothing usable.
    for (const id of [...ids].slice(0, 2)) {
      const rows = await readRows(id, options);
      // Ids are collected from all rows, while name, account and file come from the first row
      // alone.
      for (const row of rows) {
        for (const found of [row.id, row.mediaId, recordOf(row.media).id]) ids.add(firstText(found));
      }
      ids.delete('');
      const [row] = rows;
      const file = firstText(row?.mediaId, recordOf(row?.media).id);
      const name = firstText(row?.customFilename);
      // A row without ids and name tells nothing, so the next id gets its turn.
      if (!row || !firstText(row.id, file, name)) continue;
      // What Fansly says now goes before what was stored or handed in. Without a name in the row,
      // the spread adds nothing and the names in `lookup` stay. The file may still be empty.
      return {
        ids: [...ids],
        ...lookup,
        ...(name && { title: name, customFilename: name }),
        accountMediaId: firstText(row.id, known.account_media_id, direct.account),
        mediaId: file,
      };
    }
    // Nobody knew the medium. Its first id passes for the account id, and `mediaId` is certainly
    // empty, or the lookup would have ended before the loop.
    return { ids: [...ids], ...lookup, accountMediaId: accountMediaId || base, mediaId };
  };
}

/** Empty ids on both sides are no match. */
function isSameMedium(
  entry: FanslyRecord,
  base: string,
  direct: { account: string; media: string },
  vaultItemId: string,
) {
  const equals = (value: unknown, ...ids: string[]) => {
    const id = firstText(value);
    return id !== '' && ids.includes(id);
  };
  // `base` is compared with every kind of id because its own kind is unknown. An id of known kind
  // is compared only with its own field and with `fansly_media_id`, which can hold either.
  return (
    equals(entry.fansly_media_id, base, direct.account, direct.media) ||
    equals(entry.account_media_id, base, direct.account) ||
    equals(entry.media_id, base, direct.media) ||
    equals(firstText(entry.vault_item_id, entry.id), vaultItemId)
  );
}
