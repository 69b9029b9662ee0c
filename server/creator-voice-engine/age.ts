import { patternMatcher, straight } from './matcher.ts';
import { type ConversationMessage, isOwn } from './text.ts';

// Whoever tells an age under 18 is never written to again, so these rules rather take an adult for a minor than the
// other way round. Numbers that plainly count something else ("16 min away", "9 inches") are no ages. What may be an
// age, or somebody else's, is left to a person.

const tens =
  '(?:1[0-7](?:[.,]5|f|y)?|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen|tio|elva|tolv|tretton|fjorton|femton|sexton|sjutton)';
const ones = '(?:[1-9]|two|three|four|five|six|seven|eight|nine|två|tre|fyra|fem|sju|åtta|nio)';
const alone = String.raw`(?![\p{L}\p{N}_])(?![.,:/-]\d|['"%$€£]|\s*[%$€£])`;

const units = [
  'm|min|mins|minutes?|minuter|h|hrs?|hours?|timm(?:e|ar)|tim|s|sec|seconds?|sek|sekunder|days?|dagar?|weeks?|veck(?:a|or)',
  'months?|månad(?:er)?|inch(?:es)?|tum|cm|mm|meters?|km|miles?|mil|ft|feet|foot|fot|kg|kilos?|lbs?|pounds?|pund|stone|st',
  'percent|procent|dollars?|bucks|usd|eur|kr|kronor|sek|x|times|gånger|blocks?|stops?|beers?|öl|drinks?|shots?|of|out of|av',
  'degrees|grader|(?:and a half|och en halv) (?:inch(?:es)?|tum|cm)',
  String.raw`(?:years?|yrs?|år)\s+(?:older|younger|sober|into|in|ago|late|ahead|behind|äldre|yngre|sen|sedan|gift)`,
].join('|');
const noUnit = String.raw`(?!\s*-?(?:${units})(?![\p{L}\p{N}_]))`;
const eighteen = String.raw`(?:18|eighteen|arton)(?:\s*år)?${alone}${noUnit}`;

