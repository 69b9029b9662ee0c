/*
 * Turns library media into the pointers that a message carries, trying each item's ids in turn
 * until Fansly has a row for one. When none has, the first id still goes out, marked unresolved,
 * so that the caller can look further before it sends. An item without any id becomes a miss.
 */
import { firstText } from '../../shared/fansly/records.ts';
import type { ResolveMediaLookup } from '../vault/media-lookup.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import type { FanslyRequests } from './fansly-requests.ts';

/** How a message points at what it carries. */
export interface Attachment {
  contentType: typeof ONE_MEDIUM | typeof BUNDLE;
  contentId: string;
  pos: number;
}

export const ONE_MEDIUM = 1;
export const BUNDLE = 2;

export type BuildApiAttachments = (
  items: readonly MediaReference[],
  options?: RequestOptions,
) => Promise<{ attachments: (Attachment & { resolved: boolean })[]; misses: string[] }>;

interface AttachmentNeeds {
  requests: Pick<FanslyRequests, 'fetchAccountMediaRow'>;
  resolveMediaLookup: ResolveMediaLookup;
}

/** Attachments of media as they are in the library, without a price of their own. */
export function createAttachmentBuilder({
  requests,
  resolveMediaLookup,
}: AttachmentNeeds): BuildApiAttachments {
  async function build(item: MediaReference, pos: number, options?: RequestOptions) {
    const lookup = await resolveMediaLookup(item, options);
    const named = [item.account_media_id, item.fansly_media_id, item.fanslyMediaId, lookup.accountMediaId];
    // The order matters: the first id with a row wins, and the very first is the fallback. Blank
    // and repeated ids drop out, so none is asked for twice.
    const candidates = [...new Set([...named.map((id) => firstText(id)), ...lookup.ids])].filter(Boolean);
    for (const id of candidates) {
      const row = await requests.fetchAccountMediaRow(id, options);
      if (row)
        return { contentType: ONE_MEDIUM, contentId: firstText(row.id, id), pos, resolved: true } as const;
    }
    const [first] = candidates;
    return first ? ({ contentType: ONE_MEDIUM, contentId: first, pos, resolved: false } as const) : null;
  }

  return async (items, options) => {
    // Places are given before misses are dropped: if the second of three has no id, the others
    // keep 0 and 2.
    const built = await Promise.all(items.map((item, pos) => build(item, pos, options)));
    return {
      attachments: built.filter((attachment) => attachment !== null),
      misses: built.filter((attachment) => attachment === null).map(() => 'missing_media_id'),
    };
  };
}
