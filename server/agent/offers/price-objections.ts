import { patternMatcher, straight, termMatcher } from '../../creator-voice-engine/matcher.ts';
import { centsOf, writtenNumber } from './amounts.ts';

/** How a fan takes the price of an open offer, and what that allows. */
export interface PriceObjections {
  priceObjection: boolean;
  priceObjectionCount: number;
  /** The first doubt is answered with words. */
  priceReassuranceDue: boolean;
  /** The second one, or a named amount, with something cheaper. */
  priceAlternativeDue: boolean;
  /** After that the price is no topic any more. */
  priceObjectionExhausted: boolean;
  /** An amount that the fan named, in its own currency. */
  budgetCents: number;
}

const objections = patternMatcher(
  [
    "can't afford|cannot afford|too expensive|only have|budget|too much",
    'för dyr|har inte råd|bara har|för mycket',
    String.raw`(?:won't|will not|inte)\s+(?:open|unlock|buy|pay|öppna|öppnar|låsa upp|köpa|betala)`,
  ],
  'word',
);
const firm = termMatcher(
  ['definitely not', 'absolutely not', 'never', 'no thanks', 'sluta', 'aldrig', 'nej tack'],
  'word',
);

export function priceObjections(
  sourceBody: string,
  answersToOffer: readonly string[],
  mayAnswer: boolean,
): PriceObjections {
  const priceObjection = objections.test(sourceBody);
  const priceObjectionCount = answersToOffer.filter(objections.test).length;
  const budgetCents = budgetOf(sourceBody);
  const isFirm = priceObjection && firm.test(sourceBody);
  const isOpen = priceObjection && mayAnswer && !isFirm;
  return {
    priceObjection,
    priceObjectionCount,
    priceReassuranceDue: isOpen && priceObjectionCount <= 1 && budgetCents === 0,
    priceAlternativeDue: isOpen && (budgetCents > 0 || priceObjectionCount === 2),
    priceObjectionExhausted: isFirm || priceObjectionCount >= 3,
    budgetCents,
  };
}

const number = String.raw`(?<![\d.,])(${writtenNumber})(k(?!\p{L}))?`;
const amount = new RegExp(
  String.raw`[$€£]\s*${number}|${number}\s*(?:[$€£]|(?:usd|dollars?|bucks)(?!\p{L}))`,
  'iu',
);

function budgetOf(text: string): number {
  const [, before, thousandsBefore, after, thousandsAfter] = amount.exec(straight(text)) ?? [];
  return centsOf(before ?? after ?? '0') * (thousandsBefore || thousandsAfter ? 1000 : 1);
}
