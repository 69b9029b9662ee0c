/*
 * Scores stored examples against the current message and its context, then returns the best as
 * copies with their cleaned text and score. Examples without text are dropped before sorting, so
 * they take no place in the result. Equal scores keep their input order, and the limit is held
 * between 1 and 20: 0 gives one example, 50 gives twenty.
 */
import { toNumber, toText } from '../base/values.ts';
import { detectMessageLanguage } from './language.ts';
import { clean, tokensOf } from './text.ts';

/** An example as its table stores it, or as the routes answer it. */
export interface RankableExample {
  creator_message?: unknown;
  creatorMessage?: unknown;
  body?: unknown;
  fan_message?: unknown;
  original_context?: unknown;
  source?: unknown;
  language?: unknown;
  tone?: unknown;
  conversation_type?: unknown;
  conversationType?: unknown;
  approved?: unknown;
  quality_score?: unknown;
  qualityScore?: unknown;
}

export interface RankingContext {
  currentMessage?: string;
  language?: string;
  tone?: string;
  conversationType?: string;
}

const sourceWorth: Record<string, number> = { edited_ai: 24, manual: 24, approved_ai: 18 };

/** The examples that help most with the message at hand, best first. */
export function rankCreatorExamples<Example extends RankableExample>(
  examples: readonly Example[] = [],
  context: RankingContext = {},
  limit = 12,
): (Example & { creatorMessage: string; relevanceScore: number })[] {
  // Tokens come from a set, so a word the fan repeats is scored once.
  const wanted = [...tokensOf(clean(context.currentMessage, 1000))];
  return examples
    .map((example) => {
      const creatorMessage = clean(example.creator_message || example.creatorMessage || example.body, 800);
      const known = tokensOf(`${toText(example.fan_message)} ${toText(example.original_context)}`);
      // A context field that is missing or empty earns nothing, even if the example lacks it too.
      const same = (asked: string | undefined, own: unknown) => Boolean(asked) && asked === own;
      // Quality is held to 0–100, so one stored value can't swamp the rest. An approved "manual"
      // example of quality 50 that fits language, tone and type and shares two words gets 50 + 30
      // + 24 + 18 + 12 + 12 + 10 = 156.
      const relevanceScore =
        Math.min(100, Math.max(0, toNumber(example.quality_score ?? example.qualityScore, 50))) +
        (example.approved ? 30 : 0) +
        (sourceWorth[toText(example.source)] ?? 0) +
        (same(context.language, example.language || detectMessageLanguage(creatorMessage)) ? 18 : 0) +
        (same(context.tone, example.tone) ? 12 : 0) +
        (same(context.conversationType, example.conversation_type || example.conversationType) ? 12 : 0) +
        5 * wanted.filter((token) => known.has(token)).length;
      return { ...example, creatorMessage, relevanceScore };
    })
    .filter(({ creatorMessage }) => creatorMessage)
    .sort((a, b) => b.relevanceScore - a.relevanceScore)
    .slice(0, Math.max(1, Math.min(20, limit)));
}
