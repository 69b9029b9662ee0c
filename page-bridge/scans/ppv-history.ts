/** The priced messages of one conversation that its fan has bought. */
import {
  bundleMemberIds,
  normalizedFanslyPurchasedPpvs,
  type FanslyPpvPurchase,
} from '../../shared/fansly/ppv-purchases.ts';
import { normalizeFanslyAccountId } from '../../shared/fansly/profile-links.ts';
import { isPicture } from '../../shared/pictures.ts';
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { OpenChat } from '../chat/open-chat.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { sideBySide } from '../side-by-side.ts';
import { createMemberReader, type ReadMembers } from './bundle-members.ts';
import type { ReadThumbnail } from './thumbnails.ts';

/**
 * Walks a conversation's messages backwards page by page and gathers messages, media and bundles
 * by id. Bought bundles are then filled up with media the pages left out, because the purchases
 * are worked out from all three collections together. Thumbnails are loaded into the purchases
 * last, and the lists of candidate addresses are removed before anything is returned. Failing page
 * requests reject, so callers decide what a missing history means.
 */
const FAN_MESSAGES_PAGE_SIZE = 100;
/**
 * At most 800 messages, whatever a caller asks for.
 */
const FAN_MESSAGES_MAX_PAGES = 8;

interface HistoryOptions {
  /**
   * Held between 1 and 8; left out, it means 8.
   */
  maxPages?: number;
  /** Counts also when the chat isn't open, or not any more. */
  allowInactiveGroup?: boolean;
  hydrateThumbnails?: boolean;
}

export type LoadFanslyPurchasedPpvs = (
  groupId: string,
  platformFanId: string,
  headers: Record<string, string>,
  options?: HistoryOptions,
) => Promise<FanslyPpvPurchase[]>;

interface HistoryNeeds extends Pick<PageContext, 'site' | 'clock'> {
  gateway: Pick<Gateway, 'fetchFanslyResponse' | 'fetchFanslyJson'>;
  openChat: OpenChat;
  readThumbnail: ReadThumbnail;
}

/** What the pages of a conversation told, by id. */
interface Found {
  messages: Map<string, FanslyRecord>;
  accountMedia: Map<string, FanslyRecord>;
  accountMediaBundles: Map<string, FanslyRecord>;
}

export function createPpvHistory(needs: HistoryNeeds): LoadFanslyPurchasedPpvs {
  const { site, gateway, openChat, readThumbnail } = needs;
  const readMembers = createMemberReader(needs);

  return async (group, fan, headers, options = {}) => {
    const { allowInactiveGroup = false, hydrateThumbnails = true } = options;
    const groupId = group.trim();
    const platformFanId = normalizeFanslyAccountId(fan);
    // The id goes into the request's address as it is, so only 8 to 30 digits pass. Anything else
    // gives an empty history without a request.
    if (!/^\d{8,30}$/.test(groupId) || !platformFanId) return [];
    const found = await readPages(groupId, headers, options.maxPages);
    // Has to come before the purchases are worked out, as it adds media and covers to the
    // collections they are built from.
    await completeBundles(found, headers, readMembers);
    // Asked after the waiting, since the user may have opened another chat meanwhile and these
    // purchases would then show beside the wrong fan.
    if (!allowInactiveGroup && openChat.resolveActiveGroupId() !== groupId) return [];

    const purchases = normalizedFanslyPurchasedPpvs({
      messages: [...found.messages.values()],
      accountMedia: [...found.accountMedia.values()],
      accountMediaBundles: [...found.accountMediaBundles.values()],
      platformFanId,
    });
    // Writes into the purchases themselves and needs their candidates, so it must run before those
    // are stripped.
    if (hydrateThumbnails) await addThumbnails(purchases, readThumbnail);
    return purchases.map(withoutCandidates);
  };

  async function readPages(groupId: string, headers: Record<string, string>, maxPages = Infinity) {
    const found: Found = { messages: new Map(), accountMedia: new Map(), accountMediaBundles: new Map() };
    let before = '';
    let lastSignature = '';
    // Asking for 2 gives 2, for 0 gives 1, for 50 gives 8.
    const pages = Math.min(FAN_MESSAGES_MAX_PAGES, Math.max(1, maxPages));
    for (let page = 0; page < pages; page++) {
      const query = `groupId=${groupId}&limit=${FAN_MESSAGES_PAGE_SIZE}${before && `&before=${before}`}`;
      const address = `${site.apiOrigin}/api/v1/message?${query}&ngsw-bypass=true`;
      const answer = recordOf(await gateway.fetchFanslyResponse(address, headers));
      const messages = recordsOf(answer.messages);
      const signature = `${firstText(messages[0]?.id)}:${firstText(messages.at(-1)?.id)}`;
      // The first and last id stand for a page. The same pair twice in a row means the walk no
      // longer moves, and going on would only repeat the request. The first page can't match, as
      // its signature holds at least a colon.
      if (messages.length === 0 || signature === lastSignature) break;
      for (const name of ['messages', 'accountMedia', 'accountMediaBundles'] as const) {
        // A record that several pages bring is held once, in its latest form.
        for (const record of recordsOf(answer[name])) found[name].set(firstText(record.id), record);
      }
      lastSignature = signature;
      // The last message of a page is its oldest, so the next page continues just behind it.
      // Without an id there is nowhere to go on from.
      before = firstText(messages.at(-1)?.id);
      if (messages.length < FAN_MESSAGES_PAGE_SIZE || !before) break;
    }
    return found;
  }
}

