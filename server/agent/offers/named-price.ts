import { patternMatcher } from '../../creator-voice-engine/matcher.ts';

const wordsForPrices = patternMatcher(
  [
    String.raw`(?<!\d\s*)(?:dollars?|bucks|usd|euros?|kr|kronor)`,
    "(?:for|it's|its|totally) free|gratis|discount|rabatt|half (?:off|price)|halva priset",
  ],
  'word',
);

/** Another price than the fan will see, as the text names it; empty without one. It may count its media, one or two. */
export function otherPriceIn(text: string, priceCents: number): string {
  const numbers = text.normalize('NFKC').matchAll(/[$€£]?\s?(\d+(?:[.,]\d{1,2}(?!\d))?)/g);
  for (const [named, number] of numbers) {
    const cents = Math.round(Number(number!.replace(',', '.')) * 100);
    if (cents !== priceCents && cents !== 100 && cents !== 200) return named.trim();
  }
  return wordsForPrices.find(text);
}
