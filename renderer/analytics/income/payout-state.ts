/*
 * Reduces a scope's payout figures to one tone, title and text for the screen to show. The cases
 * are tried in order and the first that holds wins, so a payout under way hides a balance that is
 * ready, and a ready balance hides the next unlock. The caller passes the time, which keeps the
 * result a plain function of its arguments.
 */
import { formatCents } from '../../shell/format.ts';
import type { Texts } from '../../shell/texts/texts.tsx';
import { isRecentlyPending, unlockCountdownText, type Payouts } from './payouts.ts';

/** The one thing to know about a scope's payouts now. */
export function payoutState(
  payouts: Payouts,
  now: number,
  say: Texts['say'],
): { tone: 'pending' | 'ready' | 'neutral'; title: string; text: string } {
  const { availableCents, minimumCents, nextAt, nextCents, currency } = payouts;
  if (payouts.payouts.some((payout) => isRecentlyPending(payout, now))) {
    return {
      tone: 'pending',
      title: say('Payout processing', 'Utbetalning behandlas'),
      text: say('Fansly is processing a payout right now.', 'Fansly behandlar en utbetalning just nu.'),
    };
  }
  // Null means not synced, which differs from 0, so both figures must be known before they are
  // compared. Reaching the minimum exactly is enough: 5000 against 5000 is ready.
  if (availableCents !== null && minimumCents !== null && availableCents >= minimumCents) {
    return {
      tone: 'ready',
      title: say('Ready to withdraw', 'Redo att ta ut'),
      text: say(
        "Fansly's synced balance has reached the synced minimum.",
        'Fanslys synkade saldo har nått den synkade miniminivån.',
      ),
    };
  }
  // nextCents is compared with null because a synced 0 is still an amount to tell.
  if (nextAt && nextCents !== null) {
    const amount = formatCents(nextCents, currency);
    return {
      tone: 'neutral',
      title: say('Estimated next unlock', 'Beräknad nästa frigöring'),
      text: say(
        `${amount} is estimated to become available ${unlockCountdownText(nextAt, now)}. Fansly confirms the final amount.`,
        `${amount} beräknas bli tillgängligt ${unlockCountdownText(nextAt, now, true)}. Fansly bekräftar slutligt belopp.`,
      ),
    };
  }
  return {
    tone: 'neutral',
    title: say('Waiting for Fansly data', 'Inväntar Fansly-data'),
    text: say(
      'Dovra does not estimate a withdrawable balance from historical gross revenue.',
      'Dovra visar inte ett uppskattat uttagssaldo från historisk bruttointäkt.',
    ),
  };
}
