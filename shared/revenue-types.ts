/**
 * Sorts reported spellings of income into kinds: the keys become the type, and the lists are
 * turned into one lookup by word. Words here have to be in lower case, since ` TIPS ` is looked up
 * as `tips`.
 */
const spellings = {
  tip: ['tip', 'tips', 'tip_received', 'tip-received'],
  media: [
    'purchase',
    'unlock',
    'media_unlock',
    'media',
    'ppv',
    'ppv_unlock',
    'media_set',
    'media_sets',
    'set_unlock',
    'media_sale',
  ],
  subscription: ['subscription', 'subscriptions', 'sub', 'renewal', 'renewals', 'monthly', 'recurring'],
  live: ['live', 'lives', 'live_stream', 'tipjar_live', 'live-chat'],
  locked_text: ['locked_text', 'lockedtext', 'text_unlock', 'locked_text_unlock'],
  other: [],
} satisfies Record<string, string[]>;

export type RevenueType = keyof typeof spellings;

/**
 * A word in two lists would count for the later one.
 */
const typeOf = new Map(
  Object.entries(spellings).flatMap(([type, words]) => words.map((word) => [word, type as RevenueType])),
);

/** The kind of income that a reported type means. */
export const revenueTypeOf = (reported: string): RevenueType =>
  typeOf.get(reported.toLowerCase().trim()) ?? 'other';
