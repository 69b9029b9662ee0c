/**
 * Sends paid media with or without a text as one message through Fansly's web API, and proves that it arrived with its
 * media and at its price.
 */
import type { MissingMedium } from '../../shared/fansly/staging.ts';
import type { PageContext } from '../context.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import type { FindMissingMedia } from '../vault/missing-media.ts';
import { BUNDLE, ONE_MEDIUM, type Attachment, type BuildApiAttachments } from './attachments.ts';
import { postFanslyChatMessage, type PostedMessage } from './chat-message.ts';
import {
  LEAST_ATTEMPTS,
  type DeliveryCheck,
  type DeliveryChecks,
  type PriceVerification,
  type SentMessage,
} from './checks.ts';
import { fanslyApiPriceUnits } from './fansly-answers.ts';
import type { FanslyRequests } from './fansly-requests.ts';
import type { BundleMeta, PricedMedia, PricedMediaMeta } from './priced-media.ts';
import type { SendAttempt } from './send-lock.ts';

export interface ApiDeliveryResult {
  attached: number;
  requested: number;
  viaApi: true;
  reason?: string;
  confirmed?: boolean;
  uploaded?: boolean;
  verified?: boolean;
  priceSet?: boolean;
  priceVerification?: PriceVerification | null;
  delivery?: DeliveryCheck;
  pricedMeta?: PricedMediaMeta | null;
  pricedMetas?: PricedMediaMeta[];
  pricedFailures?: object[];
  bundleMeta?: BundleMeta | null;
  misses?: string[];
  /** Why nothing was sent, as far as it is because of these. */
  missingMedia?: MissingMedium[];
  groupId?: string;
  messageId?: string;
  apiStatus?: number;
  apiError?: unknown;
  requestBody?: object;
  messageType?: number;
  durationMs?: number;
}

export interface DeliveryOptions extends RequestOptions {
  groupId: string;
  content: string;
  attempt: SendAttempt;
  /** Ends the delivery at its next step. A message that has left is still waited for. */
  signal?: AbortSignal;
  /** Asked once all is ready, which may take a while: the reason not to send after all, or an empty text. */
  findObjection?: () => Promise<string>;
}

export type AttachMediaViaFanslyApi = (
  mediaItems: readonly MediaReference[],
  priceCents: number,
  options: DeliveryOptions,
) => Promise<ApiDeliveryResult>;

interface DeliveryNeeds extends Pick<PageContext, 'clock'> {
  requests: FanslyRequests;
  checks: DeliveryChecks;
  pricedMedia: PricedMedia;
  buildApiAttachments: BuildApiAttachments;
  findMissingMedia: FindMissingMedia;
  fetchMessagingPartnerAccountId: (groupId: string, options?: RequestOptions) => Promise<string>;
}

/** What the message will carry, or why it can't. */
interface Prepared {
  attachment?: Attachment;
  /** The price that the media were made with. */
  price?: PriceVerification;
  /** Whether the attachment was made for this message alone. */
  isNew?: boolean;
  /** Fansly hasn't shown the medium. It would take a message whose media nobody can see. */
  isUnsure?: boolean;
  details: Partial<ApiDeliveryResult>;
}

