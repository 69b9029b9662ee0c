import { patternMatcher, termMatcher } from '../../creator-voice-engine/matcher.ts';

const refusals = termMatcher(
  [
    ...['no', 'nope', 'stop', 'leave me alone', 'do not send', "don't send", 'not interested'],
    ...['nej', 'sluta', 'låt mig vara', 'inte intresserad'],
  ],
  'word',
);

/** Whether a message holds any word that speaks against an offer. */
export const refuses = (text: string): boolean => refusals.test(text);

const stops = patternMatcher(
  [
    String.raw`(?<!(?:don't|dont|never|can't|cant|not|non)[\s-]+)stop`,
    "leave me alone|do not send|don't send|dont send|not interested|no more (?:offers|ppvs?|videos|pics)",
    String.raw`sluta(?!\s+(?:inte|aldrig))`,
    'låt mig vara|inte intresserad|skicka inte|inga fler (?:erbjudanden|videor|bilder)',
  ],
  'word',
);
const buysAgain = termMatcher(
  [
    ...['price', 'cost', 'how much', 'buy', 'buying', 'bought', 'purchase', 'unlock', 'unlocked', 'ppv'],
    ...['video', 'videos', 'vid', 'pics', 'content', 'send me'],
    ...['pris', 'kostar', 'hur mycket', 'köp', 'köpa', 'köper', 'köpte', 'öppna', 'låsa upp'],
    ...['videor', 'bilder', 'innehåll', 'skicka'],
  ],
  'word',
);
const negation = termMatcher(
  ['no', 'not', "don't", 'dont', 'never', 'nej', 'inte', 'aldrig', 'inga'],
  'word',
);

/** Whether the fan asked to be left alone with offers and hasn't spoken of buying since. Newest message last. */
export function declinesOffers(fanMessages: readonly string[]): boolean {
  const decisive = fanMessages.findLast(
    (text) => stops.test(text) || (buysAgain.test(text) && !negation.test(text)),
  );
  return decisive !== undefined && stops.test(decisive);
}

const plainNo = /^\W*(?:no|nope|nej|nä|nah)(?:\W+(?:thanks|thank you|thx|tack))?\W*$/i;

/** Whether the message is a refusal and nothing else. A person decides whether there is anything to answer. */
export const isPlainRefusal = (text: string): boolean => plainNo.test(text) || stops.test(text);
