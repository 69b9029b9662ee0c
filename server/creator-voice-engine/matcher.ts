const letter = String.raw`[\p{L}\p{N}_]`;

/** What may stand beside a term for it to count. */
const boundaries = {
  /** The term stands alone: "ass" isn't found in "class". */
  word: [`(?<!${letter})`, `(?!${letter})`],
  /** The term begins a word: "klag" is found in "klagomål". */
  stem: [`(?<!${letter})`, ''],
  /** The term may be part of any word. */
  anywhere: ['', ''],
  /** The term stands between spaces, or before a comma or the end of a sentence. */
  spaced: [String.raw`(?<!\S)`, String.raw`(?![^\s?!.,])`],
} as const;

export type Boundary = keyof typeof boundaries;

export interface Matcher {
  readonly test: (text: string) => boolean;
  readonly count: (text: string) => number;
  /** The first that is there, empty without one. */
  readonly find: (text: string) => string;
}

/** Finds any of the terms, whatever their case. A space in a term stands for any white space. */
export const termMatcher = (terms: readonly string[], boundary: Boundary): Matcher =>
  patternMatcher(
    terms.map((term) =>
      term.replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`).replaceAll(' ', String.raw`\s+`),
    ),
    boundary,
  );

/** The same for rules that need more than plain words. */
export function patternMatcher(patterns: readonly string[], boundary: Boundary): Matcher {
  const [before, after] = boundaries[boundary];
  const expression = new RegExp(`${before}(?:${patterns.join('|')})${after}`, 'giu');
  return {
    test: (text) => straight(text).search(expression) >= 0,
    count: (text) => straight(text).match(expression)?.length ?? 0,
    find: (text) => straight(text).match(expression)?.[0] ?? '',
  };
}

/** Phones write curly apostrophes, the terms have straight ones. */
export const straight = (text: string): string => text.replaceAll(/[‘’ʼ´`]/g, "'");