export function createApiDelivery({
  clock,
  requests,
  checks,
  pricedMedia,
  buildApiAttachments,
  findMissingMedia,
  fetchMessagingPartnerAccountId,
}: DeliveryNeeds): AttachMediaViaFanslyApi {
  return async (mediaItems, priceCents, { groupId, content, attempt, signal, findObjection, ...options }) => {
    const startedAt = clock.millis();
    const requested = mediaItems.length;
    const stopped = (details: Partial<ApiDeliveryResult>): ApiDeliveryResult => ({
      attached: 0,
      requested,
      viaApi: true,
      groupId,
      ...details,
    });
    if (!groupId) return stopped({ reason: 'no_group_id' });

    const fanAccountId = await fetchMessagingPartnerAccountId(groupId, options);
    const prepared = await prepare(mediaItems, priceCents, {
      partnerAccountId: fanAccountId,
      signal,
      ...options,
    });
    const { attachment, details } = prepared;
    const findMissing = () => findMissingMedia(mediaItems, options);
    const missingMedia = !attachment || prepared.isUnsure ? await findMissing() : [];
    if (!attachment || missingMedia.length > 0)
      return stopped({ reason: 'media_not_resolved', ...details, missingMedia });
    const objection = await findObjection?.();
    if (objection) return stopped({ ...details, reason: objection });

    const sent: SentMessage = {
      groupId,
      messageId: '',
      content,
      expectedAttachmentCount: 1,
      priceCents,
      fanAccountId,
      knownPriceVerification: prepared.price ?? null,
      ...(prepared.isNew
        ? { attachmentIds: [attachment.contentId] }
        : { earlierIds: await readMessageIds(requests, groupId, options) }),
    };
    const posted = await postFanslyChatMessage(requests, {
      sent,
      attachments: [attachment],
      attempt,
      signal,
      ...options,
    });
    const apiStatus = posted.status;
    // A server that failed may have kept the message all the same.
    const kept =
      posted.outcome === 'refused' && apiStatus >= 500
        ? await checks.verifySentMessageDelivery(sent, { ...options, attempts: LEAST_ATTEMPTS })
        : null;
    if (posted.outcome === 'refused' && (!kept || kept.absent)) {
      const apiError = posted.payload?.error ?? posted.payload;
      return stopped({
        ...details,
        reason: 'api_post_failed',
        apiStatus,
        apiError,
        requestBody: posted.body,
        missingMedia: prepared.isNew ? [] : await findMissing(),
      });
    }

    const message = { ...sent, messageId: posted.messageId };
    const delivery =
      kept ?? confirmFromAnswer(posted, message) ?? (await confirmFromChat(message, signal, options));
    return {
      attached: delivery.ok ? requested : 0,
      requested,
      viaApi: true,
      confirmed: delivery.ok,
      uploaded: delivery.ok,
      verified: delivery.ok,
      priceSet: priceCents > 0 && delivery.ok && delivery.price?.ok === true,
      priceVerification: priceCents > 0 ? (delivery.price ?? prepared.price ?? null) : null,
      delivery,
      ...details,
      groupId,
      messageId: posted.messageId || (delivery.messageId ?? ''),
      apiStatus,
      messageType: 1,
      durationMs: clock.millis() - startedAt,
    };
  };

  async function prepare(
    mediaItems: readonly MediaReference[],
    priceCents: number,
    options: RequestOptions & { partnerAccountId: string; signal?: AbortSignal | undefined },
  ): Promise<Prepared> {
    const none = { pricedMeta: null, pricedMetas: [], pricedFailures: [], bundleMeta: null };
    const expectedUnits = fanslyApiPriceUnits(priceCents);
    const [first] = mediaItems;

    if (mediaItems.length > 1) {
      // Media side by side in one message get lost on the way, whatever Fansly answers. A bundle arrives.
      const bundleMeta = await pricedMedia.createAccountMediaBundleForChat(mediaItems, priceCents, options);
      const { ok, bundleId = '', priceUnits: verifiedUnits = 0, reason } = bundleMeta;
      if (!ok) return { details: { ...none, bundleMeta, reason: reason || 'bundle_create_failed' } };
      return {
        attachment: { contentType: BUNDLE, contentId: bundleId, pos: 0 },
        price: { ok: verifiedUnits === expectedUnits, expectedUnits, verifiedUnits, bundleId },
        isNew: true,
        details: { ...none, bundleMeta },
      };
    }
    if (first && priceCents > 0) {
      const meta = await pricedMedia.createPricedAccountMediaForChat(first, priceCents, options);
      const {
        ok,
        accountMediaId = '',
        priceUnits: verifiedUnits = 0,
        reason = 'priced_media_create_failed',
      } = meta;
      const title = first.title ?? first.custom_filename ?? '';
      if (!ok) return { details: { ...none, pricedFailures: [{ index: 0, title, reason, meta }], reason } };
      return {
        attachment: { contentType: ONE_MEDIUM, contentId: accountMediaId, pos: 0 },
        price: { ok: true, expectedUnits, verifiedUnits, accountMediaId, viaCreatedMedia: true },
        isNew: true,
        details: { ...none, pricedMeta: meta, pricedMetas: [meta] },
      };
    }
    const { attachments, misses } = await buildApiAttachments(mediaItems, options);
    const reason = misses[0] === 'missing_media_id' ? misses[0] : 'media_not_resolved';
    if (!attachments[0]) return { details: { ...none, misses: misses.slice(0, 4), reason } };
    return { attachment: attachments[0], isUnsure: !attachments[0].resolved, details: none };
  }

  /** The answer alone is proof when it names the message with its media, and their price is known. */
  function confirmFromAnswer(
    { messageId, attachmentIds }: PostedMessage,
    message: SentMessage,
  ): DeliveryCheck | null {
    const bare = { ok: true, expectedUnits: 0, verifiedUnits: 0 };
    const price = message.priceCents ? message.knownPriceVerification : bare;
    if (!messageId || attachmentIds.length === 0 || !price?.ok) return null;
    const attachmentCount = attachmentIds.length;
    return { ok: true, messageId, attachmentIds, attachmentCount, price, viaPostResponse: true };
  }

  function confirmFromChat(message: SentMessage, signal: AbortSignal | undefined, options: RequestOptions) {
    return checks.verifySentMessageDelivery(message, { ...options, ...(signal && { signal }) });
  }
}

/** The messages that a chat holds, so that none of them passes for a new one. Nothing when it can't be read. */
export async function readMessageIds(
  requests: Pick<FanslyRequests, 'readMessages'>,
  groupId: string,
  options?: RequestOptions,
): Promise<string[] | undefined> {
  const chat = await requests.readMessages(groupId, options);
  return chat?.messages.map(({ id }) => String(id));
}
