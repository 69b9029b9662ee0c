/** The last step through the composer: text and Send at once, then the proof, and the chatter's own words again. */
import type { PageContext } from '../context.ts';
import type { DeliveryChecks, SentMessage } from '../delivery/checks.ts';
import type { FanslyClock } from '../delivery/fansly-clock.ts';
import type { OwnMessages } from '../delivery/own-messages.ts';
import { proveOwnMessage, type OwnProof } from '../delivery/own-proof.ts';
import type { SendAttempt } from '../delivery/send-lock.ts';
import type { Drafts } from './draft.ts';
import type { Hands } from './hands.ts';
import { holdSend } from './hold-send.ts';
import { sendComposerText } from './message.ts';
import { STAGING_PRIORITY } from './request.ts';

export interface SendTextNeeds extends Pick<PageContext, 'clock'> {
  checks: Pick<DeliveryChecks, 'verifySentMessageDelivery'>;
  ownMessages: OwnMessages;
  fanslyClock: FanslyClock;
  drafts: Drafts;
}

interface TextToSend {
  hands: Hands;
  sent: SentMessage;
  attempt: SendAttempt;
  /** Stops the message when it throws. */
  beforeClick: () => void;
  /** Whether the text may stand in the field when it didn't go out. */
  isWhole: boolean;
}

/** What became of it, or why nothing was sent. */
export async function sendText(
  { clock, checks, ownMessages, fanslyClock, drafts }: SendTextNeeds,
  { hands, attempt, beforeClick, isWhole, ...message }: TextToSend,
): Promise<OwnProof | 'text_not_filled' | 'send_button_not_found'> {
  // The page would empty the field in the middle of it.
  await ownMessages.settled();
  const otherIds = ownMessages.takenIds(message.sent.groupId, message.sent.content);
  const sent = { ...message.sent, notBefore: fanslyClock.earliest(), otherIds };
  const watch = ownMessages.watch(sent.groupId, sent.content);
  const draft = drafts.take(hands, sent.content);
  const letGo = holdSend(hands, () => true);
  let kept = isWhole;
  try {
    const pressed = await sendComposerText(hands, sent.content, {
      fill: () => draft.fill(),
      beforeClick() {
        beforeClick();
        attempt.note({ state: 'leaving', sent });
      },
    });
    letGo();
    if (pressed !== 'pressed') return pressed;
    draft.follow(() => watch.seen() !== undefined);

    const proof = await proveOwnMessage({ clock, checks }, watch, sent, { priority: STAGING_PRIORITY });
    kept = isWhole && proof.refused === true;
    if (proof.ok) attempt.note({ state: 'confirmed', sent: { ...sent, messageId: proof.messageId ?? '' } });
    // A server that failed may still show the message later, so it is looked for before the same goes out again.
    if (proof.refused) attempt.note({ state: proof.absent ? 'refused' : 'unsent' });
    return proof;
  } finally {
    letGo();
    watch.end();
    draft.end(kept);
  }
}
