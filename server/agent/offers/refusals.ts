import { patternMatcher, termMatcher } from '../../creator-voice-engine/matcher.ts';

const refusals = patternMatcher(
  [
    "no|nope|stop|leave me alone|do not send|don't send|not interested",
    'nej|sluta|låt mig vara|inte intresserad',
    // "Buy" in these is no sign of buying.
    String.raw`(?:do not|dont|don't|never|not) (?:\p{L}+ ){0,2}buy|vill inte (?:ha|köpa)|aldrig köpa`,
  ],
  'word',
);

/** Whether a message holds any word that speaks against an offer. */
export const refuses = (text: string): boolean => refusals.test(text);

const notAsked = String.raw`(?!\W*\?)`;
const stops = patternMatcher(
  [
    String.raw`(?<!(?:don't|dont|never|can't|cant|not|non|want (?:you|u|this) to)[\s-]+)(?:stop|quit)|unsubscribe`,
    "leave me alone|do not send|don't send|dont send|not interested",
    String.raw`(?:no|enough) (?:\p{L}+ ){0,2}(?:offers|ppvs?)${notAsked}|no more (?:videos?|pics|paid)${notAsked}`,
    String.raw`(?:do not|dont|don't) (?:want|need) (?:(?:any|more|your|these) ){1,2}(?:offers|ppvs?|videos?|pics|paid)`,
    String.raw`(?:do not|dont|don't) (?:want to|wanna) buy (?:any\p{L}*|more|stuff)`,
    String.raw`(?<!(?:kan|vill)\s+inte\s+)sluta(?!\s+(?:inte|aldrig))|tjata inte|ej intresserad|inte intresserad`,
    'låt mig va(?:ra)?|lämna mig i ?fred|skicka (?:inte|inget|inga)',
    String.raw`inga (?:fler |mer )?(?:erbjudanden|videor|videos|bilder)${notAsked}`,
    'vill inte (?:ha|köpa) (?:fler|mer|något|nåt|några|dina)',
  ],
  'word',
);
const goods = '(?:videos?|vids?|pics?|content|ppvs?|sets?|video|videor|filmer|film|bilder|innehåll|nytt)';
/** The fan speaks of buying themselves. That videos or purchases are mentioned isn't enough. */
const buysAgain = patternMatcher(
  [
    "price|how much|what does (?:it|that) cost|pris|vad kostar|hur mycket|i'?ll take|jag tar",
    String.raw`(?:i|i'd|id|i'll|ill|wanna|to|gonna|lemme|me) (?:\p{L}+ ){0,2}(?:buy|unlock|purchase|order)`,
    String.raw`(?:can i|could i|let me|i want|i wanna|i'd like|i need) (?:\p{L}+ ){0,4}${goods}`,
    String.raw`(?:any|new|another) (?:\p{L}+ ){0,3}${goods}(?=\W*$)|(?:^\W*|you |u )(?:got|have) (?:\p{L}+ ){0,3}${goods}|(?<!(?:you|u) )send me`,
    String.raw`(?:vill|kan|får|ska) (?:\p{L}+ ){0,3}(?:köpa|öppna|låsa upp)|köper (?:den|det|gärna|en|ett)`,
    String.raw`har du (?:\p{L}+ ){0,3}${goods}|skicka (?:mig|en|den|gärna|mer|fler|din|dina)`,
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
