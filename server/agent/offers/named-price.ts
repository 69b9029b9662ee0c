import { measured } from '../../creator-voice-engine/age.ts';
import { patternMatcher } from '../../creator-voice-engine/matcher.ts';

const wordsForPrices = patternMatcher(
  [
    String.raw`(?<!\d\s*)(?:dollars?|bucks|usd|euros?|kr|kronor)`,
    "(?:for|it's|its|totally) free|gratis|discount|rabatt|half (?:off|price)|halva priset",
  ],
  'word',
);

const numbers = new RegExp(
  String.raw`([$€£]\s?)?(\d{1,3}(?:,\d{3})+(?:\.\d{1,2})?(?!\d)|\d+(?:[.,]\d{1,2}(?!\d))?)(\s*(?:[$€£]|dollars?|bucks|usd|euros?|kr|kronor)(?!\p{L}))?(\s*-?(?:${measured})(?!\p{L}))?`,
  'giu',
);

/** Another price than the fan will see, as the text names it; empty without one. It may count its media, one or two. */
export function otherPriceIn(text: string, priceCents: number): string {
  for (const [, before = '', number = '', after = '', unit] of text.normalize('NFKC').matchAll(numbers)) {
    const cents = Math.round(Number(number.replace(/,(?=\d{3})/g, '').replace(',', '.')) * 100);
    const isCount = !before && !after && (unit || cents === 100 || cents === 200);
    // Fans pay in dollars.
    const isSame = cents === priceCents && !/[€£]|euro|kr/i.test(before + after);
    if (!isSame && !isCount) return `${before}${number}${after}`;
  }
  return wordsForPrices.find(text);
}
