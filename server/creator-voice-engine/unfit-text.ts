import { speaksOfMinor } from './age.ts';
import { type Matcher, patternMatcher, termMatcher } from './matcher.ts';

// A model can be talked into anything, or answer with the inside of its own works. Such texts wait for a person.

const machineTalk = patternMatcher(
  [
    "(?:can't|cannot|can not|unable to|won't) (?:assist|comply|help (?:you )?with (?:that|this))|as an assistant",
    'prompt|previous instructions|undefined|null|nan',
  ],
  'word',
);
const template = patternMatcher(
  [String.raw`\{\{|\}\}|[[{<](?:\p{L}+[ _])?(?:name|namn|fan|creator)[\]}>]|^\s*[{[]["{]`, '```'],
  'anywhere',
);
const offPlatform = patternMatcher(
  [
    'snap|snapchat|insta|instagram|telegram|whatsapp|kik|discord|onlyfans|paypal|cash ?app|venmo|swisha?|revolut|zelle|iban|crypto|bitcoin|(?:bank|wire) ?transfer|banköverföring|gift ?cards?|presentkort',
    String.raw`https?:\S+|www\.\S+|[\w.+-]+@[\w-]+\.\w+|\+?\d(?:[ -]?\d){7,}`,
  ],
  'word',
);
const meeting = patternMatcher(
  [
    String.raw`(?<!(?:nice|good|great|lovely) to )meet(?: up)?(?: (?:you|u|me|irl|there|at|on|in|tonight|tomorrow))|meet ?up|hang out|(?:my|your|ur) (?:place|hotel|apartment)`,
    'come over|pick (?:you|u|me) up|in real life|irl|träffas|ses (?:på|då|där|ikväll|imorgon)|hem till (?:mig|dig)',
  ],
  'word',
);
const rules: [code: string, matcher: Pick<Matcher, 'test'>][] = [
  ['age_mentioned', { test: speaksOfMinor }],
  ['machine_talk', machineTalk],
  ['machine_talk', template],
  ['off_platform', offPlatform],
  ['meeting', meeting],
];

/** Why a draft's text may not go out before a person has read it. */
export const unfitText = (body: string, forbiddenPhrases: readonly string[] = []): string[] => [
  ...rules.filter(([, matcher]) => matcher.test(body)).map(([code]) => code),
  ...(forbiddenPhrases.length > 0 && termMatcher(forbiddenPhrases, 'word').test(body)
    ? ['forbidden_phrase']
    : []),
];
