/** Tells truly what became of a message that Fansly's own page was made to send. */
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import { sleepMs, type PageContext } from '../context.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import { LEAST_ATTEMPTS, type DeliveryCheck, type DeliveryChecks, type SentMessage } from './checks.ts';
import { fanslyApiPriceUnits, fateOfPost, messageAttachmentIds, refusal } from './fansly-answers.ts';
import type { OwnMessageWatch } from './own-messages.ts';

export interface OwnProof extends DeliveryCheck {
  /** Fansly didn't take the message. */
  refused?: boolean;
  /** Fansly's page heard that the message was taken, so it has emptied its composer. */
  accepted?: boolean;
}

const PROOF_MS = 25_000;
/** Media are made before their message leaves. What isn't seen by then is looked for in the chat. */
const LEAVING_MS = { words: 1_000, media: 3_000 };
const ANSWER_MS = 8_000;
/** The chat is read within a second or two, or not for a while. */
const LOOK_MS = 5_000;

export async function proveOwnMessage(
  {
    clock,
    checks,
  }: Pick<PageContext, 'clock'> & { checks: Pick<DeliveryChecks, 'verifySentMessageDelivery'> },
  watch: OwnMessageWatch,
  sent: SentMessage,
  options: RequestOptions,
): Promise<OwnProof> {
  const leavingMs = LEAVING_MS[sent.expectedAttachmentCount ? 'media' : 'words'];
  const end = clock.millis() + PROOF_MS;
  for (;;) {
    const message = await watch.wait(leavingMs, ANSWER_MS);
    const { status = 0, payload = null } = message?.answer ?? {};
    const fate = fateOfPost(status, payload);
    if (fate === 'refused') return { ok: false, refused: true, reason: refusal(status) };
    const messageId = fate === 'accepted' ? firstText(recordOf(payload?.response).id) : '';
    // Media are known to get lost on the way, whatever the answer says. Words aren't.
    if (messageId && !sent.expectedAttachmentCount) return { ok: true, messageId, accepted: true };

    const named = messageAttachmentIds(recordOf(payload?.response));
    if (messageId && named.length >= (sent.expectedAttachmentCount ?? 0)) {
      const price = { ok: true, expectedUnits: fanslyApiPriceUnits(sent.priceCents) };
      const answered = { ok: true, messageId, attachmentIds: named, attachmentCount: named.length, price };
      return { ...((await lookInChat({ ...sent, messageId })) ?? answered), accepted: true };
    }

    const meant = { ...sent, messageId, content: message?.content ?? sent.content };
    const attempts = fate === 'accepted' ? {} : { attempts: LEAST_ATTEMPTS };
    const found = await checks.verifySentMessageDelivery(meant, { ...options, ...attempts });
    if (found.ok || fate === 'accepted') return { ...found, accepted: fate === 'accepted' };
    if (watch.seen() !== message) continue;
    if (fate === 'failed' && found.absent) return { ...found, refused: true, reason: refusal(status) };
    if (clock.millis() >= end || found.reason !== 'message_delivery_unverified') return found;
  }

  /**
   * The composer may hold another file or price than was meant, and only the chat tells. While Fansly wants to be left in
   * peace nobody can look, and the answer is proof enough.
   */
  async function lookInChat(message: SentMessage): Promise<DeliveryCheck | null> {
    const patience = sleepMs(clock, LOOK_MS).then(() => null);
    const found = await Promise.race([
      checks.verifySentMessageDelivery(message, { ...options, attempts: LEAST_ATTEMPTS }),
      patience,
    ]);
    return found?.reason === 'message_delivery_unverified' ? null : found;
  }
}