/** Messages bring along only some of a bundle's media. */
async function completeBundles(
  { accountMedia, accountMediaBundles }: Found,
  headers: Record<string, string>,
  readMembers: ReadMembers,
) {
  // Bundles that weren't bought are left alone, which saves requests for their media.
  const bought = [...accountMediaBundles].filter(([, { purchased }]) => purchased === true);
  const members = new Set(bought.flatMap(([, bundle]) => bundleMemberIds(bundle)));
  // The set asks once for a medium that several bundles share, and those the messages brought
  // along aren't asked for again.
  const missing = [...members].filter((id) => !accountMedia.has(id));
  for (const medium of await readMembers(missing, headers)) accountMedia.set(firstText(medium.id), medium);
  for (const [id, bundle] of bought) {
    // The first member serves as cover. When it couldn't be read, the bundle stays without one.
    const coverMedia = accountMedia.get(bundleMemberIds(bundle)[0] ?? '');
    if (coverMedia) accountMediaBundles.set(id, { ...bundle, coverMedia });
  }
}

async function addThumbnails(purchases: readonly FanslyPpvPurchase[], readThumbnail: ReadThumbnail) {
  // A purchase has a picture of its own besides those of its items, so both are targets. Those
  // without candidates keep what they have.
  const pictured = purchases
    .flatMap(({ media }) => [...media.items, media])
    .filter(({ thumbnailCandidates = [] }) => thumbnailCandidates.length > 0);
  await sideBySide(6, pictured, async (target) => {
    const { thumbnailCandidates = [], thumbnailVideoCandidates = [] } = target;
    const { url, kind } = await readThumbnail(thumbnailCandidates, thumbnailVideoCandidates);
    // Must come before the next line, which overwrites the original address with the loaded
    // picture. When no picture was loaded, no address is noted.
    if (isPicture(url)) target.thumbnailAddress = target.thumbnailUrl;
    target.thumbnailUrl = url;
    target.thumbnailKind = kind;
  });
}

/**
 * Works on copies, so the purchase passed in keeps its candidates. Deleting takes the keys away
 * altogether instead of leaving them undefined.
 */
function withoutCandidates(purchase: FanslyPpvPurchase): FanslyPpvPurchase {
  const bare = <Part extends object>(part: Part): Part => {
    const copy = { ...part, thumbnailCandidates: undefined, thumbnailVideoCandidates: undefined };
    delete copy.thumbnailCandidates;
    delete copy.thumbnailVideoCandidates;
    return copy;
  };
  const items = purchase.media.items.map(bare);
  const media = { ...bare(purchase.media), items };
  // A purchase without a thumbnail borrows the first one among its items: if the first item has
  // none and the second has, the second's is used, along with its address.
  const pictured = items.find(({ thumbnailUrl }) => thumbnailUrl);
  if (!media.thumbnailUrl && pictured) {
    media.thumbnailUrl = pictured.thumbnailUrl;
    media.thumbnailAddress = pictured.thumbnailAddress;
  }
  return { ...purchase, media };
}
