/**
 * Staging means sending: when it succeeds, the script is in its chat. Media go through Fansly's API, to whichever chat
 * they were meant for. Media with previews need the composer of the open chat. A text alone goes through the composer
 * too, or through the API while the page shows another chat. Otherwise a staging that fails never tries another way, and
 * no two of them ever overlap.
 */
import type { ChatIdentities } from '../chat/identities.ts';
import type { PageContext } from '../context.ts';
import type { DeliveryCheck, DeliveryChecks, SentMessage } from '../delivery/checks.ts';
import { lookForEarlierSend } from '../delivery/earlier-send.ts';
import type { SendAttempt, SendLock } from '../delivery/send-lock.ts';
import type { JobFields } from '../relay.ts';
import { mediaKey } from '../vault/media-reference.ts';
import { needsOpenChat } from '../../shared/fansly/staging.ts';
import { sendThroughApi, sendWordsThroughApi, type ApiStagingNeeds } from './api-staging.ts';
import { sendViaFanslyComposerDom, type ComposerNeeds } from './composer-delivery.ts';
import { findComposer, focusComposerAtRect } from './finder.ts';
import { createHands, type Hands } from './hands.ts';
import { createDrafts } from './draft.ts';
import { readStageRequest, STAGING_PRIORITY, type StageRequest } from './request.ts';
import { failed, StageStop, type StageResult } from './result.ts';
import { sendText, type SendTextNeeds } from './send-text.ts';
import { createStagedChat, type StagedChat } from './staged-chat.ts';
import { attachedMedia, requireMedia } from './thumbnails.ts';

interface StagingNeeds
  extends Pick<PageContext, 'shell'>, ApiStagingNeeds, Omit<ComposerNeeds, 'handsUntil' | 'drafts'> {
  lock: SendLock;
  checks: DeliveryChecks;
  identities: Pick<ChatIdentities, 'all' | 'get'>;
  resolveActiveGroupId: () => string;
}

const COMPOSER_WAIT_MS = { quick: 1_200, full: 3_200 };
const GOING_MS = 4_000;
const DRAWING_MS = 4_000;

