/**
 * Which priced messages of a conversation its fan has bought. A message that was sent proves nothing, and the mark
 * "purchased" little: the medium must also belong to the sender and be open to this very fan.
 */
import { fanslyTimestampToIso, newestFirst } from './earnings.ts';
import {
  fanslyMediaThumbnailCandidates,
  fanslyMediaVideoCandidates,
  fanslyPaidMediaPriceCents,
  mediaPartOf,
} from './paid-media.ts';
import { cleanIdentity, normalizeFanslyAccountId } from './profile-links.ts';
import { firstText, recordsOf, type FanslyRecord } from './records.ts';

interface Thumbnails {
  /**
   * Empty when the record offers no usable address.
   */
  thumbnailUrl: string;
  /** Where it lies, when the above is the picture itself. */
  thumbnailAddress?: string;
  /** What a preview can be made of; gone once there is one. */
  thumbnailCandidates?: string[];
  thumbnailVideoCandidates?: string[];
  thumbnailKind?: 'image' | 'video' | '';
}

export interface FanslyPpvMediaItem extends Thumbnails {
  accountMediaId: string;
  mediaId: string;
  title: string;
  mimetype: string;
  /**
   * Null when the type is missing, not a number or 0.
   */
  mediaType: number | null;
  kind: 'image' | 'video' | 'media';
}

export interface FanslyPpvMedia extends Thumbnails {
  title: string;
  mimetype: string;
  mediaType: number | null;
  accountMediaId: string;
  mediaId: string;
  /**
   * Can exceed the length of `items`, because bundle members without a record are counted too.
   */
  itemCount: number;
  items: FanslyPpvMediaItem[];
}

export interface FanslyPpvPurchase {
  /**
   * Made of the message's and the content's ids, so reading the same conversation again gives the
   * same id.
   */
  id: string;
  type: 'media' | 'media_set';
  /**
   * Follows `type`: 2116 for a bundle, 2110 for a single medium.
   */
  sourceType: '2110' | '2116';
  amountCents: number;
  /** Null until the earnings tell it. */
  netAmountCents: number | null;
  currency: 'USD';
  /**
   * Equal to `sentAt`: the time at which the message was sent, not that of the purchase.
   */
  createdAt: string;
  sentAt: string;
  messageText: string;
  description: string;
  aggregated: false;
  verified: true;
  source: 'fansly-message-api';
  buyerAccountId: string;
  media: FanslyPpvMedia;
}

interface Conversation {
  messages: unknown;
  accountMedia: unknown;
  accountMediaBundles: unknown;
  platformFanId: unknown;
}

/**
 * When an id occurs twice, the later record replaces the earlier one.
 */
const byId = (list: unknown) => new Map(recordsOf(list).map((record) => [firstText(record.id), record]));

/** The newest first. */
export function normalizedFanslyPurchasedPpvs(conversation: Conversation): FanslyPpvPurchase[] {
  // Without a valid fan id there is nobody to prove a purchase for, so the answer is empty.
  const fanId = normalizeFanslyAccountId(conversation.platformFanId);
  if (!fanId) return [];
  const messages = recordsOf(conversation.messages);
  const accountMedia = byId(conversation.accountMedia);
  const bundles = byId(conversation.accountMediaBundles);
  // Everyone who wrote in these messages, gathered before the loop because `buyerOf` needs the
  // whole conversation, not just the messages up to the current one.
  const participants = new Set(messages.map(({ senderId }) => normalizeFanslyAccountId(senderId)));
  const purchases = new Map<string, FanslyPpvPurchase>();

  for (const message of messages) {
    const messageId = firstText(message.id);
    const sender = normalizeFanslyAccountId(message.senderId);
    // The fan's own messages are skipped, so what a fan offers is never counted as something they
    // bought.
    if (!messageId || !sender || sender === fanId) continue;
    for (const { contentId, id, contentType } of recordsOf(message.attachments)) {
      const content = firstText(contentId, id);
      // Either sign is enough: an attachment with another content type is still a bundle if its id
      // is among the bundles. One of type 2 without a bundle record finds nothing and is skipped
      // below, even if a single medium has that id.
      const isBundle = Number(contentType) === 2 || bundles.has(content);
      const record = isBundle ? bundles.get(content) : accountMedia.get(content);
      // Only the boolean true counts; a 1 or "true" does not.
      if (!content || record?.purchased !== true) continue;
      if (normalizeFanslyAccountId(record.accountId) !== sender) continue;
      const buyerAccountId = buyerOf(record, { fanId, owner: sender, participants });
      const amountCents = fanslyPaidMediaPriceCents(record);
      // A price of 0 is no sale, even when the record is marked as purchased.
      if (!buyerAccountId || amountCents === 0) continue;

      const sentAt = fanslyTimestampToIso(message.createdAt);
      const messageText = cleanIdentity(message.content || message.text, 500);
      const filename = filenameOf(record);
      const purchase: FanslyPpvPurchase = {
        id: `fansly-ppv:${messageId}:${content}`,
        type: isBundle ? 'media_set' : 'media',
        sourceType: isBundle ? '2116' : '2110',
        amountCents,
        netAmountCents: null,
        currency: 'USD',
        createdAt: sentAt,
        sentAt,
        messageText,
        description: messageText || filename || 'Fansly PPV',
        aggregated: false,
        verified: true,
        source: 'fansly-message-api',
        buyerAccountId,
        media: describeMedia(record, content, isBundle, accountMedia),
      };
      // The same content attached twice to one message stays one purchase; in two messages it
      // makes two, since the message id is part of the key.
      purchases.set(purchase.id, purchase);
    }
  }
  return newestFirst([...purchases.values()], ({ sentAt }) => sentAt);
}

