/**
 * Sends what the agent has decided on into the fan's chat. The agent works unattended and tries again what failed, so
 * each send first looks whether an earlier one has arrived after all.
 */
import type { ChatIdentities } from '../chat/identities.ts';
import { notDelivered } from '../../shared/agent.ts';
import { firstText, type FanslyRecord } from '../../shared/fansly/records.ts';
import { unansweredMessages } from '../../shared/unanswered.ts';
import { mediaKey, readMedia, readPrice } from '../vault/media-reference.ts';
import type { PageContext } from '../context.ts';
import type { JobFields } from '../relay.ts';
import { cleanIdentity, normalizeFanslyAccountId } from '../../shared/fansly/profile-links.ts';
import type { AttachMediaViaFanslyApi } from './api-delivery.ts';
import { postFanslyChatMessage } from './chat-message.ts';
import type { DeliveryCheck, DeliveryChecks, SentMessage } from './checks.ts';
import {
  messageAttachmentIds,
  normalizedMessageContent,
  oneLine,
  refusal,
  timeOf,
} from './fansly-answers.ts';
import type { FanslyClock } from './fansly-clock.ts';
import type { ChatMessages, FanslyRequests } from './fansly-requests.ts';
import { mayStillArrive, type SendAttempt, type SendLock } from './send-lock.ts';
import type { FindSessionProblem } from './session.ts';

export interface OndiSendResult {
  ok: boolean;
  /** Empty on success. */
  reason: string;
  /** The HTTP status of a reply's message, 0 without one. */
  status?: number;
  messageId: string;
  action: 'offer' | 'reply';
  delivery: DeliveryCheck | null;
  alreadyDelivered?: boolean;
  /** By Fansly's time. */
  sentAt?: string;
}

interface OndiSendNeeds extends Pick<PageContext, 'clock'> {
  lock: SendLock;
  fanslyClock: Pick<FanslyClock, 'now' | 'local'>;
  requests: FanslyRequests;
  checks: DeliveryChecks;
  findSessionProblem: FindSessionProblem;
  fetchMessagingPartnerAccountId: ChatIdentities['fetchMessagingPartnerAccountId'];
  attachMediaViaFanslyApi: AttachMediaViaFanslyApi;
}

const LONGEST_TEXT = 2_000;
const SAME_MESSAGE_MS = 600_000;
const priority = 'interactive';

type Action = ReturnType<typeof readAction>;

/** The service dates by Fansly's time; how long this page may still send is told by the clock that it waits on. */
function readAction(fields: JobFields, { local }: Pick<FanslyClock, 'local'>) {
  return {
    groupId: firstText(fields.groupId),
    fanAccountId: normalizeFanslyAccountId(cleanIdentity(fields.platformFanId, 40)),
    text: firstText(fields.text).slice(0, LONGEST_TEXT),
    action: fields.action === 'offer' ? ('offer' as const) : ('reply' as const),
    priceCents: readPrice(fields.priceCents),
    paidMedia: readMedia(fields.mediaItems).filter(({ role }) => role !== 'preview'),
    answersFan: fields.triggerKind === 'inbound',
    readMessages: Array.isArray(fields.readMessages) ? (fields.readMessages as unknown[]) : [],
    /** NaN when no earlier try can have left anything. */
    orderedAt: local(Date.parse(firstText(fields.orderedAt))),
    silentSince: Date.parse(firstText(fields.silentSince)),
    sendBefore: local(Date.parse(firstText(fields.sendBefore))),
    onlyLook: fields.onlyLook === true,
  };
}

