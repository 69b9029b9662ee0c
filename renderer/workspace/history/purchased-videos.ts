/** Which videos a fan has unlocked already, so that nobody sells them one twice. */
import type { FanPurchase } from '../../../shared/fansly/fan-earnings.ts';
import type {
  FanslyPpvMedia,
  FanslyPpvMediaItem,
  FanslyPpvPurchase,
} from '../../../shared/fansly/ppv-purchases.ts';

/**
 * Purchases of other types, such as tips, stay out of the video list.
 */
export const mediaPurchaseTypes: ReadonlySet<string> = new Set(['media', 'media_set']);

export interface PurchasedVideo {
  id: string;
  accountMediaId: string;
  mediaId: string;
  title: string;
  thumbnailUrl: string;
  thumbnailKind: string;
  messageText: string;
  purchasedAt: string;
  /**
   * The price of the whole purchase, also when it unlocked several media.
   */
  amountCents: number;
  currency: string;
  bundleSize: number;
  /** In how many purchases it was. */
  purchaseCount: number;
}

type Medium = Partial<FanslyPpvMediaItem>;

/**
 * Merges purchases into one entry per video, newest first. The first purchase in the input that
 * holds a video sets its title, price and date; later ones raise the count and fill in a missing
 * thumbnail. The order of the input therefore decides which price is shown.
 */
export function buildPurchasedVideoList(purchases: readonly FanPurchase[]): PurchasedVideo[] {
  const videos = new Map<string, PurchasedVideo>();
  const counted = new Set<string>();
  for (const purchase of purchases) {
    // The id is noted after the check, so an unproved record does not block a proved one with the
    // same id.
    if (counted.has(purchase.id) || !isPaidMedia(purchase)) continue;
    counted.add(purchase.id);
    const media: Partial<FanslyPpvMedia> = purchase.media ?? {};
    // Without a list of items the media record itself is read as the one item.
    const items: Medium[] = media.items?.length ? media.items : [media];
    items.forEach((item, index) => {
      const id = mediaIdentityKey(item, purchase.id, index);
      if (!isVideoMedia(item) || !id) return;
      // The record's own thumbnail serves the first item alone, or each video of a set could show
      // the same picture.
      const cover = index === 0 ? media : {};
      const thumbnailUrl = sanitizeMediaUrl(item.thumbnailUrl || cover.thumbnailUrl);
      const thumbnailKind = clipText(item.thumbnailKind || cover.thumbnailKind, 12);
      const known = videos.get(id);
      if (known) {
        known.purchaseCount += 1;
        known.thumbnailUrl ||= thumbnailUrl;
        known.thumbnailKind ||= thumbnailKind;
        return;
      }
      videos.set(id, {
        id,
        accountMediaId: clipText(item.accountMediaId, 180),
        mediaId: clipText(item.mediaId, 180),
        title: clipText(item.title || media.title || `Paid video ${videos.size + 1}`, 180),
        thumbnailUrl,
        thumbnailKind,
        messageText: clipText(purchase.messageText || purchase.description),
        purchasedAt: clipText(purchase.createdAt || purchase.sentAt, 80),
        amountCents: purchase.amountCents,
        currency: clipText(purchase.currency, 12) || 'USD',
        bundleSize: Math.max(1, media.itemCount || items.length),
        purchaseCount: 1,
      });
    });
  }
  // A date that cannot be parsed counts as 0 and sorts last.
  const timeOf = ({ purchasedAt }: PurchasedVideo) => Date.parse(purchasedAt) || 0;
  return [...videos.values()].sort((a, b) => timeOf(b) - timeOf(a));
}

/** Only what Fansly proves: a message that was merely sent was never bought. */
function isPaidMedia(purchase: FanPurchase): purchase is FanslyPpvPurchase {
  const { aggregated, amountCents, type } = purchase;
  // Other kinds of purchase may lack these fields; a missing one is undefined and fails the test
  // below.
  const { verified, source } = purchase as Partial<FanslyPpvPurchase>;
  const isProved = verified === true && !aggregated && source === 'fansly-message-api';
  return isProved && mediaPurchaseTypes.has(type) && amountCents > 0;
}

/** One line of text, cut to a length. */
const clipText = (value: unknown, max = 500): string =>
  textOf(value).replace(/\s+/g, ' ').trim().slice(0, max);

/**
 * Null, objects, 0 and NaN all become empty text.
 */
const textOf = (value: unknown) =>
  typeof value === 'string' || (typeof value === 'number' && value) ? String(value) : '';

/** An address that may be shown as a picture or clip, else empty. */
export function sanitizeMediaUrl(value: unknown): string {
  // The scheme decides: `http:` and `javascript:` addresses come back empty.
  const address = textOf(value).trim();
  if (/^data:image\//i.test(address)) return address.slice(0, 1_500_000);
  return /^(https|blob):/i.test(address) ? address.slice(0, 8_000) : '';
}

/**
 * One sign is enough, and `mediaType` may be 2 or '2'.
 */
export const isVideoMedia = ({
  kind,
  mimetype,
  mediaType,
}: { kind?: unknown; mimetype?: unknown; mediaType?: unknown } = {}) =>
  kind === 'video' || /^video\//i.test(textOf(mimetype)) || Number(mediaType) === 2;

/**
 * The last resort is the place within the purchase, such as '5:0', which does not match the same
 * video in a purchase with another id.
 */
const mediaIdentityKey = (
  { accountMediaId, mediaId, thumbnailUrl }: Pick<Medium, 'accountMediaId' | 'mediaId' | 'thumbnailUrl'>,
  purchaseId = '',
  index = 0,
): string => clipText(accountMediaId || mediaId || thumbnailUrl || `${purchaseId}:${index}`, 600);