interface Viewers {
  fanId: string;
  owner: string;
  participants: ReadonlySet<string>;
}

/** The account with which a fan writes can differ from their profile's, so the only viewer who also wrote is taken too. */
function buyerOf({ whitelist }: FanslyRecord, { fanId, owner, participants }: Viewers): string {
  // With the whitelist [owner, A, B] and a fan id that is not in it, A is the buyer if A wrote and
  // B did not. If both wrote, or neither, the result is empty and the caller drops the purchase.
  const accounts = recordsOf(whitelist).map(({ accountId }) => normalizeFanslyAccountId(accountId));
  // Removes invalid ids, which normalize to '', and the owner, who also writes in the chat and
  // would otherwise be taken for a buyer.
  const viewers = [...new Set(accounts)].filter((account) => account && account !== owner);
  if (viewers.includes(fanId)) return fanId;
  const writers = viewers.filter((viewer) => participants.has(viewer));
  return writers.length === 1 ? writers[0]! : '';
}

const filenameOf = (record: FanslyRecord) =>
  cleanIdentity(mediaPartOf(record).filename || record.customFilename, 160);

function describeMedia(
  record: FanslyRecord,
  content: string,
  isBundle: boolean,
  accountMedia: ReadonlyMap<string, FanslyRecord>,
): FanslyPpvMedia {
  const itemIds = isBundle ? bundleMemberIds(record) : [content];
  // Members without a record are left out of `items` but stay in `itemIds`: a bundle of three with
  // two known records gets two items and an `itemCount` of 3.
  const items = itemIds.flatMap((id) => {
    const member = accountMedia.get(id) ?? (id === content ? record : undefined);
    return member ? [describeItem(id, member)] : [];
  });
  return {
    title: filenameOf(record) || (isBundle ? 'Media set' : 'PPV media'),
    ...describeFile(record, mediaPartOf(record)),
    accountMediaId: content,
    itemCount: Math.max(1, itemIds.length, items.length),
    items,
  };
}

/** The media in a bundle, in their order. */
export function bundleMemberIds({ accountMediaIds, bundleContent }: FanslyRecord): string[] {
  // Both lists are merged and the first position of an id holds: 1, 2 listed and 2, 3 contained
  // give 1, 2, 3.
  const listed = Array.isArray(accountMediaIds) ? accountMediaIds.map((id) => firstText(id)) : [];
  const contained = recordsOf(bundleContent).map(({ accountMediaId, id }) => firstText(accountMediaId, id));
  return [...new Set([...listed, ...contained])].filter(Boolean);
}

function describeItem(accountMediaId: string, record: FanslyRecord): FanslyPpvMediaItem {
  const part = mediaPartOf(record);
  // A record without a separate media part describes itself. Passing the same object on lets
  // `describeFile` notice this by identity.
  const file = describeFile(record, Object.keys(part).length ? part : record);
  // Undefined for a missing or other mimetype, which then becomes 'media'.
  const kind = /^(video|image)\//i.exec(file.mimetype)?.[1]?.toLowerCase() as 'video' | 'image' | undefined;
  return {
    accountMediaId,
    title: filenameOf(record) || `Media ${accountMediaId}`,
    ...file,
    kind: kind ?? 'media',
  };
}

/**
 * When `part` is the record itself, its `id` is that of the account's medium, so `mediaId` is read
 * instead. The thumbnails are searched in the whole record, not just in `part`.
 */
function describeFile(record: FanslyRecord, part: FanslyRecord) {
  const thumbnailCandidates = fanslyMediaThumbnailCandidates(record);
  return {
    mediaId: firstText(part === record ? record.mediaId : part.id, record.mediaId),
    mimetype: firstText(part.mimetype),
    mediaType: Number(part.type) || null,
    thumbnailUrl: thumbnailCandidates[0] ?? '',
    thumbnailCandidates,
    thumbnailVideoCandidates: fanslyMediaVideoCandidates(record),
  };
}
