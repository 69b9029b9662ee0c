import { patternMatcher, straight, termMatcher } from '../../creator-voice-engine/matcher.ts';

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

const number = String.raw`(?<!\d)(\d+(?:[.,]\d{1,2})?)`;
const amount = new RegExp(String.raw`[$€£]\s*${number}|${number}\s*(?:[$€£]|usd\b|dollars?\b)`, 'i');

function budgetOf(text: string): number {
  const [, before, after] = amount.exec(straight(text)) ?? [];
  return Math.round(Number((before ?? after ?? '0').replace(',', '.')) * 100);
}
