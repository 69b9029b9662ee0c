/**
 * Staging means sending: when it succeeds, the script is in the open chat. A text alone goes through the composer, paid
 * media through Fansly's API, and media with previews through the composer again. A staging that fails never tries
 * another way, and no two of them ever overlap.
 */
import type { PageContext } from '../context.ts';
import type { DeliveryCheck, DeliveryChecks } from '../delivery/checks.ts';
import { lookForEarlierSend } from '../delivery/earlier-send.ts';
import type { SendAttempt, SendLock } from '../delivery/send-lock.ts';
import type { JobFields } from '../relay.ts';
import { mediaKey } from '../vault/media-reference.ts';
import { sendThroughApi, type ApiStagingNeeds } from './api-staging.ts';
import { sendViaFanslyComposerDom, type ComposerNeeds } from './composer-delivery.ts';
import { findComposer, focusComposerAtRect } from './finder.ts';
import { createHands, type Hands } from './hands.ts';
import { createLeftovers } from './leftovers.ts';
import { clickComposerSendButton, fillComposerText } from './message.ts';
import { readStageRequest, STAGING_PRIORITY, type StageRequest } from './request.ts';
import { failed, StageStop, type StageResult } from './result.ts';

interface StagingNeeds
  extends Pick<PageContext, 'shell'>, ApiStagingNeeds, Omit<ComposerNeeds, 'handsUntil' | 'leftovers'> {
  lock: SendLock;
  checks: DeliveryChecks;
  resolveActiveGroupId: () => string;
}

const COMPOSER_WAIT_MS = { quick: 1_200, full: 3_200 };

export function createStaging(needs: StagingNeeds): (fields: JobFields) => Promise<StageResult> {
  const { clock, document, shell, lock, checks, resolveActiveGroupId } = needs;
  const leftovers = createLeftovers();

  /** Whom the composer names, for pages that don't name the group. */
  const addressee = () => {
    const composer = findComposer(document);
    return [composer?.getAttribute('placeholder'), composer?.getAttribute('aria-label')].join(' ').trim();
  };

  return ({ composerRect, ...fields }) => {
    const request = readStageRequest(fields);
    const { text, priceCents, paidMedia, previewMedia, isQuick } = request;
    const groupId = resolveActiveGroupId();
    const fan = addressee();
    const key = JSON.stringify([
      groupId || fan,
      text,
      priceCents,
      isQuick,
      mediaKey(paidMedia),
      mediaKey(previewMedia),
    ]);
    return lock.run(key, failed('stage_busy'), async (attempt) => {
      const requireSameChat = () => {
        const isSame = groupId ? resolveActiveGroupId() === groupId : addressee() === fan;
        if (!isSame) throw new StageStop('chat_changed');
      };
      const handsUntil = (signal: AbortSignal) =>
        createHands({ document, clock, shell, signal, requireSameChat });
      try {
        return await sendFanslyChatComposerPayload(request, { groupId, attempt, handsUntil, composerRect });
      } catch (error) {
        if (error instanceof StageStop) return failed(error.message);
        throw error;
      }
    });
  };

  async function sendFanslyChatComposerPayload(
    request: StageRequest,
    { groupId, attempt, handsUntil, composerRect }: Staging,
  ): Promise<StageResult> {
    const earlier = await lookForEarlierSend(checks, attempt, clock.millis(), {
      priority: STAGING_PRIORITY,
    });
    if (earlier === 'unproved') return { ...failed('message_delivery_unverified'), sent: true };
    if (earlier !== 'send') return arrivedMeanwhile(request, earlier, attempt);

    const hands = handsUntil(new AbortController().signal);
    focusComposerAtRect(document, composerRect);
    await hands.pause(140);
    // A chat is never opened here. It would be the first of the list, whoever that is.
    const waitMs = COMPOSER_WAIT_MS[request.isQuick ? 'quick' : 'full'];
    if (!(await hands.see(() => findComposer(document) !== null, waitMs, 180))) return failed('no_composer');

    const isForApi = !request.isQuick && request.paidMedia.length > 0 && request.previewMedia.length === 0;
    if (!request.isQuick && !groupId) return failed('no_group_id');
    if (isForApi) return sendThroughApi(needs, request, groupId, attempt);
    if (leftovers.show(document)) return failed('media_left_in_composer');
    if (request.isQuick) return sendText(hands, request.text, attempt);
    return sendViaFanslyComposerDom({ ...needs, handsUntil, leftovers }, request, groupId, attempt);
  }
}

interface Staging {
  /** The chat that was open when the request came. */
  groupId: string;
  attempt: SendAttempt;
  handsUntil: (signal: AbortSignal) => Hands;
  /** Where the app window last saw the composer. */
  composerRect: unknown;
}

async function sendText(hands: Hands, text: string, attempt: SendAttempt): Promise<StageResult> {
  const textFilled = text !== '' && fillComposerText(hands, text);
  if (!textFilled) return failed('text_not_filled', [{ step: 'fill_text', ok: false }]);
  const sent = await clickComposerSendButton(hands, () => attempt.note({ state: 'confirmed' }));
  const steps: StageResult['steps'] = [
    { step: 'fill_text', ok: true },
    { step: 'send_message', ok: sent },
  ];
  const reason = sent ? '' : 'send_button_not_found';
  return { ...failed(reason, steps), ok: sent, staged: sent, textFilled, sent };
}

/** An earlier staging of the same ended without proof, and its message is in the chat after all. */
function arrivedMeanwhile(request: StageRequest, delivery: DeliveryCheck, attempt: SendAttempt): StageResult {
  attempt.note({ ...attempt.before, state: 'confirmed' });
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
