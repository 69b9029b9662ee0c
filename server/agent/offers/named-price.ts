import { patternMatcher } from '../../creator-voice-engine/matcher.ts';

const wordsForPrices = patternMatcher(
  [
    String.raw`(?<!\d\s*)(?:dollars?|bucks|usd|euros?|kr|kronor)`,
    "(?:for|it's|its|totally) free|gratis|discount|rabatt|half (?:off|price)|halva priset",
  ],
  'word',
);

/** Whether an offer's text names another price than the fan will see. It may count its media, one or two. */
export function namesOtherPrice(text: string, priceCents: number): boolean {
  const numbers = [...text.normalize('NFKC').matchAll(/\d+(?:[.,]\d{1,2}(?!\d))?/g)];
  return (
    wordsForPrices.test(text) ||
    numbers.some(([number]) => {
      const cents = Math.round(Number(number.replace(',', '.')) * 100);
      return cents !== priceCents && cents !== 100 && cents !== 200;
    })
  );
}
