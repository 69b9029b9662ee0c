import { unansweredMessages } from '../../shared/unanswered.ts';
import { parseInstant } from '../base/clock.ts';
import { toText } from '../base/values.ts';

/** A message as the rules read it: `outbound` is the creator's own, everything else comes from the fan. */
export interface ConversationMessage {
  direction: string;
  body: string;
  created_at?: string;
}

export const isOwn = ({ direction }: ConversationMessage): boolean =>
  direction === 'outbound' || direction === 'creator';

/** The fan's texts that wait for an answer, the oldest first. */
export const unansweredTexts = (messages: readonly ConversationMessage[]): string[] =>
  unansweredMessages(messages, ({ created_at }) => parseInstant(created_at)).map(({ body }) => body);

/** One line without control characters, cut to a length. Zero and false count as no text. */
export function clean(value: unknown, maxLength = 500): string {
  if (!value) return '';
  return toText(value)
    .replaceAll(/[\u0000-\u001f]/g, ' ')
    .replaceAll(/\s+/g, ' ')
    .trim()
    .slice(0, maxLength);
}

export const tokensOf = (text: string): Set<string> =>
  new Set(text.toLowerCase().match(/[a-zåäö0-9]+/g) ?? []);

export const emojisOf = (text: string): string[] => text.match(/\p{Extended_Pictographic}\ufe0f?/gu) ?? [];

const flirtEmojis = /[😘🥰💕🔥]|\u2764\ufe0f/gu;
export const flirtEmojiCount = (text: string): number => text.match(flirtEmojis)?.length ?? 0;

/** Adds to the count of a key; the map keeps the order of first appearance. */
export const count = <Key>(counts: Map<Key, number>, key: Key, by = 1): void =>
  void counts.set(key, (counts.get(key) ?? 0) + by);

/** The keys with the highest counts; equal ones keep their order. */
export const mostFrequent = <Key>(counts: ReadonlyMap<Key, number>, limit: number): Key[] =>
  [...counts]
    .sort(([, a], [, b]) => b - a)
    .slice(0, limit)
    .map(([key]) => key);
