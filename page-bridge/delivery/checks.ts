/**
 * Proves from the conversation itself that a message has arrived with its media and at its price. Fansly's answer to a
 * send isn't enough for that: it has reported success for messages that lost their attachments.
 */
import { firstText, recordOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import { sleepMs, type PageContext } from '../context.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import {
  fanslyApiPriceUnits,
  firstFlagPrice,
  highestFlagPrice,
  messageAttachmentIds,
  normalizedMessageContent,
  oneLine,
  timeOf,
} from './fansly-answers.ts';
import type { ChatMessages, FanslyRequests } from './fansly-requests.ts';

export interface PriceVerification {
  ok: boolean;
  expectedUnits: number;
  verifiedUnits?: number;
  reason?: string;
  messageId?: string;
  messageType?: number;
  attachmentIds?: string[];
  pricedAccountMediaIds?: string[];
  pricedBundleIds?: string[];
  accountMediaId?: string;
  bundleId?: string;
  viaAccountMedia?: boolean;
  viaCreatedMedia?: boolean;
}

/** By what a sent message is known again. */
export interface SentMessage {
  groupId: string;
  /** Empty when Fansly didn't name it. The message is then known by the rest. */
  messageId: string;
  content: string;
  expectedAttachmentCount?: number;
  priceCents?: number;
  /** The files that are sold. None while one of them is unknown. */
  files?: readonly string[];
  /** Those that show beside them for free. */
  previewFiles?: readonly string[];
  /** Ids that were made for this message alone. */
  attachmentIds?: readonly string[];
  /** The messages that the chat held before. Without them an old one of the same text could pass for this one. */
  earlierIds?: readonly string[];
  /** The earliest time that Fansly can have written on it, in case the chat wasn't read before. */
  notBefore?: number;
  /** Messages that surely are others. */
  otherIds?: readonly string[];
  /** The fan's own words prove nothing. Whoever doesn't know them leaves it to the check. */
  fanAccountId?: string;
  knownPriceVerification?: PriceVerification | null;
}

export interface DeliveryCheck {
  ok: boolean;
  reason?: string;
  messageId?: string;
  attachmentIds?: string[];
  attachmentCount?: number;
  expectedAttachmentCount?: number;
  price?: PriceVerification;
  viaPostResponse?: boolean;
  /** The chat could be read, and the message isn't in it. */
  absent?: boolean;
}

export interface PollOptions extends RequestOptions {
  attempts?: number;
  /** Ends the wait for the message at the next step. */
  signal?: AbortSignal;
}

export interface DeliveryChecks {
  verifyAccountMediaPrice(
    accountMediaId: string,
    priceCents: number,
    options?: RequestOptions,
  ): Promise<PriceVerification>;
  /** Never fails. */
  verifySentMessageDelivery(sent: SentMessage, options?: PollOptions): Promise<DeliveryCheck>;
}

const DELIVERY_ATTEMPTS = 8;
/** However late it is: what has left is worth a look. */
export const LEAST_ATTEMPTS = 2;
const DELIVERY_PAUSE_MS = 450;
const BUNDLE_MESSAGE = 2;

interface CheckNeeds {
  clock: PageContext['clock'];
  requests: Pick<FanslyRequests, 'fetchAccountMediaRow' | 'readMessages'>;
  fetchMessagingPartnerAccountId: (groupId: string, options?: RequestOptions) => Promise<string>;
}