export function createOndiSend({
  clock,
  fanslyClock,
  lock,
  requests,
  checks,
  findSessionProblem,
  fetchMessagingPartnerAccountId,
  attachMediaViaFanslyApi,
}: OndiSendNeeds): (fields: JobFields) => Promise<OndiSendResult> {
  const openedAt = clock.millis();

  return async (fields) => {
    const action = readAction(fields, fanslyClock);
    const { groupId, fanAccountId, text, priceCents, paidMedia } = action;
    if (!/^\d{6,30}$/.test(groupId) || !fanAccountId || !text) return failed(action, 'invalid_ondi_action');
    // One draft is one message, whatever has become of its price or media between two tries.
    const message = fields.draftId
      ? ['draft', fields.draftId]
      : [groupId, fanAccountId, action.action, text, priceCents, mediaKey(paidMedia)];
    return lock.run(JSON.stringify(message), failed(action, 'stage_busy'), (attempt) =>
      sendOndiActionToFansly(action, {
        ...attempt,
        note(progress) {
          // The computer may have slept since the last look at the chat.
          if (progress.state === 'leaving' && clock.millis() >= action.sendBefore)
            throw new Error(notDelivered);
          attempt.note(progress);
        },
      }),
    );
  };

  async function sendOndiActionToFansly(action: Action, attempt: SendAttempt): Promise<OndiSendResult> {
    const problem = await findSessionProblem();
    if (problem) return failed(action, problem);
    const partner = await fetchMessagingPartnerAccountId(action.groupId, { priority });
    // The chat of somebody else.
    if (partner && partner !== action.fanAccountId) return failed(action, 'invalid_ondi_action');

    const chat = await requests.readMessages(action.groupId, { priority });
    const orderedAgo = clock.millis() - action.orderedAt || 0;
    const same = chat && findSameMessage(chat, action, fanslyClock.now() - orderedAgo - SAME_MESSAGE_MS);
    if (same) {
      const sentAt = new Date(timeOf(same.createdAt)).toISOString();
      return {
        ...failed(action, ''),
        ok: true,
        messageId: firstText(same.id),
        delivery: { ok: true, attachmentIds: messageAttachmentIds(same) },
        alreadyDelivered: true,
        sentAt,
      };
    }
    // Once a try has left, here or in an earlier page, another follows only when the chat surely lacks its message.
    const { before } = attempt;
    const earlier =
      action.orderedAt < openedAt ? { state: 'leaving' as const, at: action.orderedAt } : before;
    if (!chat || [before, earlier].some((send) => mayStillArrive(send, clock.millis()))) {
      return failed(action, 'message_delivery_unverified');
    }
    if (action.onlyLook || isTooLate(chat, action, clock.millis())) return failed(action, notDelivered);
    const sentAt = new Date(fanslyClock.now()).toISOString();
    const result = await (action.action === 'offer'
      ? sendOffer(action, attempt)
      : sendReply(action, attempt, chat));
    return result.ok ? { ...result, sentAt } : result;
  }

  async function sendOffer(action: Action, attempt: SendAttempt): Promise<OndiSendResult> {
    const { groupId, text: content, priceCents, paidMedia } = action;
    if (priceCents === 0 || paidMedia.length === 0) return failed(action, 'ondi_offer_missing_ppv');
    const findObjection = async () => {
      const chat = await requests.readMessages(groupId, { priority });
      return !chat || isTooLate(chat, action, clock.millis()) ? notDelivered : '';
    };
    const options = { groupId, content, attempt, priority, findObjection } as const;
    const result = await attachMediaViaFanslyApi(paidMedia, priceCents, options);
    const { delivery = null } = result;
    const ok = result.confirmed === true && result.priceSet === true;
    return {
      ok,
      reason: ok ? '' : (result.reason ?? delivery?.reason ?? ''),
      messageId: result.messageId || (delivery?.messageId ?? ''),
      action: 'offer',
      delivery,
    };
  }

  async function sendReply(
    action: Action,
    attempt: SendAttempt,
    chat: ChatMessages,
  ): Promise<OndiSendResult> {
    const { groupId, text: content, fanAccountId } = action;
    const earlierIds = chat.messages.map(({ id }) => firstText(id));
    const sent: SentMessage = { groupId, content, fanAccountId, messageId: '', earlierIds };
    const posted = await postFanslyChatMessage(requests, { sent, attachments: [], attempt, priority });
    const { status, messageId } = posted;
    if (posted.outcome === 'refused') {
      const delivery = { ok: false, reason: 'api_post_failed' };
      return { ...failed(action, refusal(status)), status, delivery };
    }
    const delivery = await checks.verifySentMessageDelivery({ ...sent, messageId }, { priority });
    return {
      ok: delivery.ok,
      reason: delivery.reason ?? '',
      status,
      messageId: messageId || (delivery.messageId ?? ''),
      action: 'reply',
      delivery,
    };
  }
}

const failed = ({ action }: Action, reason: string): OndiSendResult => ({
  ok: false,
  reason,
  messageId: '',
  action,
  delivery: null,
});

/**
 * The creator's own words of the last minutes, since what they answer: the same may well be said twice. An offer without
 * media was none.
 */
function findSameMessage(
  { messages }: ChatMessages,
  { text, action, fanAccountId, readMessages }: Action,
  since: number,
): FanslyRecord | undefined {
  const answered = messages.findIndex(({ id }) => readMessages.includes(firstText(id)));
  return messages.slice(0, answered < 0 ? undefined : answered).find((message) => {
    const senderId = normalizeFanslyAccountId(message.senderId);
    const isOurs = senderId !== '' && senderId !== fanAccountId;
    const isRecent = timeOf(message.createdAt) > since;
    const isComplete = action === 'reply' || messageAttachmentIds(message).length > 0;
    return isOurs && isComplete && isRecent && normalizedMessageContent(message) === oneLine(text);
  });
}

/** Another window may have the order by now, or the chat has gone on. */
const isTooLate = (chat: ChatMessages, action: Action, now: number): boolean =>
  now >= action.sendBefore || hasGoneOn(chat, action);

/** Somebody has answered, or the fan has written what the agent hasn't read. */
function hasGoneOn(
  { messages }: ChatMessages,
  { fanAccountId, answersFan, silentSince, readMessages }: Action,
): boolean {
  const chat = messages
    .filter((message) => normalizedMessageContent(message) || messageAttachmentIds(message).length > 0)
    .map(({ id, senderId, createdAt }) => ({
      id: firstText(id),
      direction: normalizeFanslyAccountId(senderId) === fanAccountId ? 'inbound' : 'outbound',
      time: timeOf(createdAt),
    }))
    // They come newest first.
    .reverse();
  return (
    (answersFan && chat.at(-1)?.direction === 'outbound') ||
    chat.some(({ direction, time }) => direction === 'outbound' && time > silentSince) ||
    unansweredMessages(chat, ({ time }) => time).some(({ id }) => !readMessages.includes(id))
  );
}
