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
  'months?|månad(?:er)?|inch(?:es)?|tum|cm|mm|meters?|km|miles?|mil|ft|feet|foot|fot|kg|kilos?|lbs?|pounds?|pund',
  'percent|procent|dollars?|bucks|usd|eur|kr|kronor|sek|x|times|gånger|blocks?|stops?|beers?|öl|drinks?|shots?|of|out of|av',
  String.raw`(?:years?|yrs?|år)\s+(?:older|younger|sober|into|in|ago|late|ahead|behind|äldre|yngre|sen|sedan|gift)`,
].join('|');
const noUnit = String.raw`(?!\s*-?(?:${units})(?![\p{L}\p{N}_]))`;

const self = String.raw`(?:i'?m|i am|jag är|jag e|ja e|ja är|i(?: just|'ll| will)? turn(?:ed)?|jag fyll(?:er|de))`;
const fillers = String.raw`(?:(?:only|just|actually|like|about|almost|nearly|really|still|turning|bara|typ|ju|faktiskt|nästan|snart|ungefär|fortfarande|väl)\s+)*`;
// A number below ten is told as an age when nothing but the end of the thought follows.
const endOfThought = String.raw`(?=\s*(?:$|[^\p{L}\p{N}_\s'"%$€£:/-]|(?:and|but|so|btw|lol|haha|now|years?|yrs?|yo|och|men|år|bast|nu)(?![\p{L}\p{N}_])))`;
const ownAge = String.raw`${self}\s+${fillers}(?:(?:${tens})${alone}${noUnit}|(?:${ones})${alone}${endOfThought}${noUnit})`;
const yearsOld = String.raw`(?<!(?:i|för|om|på|efter|varje|in|for|of)\s)(?:${tens}|${ones})\s*-?\s*(?:yo|y/o|y\.o|yrs?[\s-]*old|years?[\s-]*old|år|åring|årig|bast)(?!\s+(?:older|younger|äldre|yngre|sen|sedan))`;
const underAge = String.raw`under\s*(?:18|eighteen|arton)(?:\s*år)?${alone}${noUnit}`;
const ownWord = String.raw`${self}\s+(?:(?:a|en|ett)\s+)?(?:minor|child|underage|minderårig|underårig|omyndig|barn)`;

const statement = patternMatcher([ownAge, yearsOld, underAge, ownWord], 'word');
const anyWord = termMatcher(['minor', 'underage', 'minderårig', 'underårig', 'child', 'barn'], 'word');

/** Whether a text speaks of an age under 18, whoever's it may be. */
export const speaksOfMinor = (text: string): boolean => statement.test(text) || anyWord.test(text);

const others = String.raw`(?:sons?|daughters?|kids?|child|brother|sister|cousin|nephew|niece|dog|cat|car|dotter|söner|döttrar|barn|unge|bror|brorsa|syster|syrra|kusin|hund|katt|bil)`;
const anothersAge = new RegExp(
  String.raw`\b${others}\b[^.!?]{0,20}?\b(?:${yearsOld})|(?:${yearsOld})[\s-]+${others}\b`,
  'giu',
);
const asksForAge = termMatcher(
  ['how old are you', 'how old r u', 'how old are u', 'your age', 'hur gammal', 'din ålder'],
  'word',
);
const bareAge = new RegExp(String.raw`^\W*(?:${tens}|${ones})\W*$`, 'iu');

/** Whether the fan has told an age under 18, at any time. The messages are in order. */
export function statesMinorAge(messages: readonly ConversationMessage[]): boolean {
  return messages.some((message, index) => {
    if (isOwn(message)) return false;
    const text = straight(message.body);
    if (statement.test(text.replaceAll(anothersAge, ' '))) return true;
    const before = messages[index - 1];
    return before !== undefined && isOwn(before) && asksForAge.test(before.body) && bareAge.test(text);
  });
}