export function createDeliveryChecks({
  clock,
  requests,
  fetchMessagingPartnerAccountId,
}: CheckNeeds): DeliveryChecks {
  async function verifyAccountMediaPrice(
    accountMediaId: string,
    priceCents: number,
    options: RequestOptions = {},
  ): Promise<PriceVerification> {
    const expectedUnits = fanslyApiPriceUnits(priceCents);
    const verifiedUnits = firstFlagPrice(await requests.fetchAccountMediaRow(accountMediaId, options));
    const ok = verifiedUnits === expectedUnits;
    return { ok, expectedUnits, verifiedUnits, accountMediaId, viaAccountMedia: true };
  }

  /** The price that the fan will see on the message's media. */
  async function verifySentMessagePrice(
    message: FanslyRecord,
    chat: ChatMessages,
    priceCents: number,
    options: RequestOptions,
  ): Promise<PriceVerification> {
    const expectedUnits = fanslyApiPriceUnits(priceCents);
    if (expectedUnits === 0) return { ok: true, expectedUnits, verifiedUnits: 0 };
    const attachmentIds = messageAttachmentIds(message);
    const isAttached = ({ id }: FanslyRecord) => attachmentIds.includes(firstText(id));
    let media = chat.accountMedia.filter(isAttached);
    const bundles = chat.accountMediaBundles.filter(isAttached);
    if (media.length + bundles.length === 0) {
      const rows = [];
      for (const id of attachmentIds.slice(0, 2)) rows.push(await requests.fetchAccountMediaRow(id, options));
      media = rows.filter((row) => row !== null);
    }
    const verifiedUnits = highestFlagPrice(...media, ...bundles);
    const messageType = Number(message.type ?? 1);
    return {
      ok: verifiedUnits === expectedUnits || (messageType === BUNDLE_MESSAGE && verifiedUnits > 0),
      expectedUnits,
      verifiedUnits,
      messageType,
      attachmentIds,
      pricedAccountMediaIds: media.map(({ id }) => firstText(id)),
      pricedBundleIds: bundles.map(({ id }) => firstText(id)),
    };
  }

  async function verifySentMessageDelivery(
    sent: SentMessage,
    { attempts = DELIVERY_ATTEMPTS, signal, ...options }: PollOptions = {},
  ): Promise<DeliveryCheck> {
    const { groupId, messageId, expectedAttachmentCount = 0, priceCents = 0, knownPriceVerification } = sent;
    if (!groupId) return { ok: false, reason: 'no_group_id' };
    const isKnowable =
      sent.messageId !== '' ||
      Boolean(sent.attachmentIds?.length) ||
      sent.earlierIds !== undefined ||
      sent.notBefore !== undefined;
    const fanAccountId =
      sent.fanAccountId || (messageId ? '' : await fetchMessagingPartnerAccountId(groupId, options));
    let absent = false;
    let wrongPrice: PriceVerification | undefined;

    for (
      let attempt = 0;
      isKnowable && attempt < attempts && !(signal?.aborted && attempt >= LEAST_ATTEMPTS);
      attempt += 1
    ) {
      if (attempt > 0) await sleepMs(clock, DELIVERY_PAUSE_MS);
      const chat = await requests.readMessages(groupId, options);
      absent = chat !== null && isKnowable;
      const message = chat?.messages.find((candidate) => isSentMessage(candidate, { ...sent, fanAccountId }));
      if (!chat || !message) continue;
      absent = false;
      const attachmentIds = messageAttachmentIds(message);
      if (attachmentIds.length < expectedAttachmentCount) continue;
      if (carriesOtherFiles(attachmentIds, chat, sent)) {
        return { ok: false, reason: 'media_attach_failed', messageId: firstText(message.id), attachmentIds };
      }
      const price = knownPriceVerification?.ok
        ? knownPriceVerification
        : await verifySentMessagePrice(message, chat, priceCents, options);
      if (!price.ok) {
        // Once more, in case the media had only just been made.
        if (wrongPrice) break;
        wrongPrice = price;
        continue;
      }
      const attachmentCount = attachmentIds.length;
      return { ok: true, messageId: firstText(message.id), attachmentIds, attachmentCount, price };
    }
    if (wrongPrice) return { ok: false, reason: 'price_not_set', messageId, price: wrongPrice };
    return { ok: false, reason: 'message_delivery_unverified', expectedAttachmentCount, messageId, absent };
  }

  return { verifyAccountMediaPrice, verifySentMessageDelivery };
}

/**
 * As far as the chat tells: of several media it shows only some. A preview is a part of the medium that it advertises,
 * or an attachment of its own, which costs nothing.
 */
function carriesOtherFiles(
  attachmentIds: readonly string[],
  { accountMedia, accountMediaBundles }: ChatMessages,
  { files = [], previewFiles = [] }: SentMessage,
): boolean {
  const members = accountMediaBundles
    .filter(({ id }) => attachmentIds.includes(firstText(id)))
    .flatMap(({ accountMediaIds }) => (Array.isArray(accountMediaIds) ? accountMediaIds.map(String) : []));
  const carried = accountMedia.filter(({ id }) => [...attachmentIds, ...members].includes(firstText(id)));
  return carried.some((medium) => {
    const file = firstText(medium.mediaId, recordOf(medium.media).id);
    const isPreview = previewFiles.includes(file) && highestFlagPrice(medium) === 0;
    return files.length > 0 && file !== '' && !files.includes(file) && !isPreview;
  });
}

function isSentMessage(message: FanslyRecord, sent: SentMessage): boolean {
  const id = firstText(message.id);
  if (sent.messageId) return id === sent.messageId;
  if (sent.fanAccountId && firstText(message.senderId) === sent.fanAccountId) return false;
  if (normalizedMessageContent(message) !== oneLine(sent.content)) return false;
  if (sent.attachmentIds?.length) {
    const attached = messageAttachmentIds(message);
    return sent.attachmentIds.every((made) => attached.includes(made));
  }
  if (sent.otherIds?.includes(id)) return false;
  if (sent.earlierIds) return !sent.earlierIds.includes(id);
  return sent.notBefore !== undefined && timeOf(message.createdAt) >= sent.notBefore;
}
