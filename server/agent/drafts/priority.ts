/*
 * Ranks a waiting chat by the fan's last message, purchases, spending and timing. Word lists in
 * English and Swedish tell buying talk and payment trouble apart, and the first rule that holds
 * gives both the rank and its code.
 */
import { ageHoldCode, type QueuePriority, type ReplyQueueItem } from '../../../shared/agent.ts';
import { parseInstant } from '../../base/clock.ts';
import { patternMatcher, termMatcher } from '../../creator-voice-engine/matcher.ts';

const paid = termMatcher(['paid', 'betalat', 'betalade', 'köpte', 'purchased', 'unlocked'], 'anywhere');
/**
 * Counts only together with a word from the list above: 'Jag betalade men det funkar inte' has
 * both and ranks 600. The dot in 'didn.t' accepts whichever apostrophe was typed.
 */
const problem = patternMatcher(
  ['not', 'inte', 'didn.t', 'doesn.t', 'funkar', 'öppnar', 'received', 'fick'],
  'anywhere',
);
const buying = termMatcher(
  [
    ...['how much', 'price', 'buy', 'bought', 'paid', 'purchased', 'unlocked', 'send', 'video', 'pic'],
    ...['content', 'cost'],
    ...['hur mycket', 'pris', 'köpa', 'köper', 'köpte', 'betalat', 'betalade', 'öppnat', 'låst upp'],
    ...['skicka', 'bild'],
  ],
  'anywhere',
);

/** Whether a fan's message sounds like buying. */
export const agentIntent = (body: string): ReplyQueueItem['intent'] =>
  buying.test(body) ? 'buying' : 'conversation';

type Prioritized = Pick<
  ReplyQueueItem,
  'lastMessageBody' | 'lastPurchaseAt' | 'totalSpendCents' | 'intent' | 'lastMessageAt'
> & { ageHold?: boolean };

/** Who is answered first, and why. */
export function ondiQueuePriority(item: Prioritized, now: number): { rank: number; code: QueuePriority } {
  const { lastMessageBody: text } = item;
  // A time later than now gives a negative difference and so counts as within.
  const isWithin = (time: string | null, ms: number) => now - parseInstant(time) < ms;
  // Order decides, not the number: keep the ranks falling, or a lower rule would hide a higher
  // one. A fan with an age hold stays at 700 however much was spent.
  const rules: [rank: number, code: QueuePriority, holds: boolean][] = [
    [700, ageHoldCode, item.ageHold === true],
    [600, 'payment_or_delivery_problem', paid.test(text) && problem.test(text)],
    [500, 'recent_verified_purchase', isWithin(item.lastPurchaseAt, 24 * 3_600_000)],
    [400, 'high_value_buyer', item.totalSpendCents >= 10_000],
    [300, 'buying_signal', item.intent === 'buying'],
    [200, 'active_conversation', isWithin(item.lastMessageAt, 10 * 60_000)],
  ];
  const [rank, code] = rules.find(([, , holds]) => holds) ?? [100, 'waiting_reply' as const];
  return { rank, code };
}
