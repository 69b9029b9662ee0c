/** Stagings through Fansly's API, without any use of the composer: whichever chat is open, they reach their own. */
import type { PageContext } from '../context.ts';
import type { ApiDeliveryResult, AttachMediaViaFanslyApi } from '../delivery/api-delivery.ts';
import { postFanslyChatMessage } from '../delivery/chat-message.ts';
import type { DeliveryCheck, DeliveryChecks } from '../delivery/checks.ts';
import { refusal } from '../delivery/fansly-answers.ts';
import type { FanslyClock } from '../delivery/fansly-clock.ts';
import type { FanslyRequests } from '../delivery/fansly-requests.ts';
import type { OwnMessages } from '../delivery/own-messages.ts';
import type { SendAttempt } from '../delivery/send-lock.ts';
import { withStageTimeout } from './budget.ts';
import { STAGING_PRIORITY, type StageRequest } from './request.ts';
import { failed, type StageResult } from './result.ts';

/**
 * Holds for one delivery. A second one, after the look into the vault, starts with the full 25
 * seconds again, and the look itself isn't counted.
 */
const BUDGET_MS = 25_000;
/** A medium whose file is unknown may be known after a fresh look into the vault. */
const UNRESOLVED = ['missing_media_id', 'media_not_resolved', 'bundle_media_not_resolved'];

const options = { priority: STAGING_PRIORITY };

/**
 * The two functions here divide these needs. Media go out with the clock, the attaching and the
 * look into the vault, words alone with the other four.
 */
export interface ApiStagingNeeds extends Pick<PageContext, 'clock'> {
  attachMediaViaFanslyApi: AttachMediaViaFanslyApi;
  /** Renews what is known of the vault, as far as that is quick. Never fails. */
  lookIntoVault: () => Promise<unknown>;
  requests: Pick<FanslyRequests, 'postFanslyJson'>;
  checks: Pick<DeliveryChecks, 'verifySentMessageDelivery'>;
  fanslyClock: FanslyClock;
  ownMessages: OwnMessages;
}

export async function sendThroughApi(
  { clock, attachMediaViaFanslyApi, lookIntoVault }: ApiStagingNeeds,
  { text, priceCents, paidMedia }: StageRequest,
  groupId: string,
  attempt: SendAttempt,
): Promise<StageResult> {
  const requested = paidMedia.length;
  // Its reason isn't among the unresolved ones, so a delivery that ran out of time, and may have
  // gone out nevertheless, isn't repeated.
  const late: ApiDeliveryResult = { attached: 0, requested, reason: 'api_attach_timeout', viaApi: true };
  const deliver = () =>
    withStageTimeout(
      clock,
      BUDGET_MS,
      (signal) =>
        attachMediaViaFanslyApi(paidMedia, priceCents, {
          groupId,
          content: text,
          attempt,
          signal,
          ...options,
        }),
      late,
    );

  const first = await deliver();
  // Once the first answer names the media that are missing, a fresh look is pointless and that
  // answer stands.
  const isUnresolved = UNRESOLVED.includes(first.reason ?? '') && !first.missingMedia?.length;
  const result = isUnresolved ? await lookIntoVault().then(deliver) : first;
  const { missingMedia = [] } = result;

  if (result.confirmed) attempt.note({ state: 'confirmed' });
  // A message that came without its price has arrived all the same. With priceCents 500, confirmed
  // true and no priceSet, mediaAttached is true while ok is false, and the reason is price_not_set
  // unless the result brings its own.
  const arrived = result.confirmed === true || result.delivery?.reason === 'price_not_set';
  const priceSet = priceCents === 0 || result.priceSet === true;
  const ok = result.confirmed === true && priceSet;
  const reason =
    result.reason ?? result.delivery?.reason ?? (priceSet ? 'media_attach_failed' : 'price_not_set');
  // What counts as sent comes from the attempt, not from ok: a message in doubt is reported as
  // sent, so ok false with sent true means that it may be in the chat.
  return {
    ok,
    staged: ok,
    reason: ok ? '' : reason,
    mediaAttached: arrived,
    priceSet,
    textFilled: arrived && text !== '',
    sent: !['unsent', 'refused'].includes(attempt.state()),
    ...(missingMedia.length > 0 && { missingMedia }),
    steps: [{ step: 'attach_paid_media', ...result }],
  };
}

/** For whoever has gone on to another chat before their words could leave through the composer. */
export async function sendWordsThroughApi(
  { requests, checks, fanslyClock, ownMessages }: ApiStagingNeeds,
  { text: content }: StageRequest,
  groupId: string,
  attempt: SendAttempt,
): Promise<StageResult> {
  if (!content) return failed('text_not_filled');
  // Filled before the post, so that the earliest time and the ids already taken can't include the
  // message that is about to go out.
  const sent = {
    groupId,
    messageId: '',
    content,
    notBefore: fanslyClock.earliest(),
    otherIds: ownMessages.takenIds(groupId, content),
  };
  const posted = await postFanslyChatMessage(requests, { sent, attachments: [], attempt, ...options });
  const { outcome, status, messageId } = posted;
  const told = (delivery: DeliveryCheck, reason = delivery.reason ?? ''): StageResult => ({
    ...failed(delivery.ok ? '' : reason, [{ step: 'send_message', ok: delivery.ok, viaApi: true }]),
    ok: delivery.ok,
    staged: delivery.ok,
    textFilled: true,
    sent: delivery.ok || attempt.state() !== 'unsent',
    delivery,
  });
  // A status below 500 settles it. After a refusal with 500 or more the server may have kept the
  // message, so the check below has to look for it.
  if (outcome === 'refused' && status < 500) return told({ ok: false }, refusal(status));
  // An id in the answer is proof enough and spares the check.
  const delivery = messageId
    ? { ok: true, messageId }
    : await checks.verifySentMessageDelivery(sent, options);
  if (delivery.ok)
    attempt.note({ state: 'confirmed', sent: { ...sent, messageId: delivery.messageId ?? '' } });
  // After a 503, for example, only a check that says absent makes sent false. Without that the
  // message stays in doubt and the attempt's state decides.
  const isLost = outcome === 'refused' && delivery.absent === true;
  return isLost ? { ...told(delivery, refusal(status)), sent: false } : told(delivery);
}
