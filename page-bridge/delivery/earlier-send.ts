import type { RequestOptions } from '../gateway/gateway.ts';
import { LEAST_ATTEMPTS, type DeliveryCheck, type DeliveryChecks } from './checks.ts';
import { mayStillArrive, type SendAttempt } from './send-lock.ts';

/**
 * What became of an equal send shortly before: the proof that it arrived, `send` when it surely didn't, or `unproved`
 * while nobody can tell and nothing may be sent.
 */
export async function lookForEarlierSend(
  checks: Pick<DeliveryChecks, 'verifySentMessageDelivery'>,
  { before }: SendAttempt,
  now: number,
  options: RequestOptions,
): Promise<DeliveryCheck | 'send' | 'unproved'> {
  const { state, sent } = before;
  if (state === 'confirmed') return { ok: true, messageId: sent?.messageId ?? '' };
  if (!sent) return 'send';
  const check = await checks.verifySentMessageDelivery(sent, { ...options, attempts: LEAST_ATTEMPTS });
  if (check.ok) return check;
  return check.absent && !mayStillArrive(before, now) ? 'send' : 'unproved';
}
