/*
 * Rates how lively a chat is and derives from it how many seconds to wait before answering. The
 * newest messages and the purchases of the last two hours become facts, the facts become points,
 * and the points a level. The delay starts from the purchases, a word of buying or the level, in
 * this order, and is then shifted a little and limited. It reads the database and the clock but
 * writes nothing.
 */
import { type Clock, parseInstant } from '../../base/clock.ts';
import { termMatcher } from '../../creator-voice-engine/matcher.ts';
import type { Reader } from '../../store/database.ts';
import type { MessageRow } from '../../store/rows.ts';

/** How lively a conversation is right now, and how long a person would take to answer. */
export interface OndiConversationTempo {
  level: 'hot' | 'active' | 'warm' | 'cool';
  /**
   * From 0 to 14: up to 4 and 1 for the number of messages, 3 for their pace, 5 for purchases and
   * 1 for a word of buying.
   */
  intensityScore: number;
  recommendedReplyDelaySeconds: number;
  inboundLast5Minutes: number;
  inboundLast15Minutes: number;
  /**
   * Null if no gap qualifies, as with a single message.
   */
  medianInboundGapSeconds: number | null;
  purchaseCount30Minutes: number;
  purchaseAmount30MinutesCents: number;
  /**
   * Includes the purchases of the last half hour.
   */
  purchaseCount2Hours: number;
  purchaseAmount2HoursCents: number;
  lastPurchaseAt: string | null;
  buyingSignal: boolean;
}

/**
 * The tempo itself needs no source hash, so callers may pass messages without it.
 */
export type ChatMessage = Pick<MessageRow, 'id' | 'direction' | 'body' | 'created_at'> &
  Partial<Pick<MessageRow, 'source_hash'>>;

export interface TempoQuestion {
  creatorId: number;
  fanId: number;
  sourceMessageId: number | null;
  sourceBody: string;
  /**
   * Has an effect only in a cool chat without a recent purchase or a word of buying, and is held
   * between 60 and 85 there.
   */
  typicalReplyDelaySeconds: number;
  /** The conversation, where the caller has read it already. */
  messages?: readonly ChatMessage[];
}

const minute = 60_000;
const buyingSignals = termMatcher(
  [
    ...['pris', 'price', 'kostar', 'cost', 'köpa', 'köper', 'köpte', 'betalat', 'betalade', 'buy', 'bought'],
    ...['paid', 'purchased', 'video', 'vid', 'ppv', 'set', 'content', 'innehåll', 'unlock', 'unlocked'],
    ...['öppna', 'öppnat', 'skicka', 'send'],
  ],
  'word',
);

/** The newest messages of a conversation, oldest first. */
export const newestMessages = (db: Reader, fanId: number, limit: number): ChatMessage[] =>
  db
    .all<ChatMessage>(
      `SELECT id, direction, body, created_at, source_hash FROM messages WHERE fan_id = ?
       ORDER BY created_at DESC, id DESC LIMIT ?`,
      [fanId, limit],
    )
    .reverse();