const am = String.raw`(?:i'?m|i m|i am|iam|ima|i be|jag är|jag e|jag ä|ja är|ja e|ja ä)`;
const self = String.raw`(?:${am}|we'?re both|vi är båda|(?:my|min) (?:age|ålder)(?: is| är)?|(?:age|ålder)(?=:)|i(?: just|'ll| will)? turn(?:ed)?|jag (?:fyll(?:er|de)|blir))`;
const fillers = String.raw`(?:(?:only|just|actually|like|about|almost|nearly|really|still|turning|literally|legit|honestly|kinda|basically|technically|sorry|sadly|both|sweet|an? (?:boy|girl|guy|male|female)|bara|typ|ju|faktiskt|nästan|snart|ungefär|fortfarande|väl|fan|egentligen|tyvärr|en (?:kille|tjej|pojke|flicka))[\s,]+)*`;
// A number below ten is told as an age when nothing but the end of the thought follows.
const endOfThought = String.raw`(?=\s*(?:$|[^\p{L}\p{N}_\s'"%$€£:/-]|(?:and|but|so|btw|lol|haha|now|years?|yrs?|yo|och|men|år|bast|nu)(?![\p{L}\p{N}_])))`;
const ownAge = String.raw`${self}[\s:]*${fillers}${tens}${alone}${noUnit}`;
const ownSmallAge = String.raw`${self}[\s:]*${fillers}${ones}${alone}${endOfThought}${noUnit}`;
const number = `(?:${tens}|${ones})`;
const notPassed = String.raw`(?!\s+(?:older|younger|äldre|yngre|sen|sedan))`;
const yearsOld = String.raw`(?<!(?:in|for|of)\s)${number}\s*-?\s*(?:yo|y/o|y\.o|y(?:ea)?r?s?[\s-]*old|år gammal|åring|årig|bast)${notPassed}`;
// "15 år" is also how long a marriage lasts.
const years = String.raw`(?<!(?:i|för|om|på|efter|varje)\s)${number}\s*år${notPassed}`;
const ownYears = String.raw`(?:^\W*|(?<=(?<!\p{L})(?:är|e)\s))${number}\s*år${notPassed}`;
const underAge = String.raw`(?<!(?:not|never|you|u|inte|aldrig|du)\s)(?:under|below|younger than|yngre än)\s*${eighteen}`;
const notYet = [
  String.raw`(?:not|inte|ej)\s+(?:yet|quite|fyllt|riktigt)\s+${eighteen}`,
  String.raw`(?:not|inte|ej)\s+${eighteen}\s+(?:yet|än|ännu)`,
  String.raw`${am}\s+(?:almost|nearly|turning|soon|snart|nästan)\s+${eighteen}`,
  String.raw`(?:i|i'll|i will|gonna|going to|about to)\s+(?:be|turn)\s+${eighteen}|jag (?:blir|fyller)\s+${eighteen}`,
  String.raw`^\W*(?:turning|almost|snart|nästan)\s+${eighteen}`,
];
const birthday = String.raw`(?:it'?s|was|just had) my ${tens}th birthday|my (?:${tens}|18)th birthday (?:is|today|tomorrow|soon|next|this|coming)`;
const school = [
  String.raw`${am} (?:still )?in (?:the )?(?:\d\d?th grade|(?:six|seven|eigh|nin|ten|eleven)th grade|middle school|junior high|high ?school)`,
  'i (?:still )?go to (?:middle|high) ?school',
  '(?:jag|^) ?går (?:i|på) (?:mellanstadiet|högstadiet|femman|sexan|sjuan|åttan|nian|[4-9]:?an)',
];
const ownWord = String.raw`${am}\s+(?:(?:a|en|ett)\s+)?(?:minor|child|under ?age|minderårig|underårig|omyndig|barn)`;
const introduction = String.raw`^\W*(?:1[0-7] ?f|1[0-7] ?m here|[fm] ?1[0-7](?=\W*$)|just turned ${tens}|(?:age|ålder) ${tens}|${tens}\W+(?:you|u|du)(?=\W*$)|(?:är|e) (?:bara )?${tens}(?=[\s.!]*$))${alone}`;

const statements = [
  ownAge,
  yearsOld,
  ownYears,
  underAge,
  ...notYet,
  birthday,
  ...school,
  ownWord,
  introduction,
];
const statement = patternMatcher([...statements, ownSmallAge], 'word');
/** "im 8" speaks of inches when that was the question. */
const statementBesideSizes = patternMatcher(statements, 'word');
const mention = patternMatcher(
  [
    years,
    'minor|under ?age|pre-?teen|minderårig|underårig|omyndig|child|barn',
    String.raw`${am} (?:just |still |bara )?(?:an? |en )?(?:teen|teenager|kid|school ?(?:girl|boy)|tonåring)`,
    String.raw`${am} (?:not|inte) (?:${eighteen}|an adult|old enough|vuxen|gammal nog)|${am} (?:too young|för ung)`,
    String.raw`(?:not|inte) ${eighteen}|lied about my age|ljög om min ålder|${tens} (?:here|här)`,
    String.raw`(?:she|he|you|u)(?:'?re|'?s| are| is| r) (?:only )?${tens}${alone}${noUnit}`,
    String.raw`(?:hon|han|du) (?:är|e) (?:bara )?${tens}${alone}${noUnit}`,
  ],
  'word',
);

