/*
 * Turns a creator's style samples into numbers and favorite words. One pass over the samples adds
 * up weighted counts of terms, emojis and characters, from which favorites and the average length
 * are taken. The other lengths ignore the weights. The reply delay comes from the message history
 * and not from the samples, and the forbidden phrases from the settings.
 */
import { parseInstant } from '../../base/clock.ts';
import { safeJsonArray } from '../../base/values.ts';
import { termMatcher } from '../../creator-voice-engine/matcher.ts';
import { count, emojisOf, mostFrequent } from '../../creator-voice-engine/text.ts';
import type { Reader } from '../../store/database.ts';
import { forbiddenPhrases } from '../settings/settings.ts';
import { ondiStyleSamples, type OndiStyleSample } from './style-samples.ts';

/** How a creator writes, in numbers. What sells weighs more. */
export interface OndiVoiceStatistics {
  sampleCount: number;
  pinnedSampleCount: number;
  salesInfluencedSamples: number;
  /**
   * Weighted by sales, in contrast to the median and the percentiles below.
   */
  averageMessageCharacters: number;
  medianMessageCharacters: number;
  p75MessageCharacters: number;
  p90MessageCharacters: number;
  preferredLaughter: string;
  preferredAddress: string;
  preferredShortForms: string[];
  /**
   * The other words of a group from which the creator does use one.
   */
  avoidTerms: string[];
  forbiddenPhrases: string[];
  favoriteEmojis: string[];
  typicalReplyDelaySeconds: number;
}

const laughter = ['hihi', 'hehe', 'haha'];
const address = ['hjärtat', 'bby', 'baby'];
const shortForms = [
  ['dd', 'du då'],
  ['vgd', 'vad gör du'],
] as const;
/**
 * Both the short and the long forms are counted, since a short form is preferred only by
 * comparison with its long one.
 */
const watched = new Map(
  [...laughter, ...address, ...shortForms.flat()].map((term) => [term, termMatcher([term], 'spaced')]),
);

/**
 * From 1 to 9. Two purchases worth 10000 cents together give 1 + 2 + 2 = 5; more than four
 * purchases or 20000 cents add nothing further.
 */
const weightOf = (sample: OndiStyleSample) =>
  1 + Math.min(4, sample.verifiedPurchasesAfter) + Math.min(4, sample.verifiedRevenueAfterCents / 5000);

/**
 * A caller that has the samples already can pass them. The database is still read for the phrases
 * and the reply delay.
 */
export function ondiVoiceProfile(
  db: Reader,
  creatorId: number,
  samples: readonly OndiStyleSample[] = ondiStyleSamples(db, creatorId),
): OndiVoiceStatistics {
  const terms = new Map<string, number>();
  const emojis = new Map<string, number>();
  let weights = 0;
  let characters = 0;
  for (const sample of samples) {
    const weight = weightOf(sample);
    const text = sample.body.toLocaleLowerCase('sv');
    weights += weight;
    characters += sample.body.length * weight;
    for (const [term, matcher] of watched) count(terms, term, matcher.count(text) * weight);
    for (const emoji of emojisOf(text)) count(emojis, emoji, weight);
  }
  const timesUsed = (term: string) => terms.get(term) ?? 0;
  // A group in which nothing was used gives an empty string, not its first word.
  const favorite = (group: string[]) =>
    mostFrequent(new Map(group.map((term) => [term, timesUsed(term)])), 1).filter(timesUsed)[0] ?? '';
  // Without a favorite nothing is avoided, since silence says nothing about taste. Once "haha" is
  // used, "hihi" and "hehe" are avoided if they never occur.
  const neverUsed = (group: string[]) =>
    favorite(group) ? group.filter((term) => timesUsed(term) === 0) : [];

  const lengths = samples.map(({ body }) => body.length).sort((a, b) => a - b);
  // Rounds down to a real length: of 9 and 21 the median is 9. Without samples the index is -1,
  // which finds nothing and leaves the fallback.
  const percentile = (share: number, fallback: number) =>
    lengths[Math.floor((lengths.length - 1) * share)] ?? fallback;
  const forbidden = db.value<string>(
    'SELECT forbidden_voice_phrases FROM ai_agent_settings WHERE creator_id = ?',
    [creatorId],
  );
  return {
    sampleCount: samples.length,
    pinnedSampleCount: samples.filter(({ isPinnedExample }) => isPinnedExample).length,
    salesInfluencedSamples: samples.filter((sample) => sample.verifiedPurchasesAfter > 0).length,
    averageMessageCharacters: samples.length ? Math.round(characters / weights) : 35,
    medianMessageCharacters: percentile(0.5, 20),
    p75MessageCharacters: percentile(0.75, 35),
    p90MessageCharacters: percentile(0.9, 60),
    preferredLaughter: favorite(laughter),
    preferredAddress: favorite(address),
    preferredShortForms: shortForms
      .filter(([short, long]) => timesUsed(short) > timesUsed(long))
      .map(([short]) => short),
    avoidTerms: [...neverUsed(laughter), ...neverUsed(address)],
    forbiddenPhrases: forbiddenPhrases(safeJsonArray(forbidden)),
    favoriteEmojis: mostFrequent(emojis, 6),
    typicalReplyDelaySeconds: typicalReplyDelay(db, creatorId),
  };
}

/** The median time that the creator took for a reply of late. */
function typicalReplyDelay(db: Reader, creatorId: number): number {
  const messages = db.all<{ fan_id: number; direction: string; created_at: string }>(
    `SELECT fan_id, direction, created_at FROM messages WHERE creator_id = ?
     ORDER BY created_at DESC, id DESC LIMIT 600`,
    [creatorId],
  );
  // The time of each fan's last message that is still unanswered. A further message replaces it,
  // so the delay counts from the last one.
  const asked = new Map<number, number>();
  const delays: number[] = [];
  for (const { fan_id: fanId, direction, created_at } of messages.reverse()) {
    const time = parseInstant(created_at);
    if (Number.isNaN(time)) continue;
    if (direction === 'inbound') {
      asked.set(fanId, time);
      continue;
    }
    // Without an open question this is NaN, which fails both comparisons below and is left out.
    const delay = Math.round((time - (asked.get(fanId) ?? NaN)) / 1000);
    if (delay >= 5 && delay <= 1800) delays.push(delay);
    // A second message in a row from the creator is no further reply.
    asked.delete(fanId);
  }
  const median = delays.sort((a, b) => a - b)[Math.floor(delays.length / 2)] ?? 75;
  // Held between one and two minutes: a median of 20 seconds becomes 60. Without any delays the 75
  // from above stands.
  return Math.min(120, Math.max(60, median));
}