export function ondiConversationTempo(
  { db, clock }: { db: Reader; clock: Pick<Clock, 'millis'> },
  question: TempoQuestion,
): OndiConversationTempo {
  const { creatorId, fanId, sourceMessageId } = question;
  const now = clock.millis();
  const messages = question.messages ?? newestMessages(db, fanId, 40);
  // Without a source text, the newest message of either side is taken.
  const text = question.sourceBody || messages.at(-1)?.body || '';

  // The order, oldest first, matters for the gaps below. Times that can't be parsed would turn
  // every later sum into NaN, so they go.
  const inbound = messages
    .filter(({ direction }) => direction === 'inbound')
    .map(({ created_at }) => parseInstant(created_at))
    .filter((time) => !Number.isNaN(time));
  const lately = (minutes: number) =>
    inbound.filter((time) => time <= now && now - time <= minutes * minute).length;
  // After the slice, the index points at the message before. The later message of a pair must lie
  // within fifteen minutes, but the earlier one may be up to half an hour older. Messages in the
  // same second have a gap of 0 and don't count.
  const gaps = inbound
    .slice(1)
    .map((time, index) => ({ time, gap: Math.round((time - inbound[index]!) / 1000) }))
    .filter(({ time, gap }) => now - time <= 15 * minute && gap > 0 && gap <= 1800)
    .map(({ gap }) => gap)
    .sort((a, b) => a - b);

  const purchases = recentPurchases(db, creatorId, fanId, now);
  const lastHalfHour = purchases.filter(({ created_at }) => now - parseInstant(created_at) <= 30 * minute);
  const sum = (events: typeof purchases) => events.reduce((total, event) => total + event.amount_cents, 0);

  // With an even number of gaps the upper middle one is taken: 30 and 60 give 60. No gaps give
  // null.
  const facts = {
    inboundLast5Minutes: lately(5),
    inboundLast15Minutes: lately(15),
    medianInboundGapSeconds: gaps[Math.floor(gaps.length / 2)] ?? null,
    purchaseCount30Minutes: lastHalfHour.length,
    purchaseAmount30MinutesCents: sum(lastHalfHour),
    purchaseCount2Hours: purchases.length,
    purchaseAmount2HoursCents: sum(purchases),
    lastPurchaseAt: purchases[0]?.created_at ?? null,
    buyingSignal: buyingSignals.test(text),
  };
  const intensityScore = intensity(facts);
  const level = levelOf(intensityScore);
  // The same fan and message always get the same few seconds more or less.
  const jitter = ((fanId * 31 + (sourceMessageId ?? 0) * 17) % 11) - 5;
  // One second for each full 45 characters of the text, at most five: 100 characters add 2.
  const typing = Math.min(5, Math.floor(text.length / 45));
  // The limits do take effect: 12 seconds after a purchase with a shift of -5 would be 7 and
  // become 8, while 85 + 5 + 5 become 90.
  const delay = baseDelay(facts, level, question.typicalReplyDelaySeconds) + jitter + typing;
  return {
    level,
    intensityScore,
    recommendedReplyDelaySeconds: Math.min(90, Math.max(8, Math.round(delay))),
    ...facts,
  };
}

type Facts = Omit<OndiConversationTempo, 'level' | 'intensityScore' | 'recommendedReplyDelaySeconds'>;

/** The points of the first row whose condition holds. */
const points = (...rows: [holds: boolean, points: number][]) => rows.find(([holds]) => holds)?.[1] ?? 0;

function intensity(facts: Facts): number {
  // Infinity fails each comparison below, so a chat without gaps gets no points for pace.
  const gap = facts.medianInboundGapSeconds ?? Infinity;
  return (
    points([facts.inboundLast5Minutes >= 4, 4], [facts.inboundLast5Minutes >= 2, 2]) +
    points([facts.inboundLast15Minutes >= 4, 1]) +
    points([gap <= 45, 3], [gap <= 120, 2], [gap <= 300, 1]) +
    points([facts.purchaseCount30Minutes > 0, 5], [facts.purchaseCount2Hours > 0, 3]) +
    points([facts.buyingSignal, 1])
  );
}

function levelOf(score: number): OndiConversationTempo['level'] {
  if (score >= 7) return 'hot';
  if (score >= 4) return 'active';
  return score >= 2 ? 'warm' : 'cool';
}

/**
 * The first case that holds decides. A hot chat with a word of buying waits 30 seconds and not 22,
 * and after a purchase the level no longer matters.
 */
function baseDelay(facts: Facts, level: OndiConversationTempo['level'], learned: number): number {
  if (facts.purchaseCount30Minutes > 0) return 12;
  if (facts.purchaseCount2Hours > 0) return 24;
  if (facts.buyingSignal) return 30;
  return { hot: 22, active: 34, warm: 50, cool: Math.min(85, Math.max(60, learned)) }[level];
}

/**
 * The query may return up to a day too much, and the filter then applies the exact two hours. Half
 * an hour after midnight UTC, it starts with the day before.
 */
const recentPurchases = (db: Reader, creatorId: number, fanId: number, now: number) =>
  db
    .all<{ amount_cents: number; created_at: string }>(
      `SELECT amount_cents, created_at FROM events
       WHERE fan_id = ? AND creator_id = ? AND created_at >= ? AND amount_cents > 0 ORDER BY created_at DESC`,
      // The day alone, since stored times have two forms.
      [fanId, creatorId, new Date(now - 120 * minute).toISOString().slice(0, 10)],
    )
    .filter(({ created_at }) => now - parseInstant(created_at) <= 120 * minute);
