import { patternMatcher, straight, termMatcher } from './matcher.ts';
import { type ConversationMessage, isOwn } from './text.ts';

// Whoever tells an age under 18 is never written to again, so these rules rather take an adult for a minor than the
// other way round. Numbers that plainly count something else ("16 min away", "9 inches") are no ages.

const tens =
  '1[0-7]|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen|tio|elva|tolv|tretton|fjorton|femton|sexton|sjutton';
const ones = '[1-9]|two|three|four|five|six|seven|eight|nine|två|tre|fyra|fem|sju|åtta|nio';
const alone = String.raw`(?![\p{L}\p{N}_])(?![.,:/-]\d|['"%$€£]|\s*[%$€£])`;

const units = [
  'm|min|mins|minutes?|minuter|h|hrs?|hours?|timm(?:e|ar)|tim|s|sec|seconds?|sek|sekunder|days?|dagar?|weeks?|veck(?:a|or)',
  'months?|månad(?:er)?|inch(?:es)?|tum|cm|mm|meters?|km|miles?|mil|ft|feet|foot|fot|kg|kilos?|lbs?|pounds?|pund|stone|st',
  'percent|procent|dollars?|bucks|usd|eur|kr|kronor|sek|x|times|gånger|and a half|och en halv|blocks?|stops?|beers?|öl|drinks?|shots?|of|out of|av',
  String.raw`(?:years?|yrs?|år)\s+(?:older|younger|sober|into|in|ago|late|ahead|behind|äldre|yngre|sen|sedan|gift)`,
].join('|');
const noUnit = String.raw`(?!\s*-?(?:${units})(?![\p{L}\p{N}_]))`;

const self = String.raw`(?:i'?m|i am|jag är|jag e|ja e|ja är|i(?: just|'ll| will)? turn(?:ed)?|jag fyll(?:er|de))`;
const fillers = String.raw`(?:(?:only|just|actually|like|about|almost|nearly|really|still|turning|bara|typ|ju|faktiskt|nästan|snart|ungefär|fortfarande|väl)\s+)*`;
// A number below ten is told as an age when nothing but the end of the thought follows.
const endOfThought = String.raw`(?=\s*(?:$|[^\p{L}\p{N}_\s'"%$€£:/-]|(?:and|but|so|btw|lol|haha|now|years?|yrs?|yo|och|men|år|bast|nu)(?![\p{L}\p{N}_])))`;
const ownAge = String.raw`${self}\s+${fillers}(?:${tens})${alone}${noUnit}`;
const ownSmallAge = String.raw`${self}\s+${fillers}(?:${ones})${alone}${endOfThought}${noUnit}`;
const number = `(?:${tens}|${ones})`;
const notPassed = String.raw`(?!\s+(?:older|younger|äldre|yngre|sen|sedan))`;
const yearsOld = String.raw`${number}\s*-?\s*(?:yo|y/o|y\.o|yrs?[\s-]*old|years?[\s-]*old|år gammal|åring|årig|bast)${notPassed}`;
// "15 år" is also how long a marriage lasts.
const years = String.raw`(?<!(?:i|för|om|på|efter|varje)\s)${number}\s*år${notPassed}`;
const ownYears = String.raw`(?:^\W*|(?<=(?<!\p{L})(?:är|e)\s))${number}\s*år${notPassed}`;
const underAge = String.raw`under\s*(?:18|eighteen|arton)(?:\s*år)?${alone}${noUnit}`;
const notYet18 = String.raw`(?:almost|nearly|not|not yet|soon|i'll be|i turn|turning|snart|nästan|inte|jag fyller|jag blir)\s+(?:18|eighteen|arton)${alone}${noUnit}`;
const ownWord = String.raw`${self}\s+(?:(?:a|en|ett)\s+)?(?:minor|child|underage|minderårig|underårig|omyndig|barn)`;

const statements = [ownAge, yearsOld, ownYears, underAge, notYet18, ownWord];
const statement = patternMatcher([...statements, ownSmallAge], 'word');
const statementBesideSizes = patternMatcher(statements, 'word');
const mention = patternMatcher(
  [...statements, ownSmallAge, years, 'minor|underage|minderårig|underårig|child|barn'],
  'word',
);

/** Whether a text speaks of an age under 18, whoever's it may be. */
export const speaksOfMinor = (text: string): boolean => mention.test(text);

const others = String.raw`(?:sons?|daughters?|kids?|child|brother|sister|cousin|nephew|niece|dog|cat|car|dotter|söner|döttrar|barn|unge|bror|brorsa|syster|syrra|kusin|hund|katt|bil)`;
const anothersAge = new RegExp(
  String.raw`\b${others}\b[^.!?]{0,20}?\b(?:${yearsOld}|${years})|(?:${yearsOld})[\s-]+${others}\b`,
  'giu',
);
const asksForAge = termMatcher(
  ['how old are you', 'how old r u', 'how old are u', 'your age', 'hur gammal', 'din ålder'],
  'word',
);
/** "im 8" then speaks of inches. */
const asksForSize = termMatcher(
  ['how big', 'how long', 'how large', 'size', 'inches', 'hur stor', 'hur lång', 'hur många cm'],
  'word',
);
const bareAge = new RegExp(String.raw`^\W*(?:${tens}|${ones})\W*$`, 'iu');

/** Whether the fan has told an age under 18, at any time. The messages are in order. */
export function statesMinorAge(messages: readonly ConversationMessage[]): boolean {
  return messages.some((message, index) => {
    if (isOwn(message)) return false;
    const text = straight(message.body).replaceAll(anothersAge, ' ');
    const before = messages[index - 1];
    const question = before && isOwn(before) ? before.body : '';
    if (asksForAge.test(question) && bareAge.test(text)) return true;
    return (asksForSize.test(question) ? statementBesideSizes : statement).test(text);
  });
}
