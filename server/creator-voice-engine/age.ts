import { patternMatcher, straight } from './matcher.ts';
import { not, notYetOfAge } from './not-of-age.ts';
import { type ConversationMessage, isOwn } from './text.ts';

// Two rules. Who plainly says of themselves that they are under 18 is never written to again. A bare number that could
// be such an age, or a school year, proves nothing, but a person looks before anyone answers. What else there is to
// notice is for the model that reads the chat: more words here never caught the next fan's.

const number =
  '(?:1[0-7]|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen|tio|elva|tolv|tretton|fjorton|femton|sexton|sjutton)';
const small = '(?:[1-9]|one|two|three|four|five|six|seven|eight|nine|ett|två|tre|fyra|fem|sex|sju|åtta|nio)';
const eighteen = '(?:18|eighteen|arton)';
const yearsOld = String.raw`\s*-?\s*(?:yo|y/o|y(?:ea)?rs?[\s-]olds?|år gammal|bast)`;

/** What follows a number that is no price. */
export const measured =
  'min\\p{L}*|sec\\p{L}*|sek\\p{L}*|h|hrs?|hours?|timm\\p{L}+|days?|dagar|weeks?|veckor|months?|månader|am|pm|inch\\p{L}*|feet|ft|cm|km|mil\\p{L}*|kg|kilo|stone|x|times|gånger|degrees|grader|sets|reps|videos|vids|videor|pics|bilder|posts|(?:of (?:your|ur)|av dina)|(?:years?|yrs?|år) (?:ago|until|till?|since|sedan|sen|kvar|left)';
const counted = `${measured}|percent|procent|usd|dollars?|bucks|kr|kronor`;
/** Neither a part of a larger number nor an amount of something. */
const alone = String.raw`(?!\p{L}|\p{N}|[.,:/-]\d|\s*[%$€£"]|'\d|\s*-?(?:${counted})(?!\p{L}))`;
/** "I'm 16 stops away", "10 to 15 min", "like I'm 16 again": nearly all that can be counted has a plural. */
const noPlural = String.raw`(?!\s+(?:\p{L}{3,}(?:s|er|ar|or)|of|out|on|av|again|igen|år (?:äldre|yngre)|(?:or|to|eller|till) \d+)(?!\p{L}))`;

const self = String.raw`(?:i'?m|i am|jag är|jag e|ja e)\s+(?:(?:\p{L}+ly|just|still|like|ju|bara|faktiskt|typ|fortfarande)\s+){0,2}`;
const selfAs = `${self}(?:an? |en )?`;
const told = patternMatcher(
  [
    `(?<!feels? like )${self}${number}${alone}${noPlural}`,
    `${selfAs}(?:${number}|${small})${yearsOld}`,
    String.raw`${selfAs}(?:minor|under ?age|minderårig|underårig|omyndig|(?:under|below)\s+${eighteen})`,
  ],
  'word',
);

/** Times of day, payments and spans are in every other chat. */
const timeOrMoney = [
  String.raw`(?:kl|klockan|(?:back|home|gets? off|leave|there|meeting|see (?:you|u)|ses|slutar?|börjar?|jobbar?|hemma|tillbaka)\s+(?:\p{L}+\s+)?(?:at|in|until|till?|around|by|after|vid|om|runt|efter))\s+`,
  String.raw`(?:pay|paid|tip|tipped|costs?|betalar?|kostar)\s+(?:(?:you|u|like|only|just|dig|bara)\s+)?`,
  String.raw`for\s+(?=\S+ (?:years|yrs)(?! old))|i\s+(?=\S+ år(?! gam))`,
].join('|');

const mention = patternMatcher(
  [
    String.raw`(?=${number})(?<![$€£]\s*|\d[.,:/-]|(?<!\p{L})(?:${timeOrMoney}))${number}(?:yo?|f|m)?${alone}`,
    String.raw`(?:${number}|${small})${yearsOld}|1[0-8](?:th b(?:irth)?-?day|-?årsdag)|${self}${small}${alone}${noPlural}`,
    ...notYetOfAge,
    // Who isn't 18 yet.
    String.raw`(?:${not}|under|until|till?|before|almost|nearly|soon|turn|turning|be|innan|tills|snart|nästan|fyller|blir)\s+(?:\p{L}+\s+){0,2}${eighteen}${alone}(?!\s+(?!years)\p{L}{3,}s(?!\p{L}))`,
    String.raw`${eighteen}\s+(?:soon|next|in|tomorrow|snart|om|i|imorgon)`,
    String.raw`(?:born|född)[^\d.!?]{0,12}(?:20)?(?:0[89]|[1-3]\d)(?!\d)`,
    String.raw`(?:\d+(?:st|nd|rd|th)|sixth|seventh|eighth|ninth|tenth|eleventh) grade|(?:middle|high) ?school|årskurs|högstadiet|gymnasiet|går i (?:femman|sexan|sjuan|åttan|nian|ettan|tvåan|trean)`,
    'minor|under ?aged?|teen|teenager|child|minderårig|underårig|omyndig|tonåring|barn',
  ],
  'word',
);

/** Numbers in other scripts, or between marks, are read as plain ones: "*16*", "１６". */
const plain = (text: string): string =>
  straight(text)
    .normalize('NFKC')
    .replaceAll(/(\p{L})\1{2,}/gu, '$1$1')
    .replaceAll(/(?<![\p{L}\p{N}'])[Il|](?=[0-7](?![\p{L}\p{N}]))/gu, '1')
    .replaceAll(/["*_~()\s\ufe0f\u20e3]+/g, ' ');

/** The text, and what it says where digits stand for letters: "s1xteen", "l3gal". */
function readings(text: string): string[] {
  const written = plain(text);
  const disguised = /(?<![\p{L}\p{N}])(?=\p{N}*\p{L})\p{L}*\p{N}[\p{L}\p{N}]*/gu;
  const spelt = written.replaceAll(disguised, (word) =>
    word.replaceAll(/[013457]/g, (digit) => lettersOf[digit]!),
  );
  return spelt === written ? [written] : [written, spelt];
}
const lettersOf: Record<string, string> = { 0: 'o', 1: 'i', 3: 'e', 4: 'a', 5: 's', 7: 't' };

/** Whether a text may speak of an age under 18, whoever's it is. */
export const speaksOfMinor = (message: string): boolean => readings(message).some(mention.test);

/** Whether the fan has plainly told an age under 18, at any time. */
export const statesMinorAge = (messages: readonly ConversationMessage[]): boolean =>
  messages.some((message) => !isOwn(message) && readings(message.body).some(told.test));

const asksForAge = patternMatcher(
  [`how old|hur gammal|(?:your|ur) age|din ålder|(?:you|u|du) (?:\\p{L}+ )?${eighteen}`],
  'word',
);

/** Whether the creator has asked for the fan's age and the answers name no grown-up's. */
export const leavesAgeOpen = (question: string, answers: readonly string[]): boolean =>
  asksForAge.test(question) && !answers.some((answer) => /(?<!\d)(?:1[89]|[2-9]\d)(?!\d)/.test(answer));