export function createStaging(needs: StagingNeeds): (fields: JobFields) => Promise<StageResult> {
  const { clock, document, shell, lock, checks } = needs;
  const drafts = createDrafts(needs.ownMessages);

  return ({ composerRect, ...fields }) => {
    const request = readStageRequest(fields);
    const { text, priceCents, paidMedia, previewMedia, isQuick, stagedFor } = request;
    const chat = createStagedChat(needs, stagedFor);
    const key = [chat.name, text, priceCents, isQuick, mediaKey(paidMedia), mediaKey(previewMedia)];
    const send = async (attempt: SendAttempt) => {
      try {
        return (
          (await findEarlier(request, attempt)) ??
          (await sendFanslyChatComposerPayload(request, {
            chat,
            attempt: untilTooLate(attempt, stagedFor.until),
            handsUntil: (signal) =>
              createHands({ document, clock, shell, signal, requireSameChat: chat.requireOpen }),
            composerRect,
          }))
        );
      } catch (error) {
        if (error instanceof StageStop) return failed(error.message);
        throw error;
      }
    };
    return lock.run(JSON.stringify(key), failed('stage_busy'), send, stagedFor.id);
  };

  /** Nobody waits for the message any more, and may have been told so. */
  function untilTooLate(attempt: SendAttempt, until: number): SendAttempt {
    return {
      ...attempt,
      note(progress) {
        const isLeaving = attempt.state() === 'unsent' && progress.state !== 'unsent';
        if (isLeaving && clock.millis() >= until) throw new StageStop('stage_timeout');
        attempt.note(progress);
      },
    };
  }

  /** What became of the same message, or of another one from the same click. Null when there is none. */
  async function findEarlier(request: StageRequest, attempt: SendAttempt): Promise<StageResult | null> {
    const ofClick = lock.findSend(request.stagedFor.id);
    const unproved = { ...failed('message_delivery_unverified'), sent: true };
    if (ofClick && attempt.before.state === 'unsent' && !request.onlyLook) return unproved;
    const before = request.onlyLook ? (ofClick ?? { state: 'unsent', at: 0 }) : attempt.before;
    const options = { priority: STAGING_PRIORITY };
    const earlier = await lookForEarlierSend(checks, { ...attempt, before }, clock.millis(), options);
    if (earlier === 'unproved') return unproved;
    if (earlier === 'send') return request.onlyLook ? failed('stage_failed') : null;
    attempt.note({ ...before, state: 'confirmed' });
    return arrivedMeanwhile(request, earlier);
  }

  async function sendFanslyChatComposerPayload(
    request: StageRequest,
    staging: Staging,
  ): Promise<StageResult> {
    const { chat, attempt, handsUntil } = staging;
    const { groupId } = chat;
    const mustBeOpen = needsOpenChat(request, request.stagedFor);
    const hands = handsUntil(new AbortController().signal);
    if (mustBeOpen) {
      await hands.see(() => !chat.isComing(), DRAWING_MS);
      chat.requireOpen();
    }
    if (!request.isQuick && request.paidMedia.length > 0 && request.previewMedia.length === 0) {
      if (!groupId) return failed('no_group_id');
      return (await isComposerFree(hands, chat))
        ? sendThroughApi(needs, request, groupId, attempt)
        : failed('media_left_in_composer');
    }
    try {
      return await sendThroughComposer(request, staging);
    } catch (error) {
      const hasMoved = error instanceof StageStop && !chat.isOpen() && attempt.state() === 'unsent';
      if (!hasMoved || mustBeOpen || !request.isQuick) throw error;
      return sendWordsThroughApi(needs, request, groupId, attempt);
    }
  }

  /** Whoever attached media means something else with them. Those of a message just sent take a moment to go. */
  function isComposerFree(hands: Hands, chat: StagedChat): Promise<boolean> {
    return hands.see(() => !chat.isOpen() || attachedMedia(document).length === 0, GOING_MS);
  }

  async function sendThroughComposer(
    request: StageRequest,
    { chat, attempt, handsUntil, composerRect }: Staging,
  ): Promise<StageResult> {
    chat.requireOpen();
    const hands = handsUntil(new AbortController().signal);
    focusComposerAtRect(document, composerRect);
    await hands.pause(140);
    // A chat is never opened here. It would be the first of the list, whoever that is.
    const waitMs = COMPOSER_WAIT_MS[request.isQuick ? 'quick' : 'full'];
    const hasComposer = await hands.see(() => findComposer(document) !== null, waitMs, 180);
    chat.requireOpen();
    if (!hasComposer) return failed('no_composer');

    const { groupId } = chat;
    if (!request.isQuick && !groupId) return failed('no_group_id');
    if (!(await isComposerFree(hands, chat))) return failed('media_left_in_composer');
    if (request.isQuick)
      return sendWords({ ...needs, drafts }, hands, { groupId, content: request.text }, attempt);
    return sendViaFanslyComposerDom({ ...needs, handsUntil, drafts }, request, groupId, attempt);
  }
}

interface Staging {
  chat: StagedChat;
  attempt: SendAttempt;
  handsUntil: (signal: AbortSignal) => Hands;
  /** Where the app window last saw the composer. */
  composerRect: unknown;
}

async function sendWords(
  needs: SendTextNeeds,
  hands: Hands,
  message: Pick<SentMessage, 'groupId' | 'content'>,
  attempt: SendAttempt,
): Promise<StageResult> {
  const notFilled = failed('text_not_filled', [{ step: 'fill_text', ok: false }]);
  if (message.content === '') return notFilled;
  const outcome = await sendText(needs, {
    hands,
    attempt,
    sent: { ...message, messageId: '' },
    beforeClick: () => requireMedia(hands.document, 0),
    isWhole: true,
  });
  if (outcome === 'text_not_filled') return notFilled;
  const isPressed = typeof outcome === 'object';
  const steps: StageResult['steps'] = [
    { step: 'fill_text', ok: true },
    { step: 'send_message', ok: isPressed },
  ];
  if (!isPressed) return { ...failed(outcome, steps), textFilled: true };
  const { ok, reason = '' } = outcome;
  return {
    ...failed(ok ? '' : reason, steps),
    ok,
    staged: ok,
    textFilled: true,
    sent: !outcome.refused,
    delivery: outcome,
  };
}

/** An earlier staging of the same ended without proof, and its message is in the chat after all. */
function arrivedMeanwhile(request: StageRequest, delivery: DeliveryCheck): StageResult {
  const media = request.paidMedia.length + request.previewMedia.length;
  const step = { attached: media, requested: media, uploaded: true, confirmed: true, priceSet: true };
  return {
    ok: true,
    staged: true,
    reason: '',
    mediaAttached: media > 0,
    priceSet: true,
    textFilled: request.text !== '',
    sent: true,
    delivery,
    steps: media > 0 ? [{ step: 'attach_paid_media', ...step, viaApi: true, delivery }] : [],
  };
}
