/*
 * Guesses Swedish or English from letters and a few common words, and answers "unknown" when
 * neither shows.
 */
import { termMatcher } from './matcher.ts';
import { clean } from './text.ts';

export type MessageLanguage = 'sv' | 'en' | 'unknown';

const swedish = termMatcher(
  ['och', 'att', 'inte', 'vad', 'hur', 'hej', 'hjärtat', 'också', 'jag', 'dig', 'du'],
  'word',
);
const english = termMatcher(
  ['the', 'and', 'you', 'what', 'how', 'hey', 'baby', 'love', 'your', 'with'],
  'word',
);

export function detectMessageLanguage(text: unknown = ''): MessageLanguage {
  const message = clean(text, 2000);
  // Swedish is tested first, so a mixed text such as "hej baby" gives "sv"; one å, ä or ö is
  // enough.
  if (/[åäö]/i.test(message) || swedish.test(message)) return 'sv';
  return english.test(message) ? 'en' : 'unknown';
}