/** Numbers in other scripts, or between marks, are read as plain ones: "*16*", "１６". */
const plain = (text: string): string =>
  straight(text.replaceAll('½', ''))
    .normalize('NFKC')
    .replaceAll(/[\ufe0f\u20e3]/g, '')
    .replaceAll(/(?<![\p{L}\p{N}])["'*_~(-]+(\p{L}+|\d+)["'*_~)-]+(?![\p{L}\p{N}])/gu, ' $1 ');

/** Whether a text speaks of an age under 18, whoever's it may be. */
export function speaksOfMinor(message: string): boolean {
  const text = plain(message);
  return statement.test(text) || mention.test(text);
}

const others = String.raw`(?:sons?|daughters?|kids?|child|brother|sister|cousin|nephew|niece|dog|cat|car|dotter|söner|döttrar|barn|unge|bror|brorsa|syster|syrra|kusin|hund|katt|bil)`;
const anothersAge = new RegExp(
  String.raw`\b${others}\b[^.!?]{0,20}?\b(?:${yearsOld}|${years})|(?:${yearsOld})[\s-]+${others}\b`,
  'giu',
);

const asksForAge = patternMatcher(
  [String.raw`how old|(?:your|ur|what) age|hur gammal|din ålder|^\W*(?:age|ålder)(?=\W*$)`],
  'word',
);
const asksForAdult = patternMatcher(
  [
    String.raw`(?:are|r) (?:you|u) (?:\w+ )?(?:18|eighteen)|(?:you|u) (?:are |r )?(?:over|at least) (?:18|eighteen)`,
    String.raw`(?:är du|har du fyllt) (?:\p{L}+ )?(?:18|arton)|(?:you|u|du) 18|18 ?\+`,
    '(?:are|r) (?:you|u) (?:\\w+ )?(?:an adult|of age|legal)|är du (?:vuxen|myndig)',
  ],
  'word',
);
const asksForSize = patternMatcher(
  ['how (?:big|long|large)|size|inches|hur (?:stor|lång)|hur många cm'],
  'word',
);
const told = new RegExp(
  String.raw`^\D*?(?<![\p{L}\p{N}_])(?:${tens}${alone}|${ones}${alone}${endOfThought})${noUnit}(?!\D*(?:1[89]|[2-9]\d))`,
  'iu',
);
const denies =
  /^\W*(?:no|nope|nah|not yet|not really|soon|almost|nej|nä|nää|inte än|snart|nästan)(?![\p{L}\p{N}])(?!.*(?:1[89]|[2-9]\d))/iu;
const ownYear =
  /(?:^\W*|i was |i'?m |jag är |jag e )(?:born|född)\s+(?:in |i |år )?(?:\p{L}+ )?(?:(20\d\d)|['-](\d\d))(?!\d)/iu;

const noQuestion = { age: false, adult: false, size: false };

/** Whether the fan has told an age under 18, at any time. The messages are in order. */
export function statesMinorAge(
  messages: readonly (ConversationMessage & { created_at?: string })[],
): boolean {
  // What the creator has asked and the fan hasn't answered yet.
  let question = noQuestion;
  let fanSpoke = false;
  return messages.some((message) => {
    const text = plain(message.body);
    if (isOwn(message)) {
      const asked = {
        age: asksForAge.test(text),
        adult: asksForAdult.test(text),
        size: asksForSize.test(text),
      };
      if (asked.age || asked.adult || asked.size || (fanSpoke && text.includes('?'))) question = asked;
      fanSpoke = false;
      return false;
    }
    fanSpoke = true;
    if ((question.size ? statementBesideSizes : statement).test(text.replaceAll(anothersAge, ' ')))
      return true;
    if ((question.age || question.adult) && told.test(text)) return true;
    if (question.adult && denies.test(text)) return true;
    if (/\d\d/.test(text)) question = noQuestion;
    return isBornTooLate(text, message.created_at);
  });
}

function isBornTooLate(text: string, writtenAt = ''): boolean {
  const [, year, short] = ownYear.exec(text) ?? [];
  const written = Number(writtenAt.slice(0, 4));
  const born = Number(year ?? 2000 + Number(short));
  return born <= written && written - born <= 18;
}
