import { measured } from '../../creator-voice-engine/age.ts';
import { patternMatcher } from '../../creator-voice-engine/matcher.ts';
import { centsOf, writtenNumber } from './amounts.ts';

const wordsForPrices = patternMatcher(
  [
    String.raw`(?<!\d\s*)(?:dollars?|bucks|usd|euros?|kr|kronor)`,
    "(?:for|it's|its|totally) free|gratis|discount|rabatt|half (?:off|price)|halva priset",
  ],
  'word',
);

/** Offers are full of numbers: "24/7", "in 4k", "my 3rd video". Without a currency, only these make one a price. */
const beforePrices = String.raw`(?<!\p{L})(?:for|only|just|costs?|price|pay|för|bara|endast|kostar|priset?|betala)\s+(?:(?:like|only|just|is|är|bara)\s+)?`;
const notOfPrices = String.raw`\s?%|\/|(?:k|st|nd|rd|th|:[ae])(?!\p{L})|\s+(?:left|kvar|whole|hela|out of)(?!\p{L})|\s*-?(?:${measured})(?!\p{L})`;

const numbers = new RegExp(
  String.raw`(${beforePrices})?([$€£]\s?)?(${writtenNumber})(\s*(?:[$€£]|dollars?|bucks|usd|euros?|kr|kronor)(?!\p{L}))?(${notOfPrices})?`,
  'giu',
);

/** Another price than the fan will see, as the text names it; empty without one. It may count its media, one or two. */
export function otherPriceIn(text: string, priceCents: number): string {
  for (const found of text.normalize('NFKC').matchAll(numbers)) {
    const [, word, before = '', number = '', after = '', isOther] = found;
    const cents = centsOf(number);
    const isPrice = before || after || (word && !isOther && cents !== 100 && cents !== 200);
    // Fans pay in dollars.
    const isSame = cents === priceCents && !/[€£]|euro|kr/i.test(before + after);
    if (isPrice && !isSame) return `${before}${number}${after}`;
  }
  return wordsForPrices.find(text);
}
