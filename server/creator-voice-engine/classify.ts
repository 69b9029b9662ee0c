/*
 * Turns one fan message and the chat before it into a flat record of language, tone, intent, stage
 * and risk. Word lists become matchers once, at load; the classifier runs them to get booleans,
 * and ordered case lists then pick one value per field. Complaints, despair, identity questions
 * and signs of a minor are sought in the fan texts still unanswered, while buying, refusing and
 * flirting are read from the current message alone. The matchers keep no position between calls,
 * so they can be shared.
 */
import { leavesAgeOpen, speaksOfMinor, statesMinorAge } from './age.ts';
import { detectMessageLanguage, type MessageLanguage } from './language.ts';
import { patternMatcher, termMatcher } from './matcher.ts';
import { asksWhoWrites } from './own-nature.ts';
import { clean, type ConversationMessage, flirtEmojiCount, isOwn, unansweredTexts } from './text.ts';

/** The reading of one fan message. It travels to the cloud and into the generation log as it stands. */
export interface ConversationClassification {
  language: MessageLanguage;
  tone: 'upset' | 'resistant' | 'explicit' | 'flirty' | 'curious' | 'casual';
  intent:
    | 'age_risk'
    | 'complaint'
    | 'identity'
    | 'custom_request'
    | 'refusal'
    | 'buying'
    | 'flirt'
    | 'conversation';
  relationshipStage: 'new' | 'sales_ready' | 'warming' | 'established';
  riskLevel: 'critical' | 'high' | 'low';
  ageRisk: boolean;
  explicitUnderage: boolean;
  customRequest: boolean;
  offPlatformRequest: boolean;
  refusal: boolean;
  buying: boolean;
}

const refusals = termMatcher(
  [
    ...['no', 'nope', 'stop', "don't", 'cant afford', "can't afford", 'too expensive'],
    ...['nej', 'sluta', 'vill inte', 'har inte råd', 'för dyr'],
  ],
  'word',
);
/**
 * The guards around "support" and "complain" keep friendly uses out: "support you", "your support"
 * and "can't complain" don't match, while "contact support" does.
 */
const complaints = patternMatcher(
  [
    String.raw`report(?:s|ed|ing)?|(?<!(?:your|ur)\s+)support(?!\s+(?:you|u|ur|your|her|a|an|this|such)(?!\p{L}))|angry|furious|lawyer|(?:call|go to|tell)(?:ing)? the police|sue (?:you|u)|lied to me`,
    String.raw`(?<!(?:can'?t|cannot|can not|no|not)\s+)complain\p{L}*`,
    'charged? ?back|charged (?:\\w+ )?twice|ripp?(?:ed)?(?: me)?[ -]?off|money back|(?:call|contact)(?:ing)? my bank',
    "(?:never|didn't|didnt|haven't) (?:get|got|gotten|receive|received) (?:it|my|the|what|any)|got nothing",
    '(?:är|blir) arg|skitarg|förbannad|polisen|advokat|kundtjänst|(?:ringer|kontaktar) (?:min )?bank(?:en)?',
    'pengar(?:na)? tillbaka|tillbaka (?:mina )?pengar(?:na)?|blåst(?:e)? mig|fick (?:aldrig|inte) (?:det|min|mina|videon|videorna|bilderna)|betalat men',
  ],
  'word',
);
/**
 * A stem may run on but not start inside a word: "scam" finds "scammed", and "klag" doesn't find
 * "beklagar". For the same reason "överklag" and "polisanmäl" need entries of their own beside
 * "klag" and "anmäl".
 */
const complaintStems = termMatcher(
  [
    ...['scam', 'refund', 'chargeback', 'fraud', 'disput'],
    ...['återbetal', 'anmäl', 'polisanmäl', 'klag', 'överklag', 'reklamera', 'reklamation'],
    ...['lura', 'bedräg', 'bedrag', 'bluff'],
  ],
  'stem',
);
/** Plain words only. A model hears the rest. */
const despair = patternMatcher(
  [
    'suicid\\p{L}+|(?:kill|hurt|harm|cut)(?:t?ing)? (?:myself|my self)|end(?:ed|ing)? (?:my life|it all)|(?:off|was) dead',
    "(?:want to|wanna|going to|ready to|just) (?:die|end it)|better off without me|(?:don't|dont|do not) (?:want to|wanna) (?:live|be alive|be here)",
    "(?:can't|cant|cannot) (?:go on|take it anymore)|no reason to live|självmord\\p{L}*|ta livet av mig|ta mitt liv|vill (?:bara )?dö",
    'skadar? mig(?: själv)?|skär(?:a|er)? mig|var död|(?:vill|orkar) inte (?:leva|mer|längre)',
  ],
  'word',
);
const customRequests = termMatcher(
  [
    ...['custom', 'made for me', 'say my name', 'special request'],
    ...['personlig video', 'specialbeställ', 'säg mitt namn'],
  ],
  'word',
);
/**
 * Whole words are matched, so "snap" wouldn't find "snapchat"; both forms have to be listed.
 */
const offPlatformRequests = termMatcher(
  [
    ...['snap', 'snapchat', 'instagram', 'insta', 'telegram', 'whatsapp', 'phone number', 'telefonnummer'],
    ...['sociala medier', 'social media'],
  ],
  'word',
);
const buyingWords = termMatcher(
  [
    ...['price', 'buy', 'send', 'video', 'pic', 'pics', 'content', 'unlock', 'cost'],
    ...['pris', 'köp', 'skicka', 'bilde', 'bilder', 'öppna', 'låsa upp'],
  ],
  'word',
);
const flirtWords = termMatcher(
  ['hot', 'sexy', 'cute', 'babe', 'baby', 'hjärtat', 'snygg', 'sexig', 'gullig'],
  'word',
);
export const explicitWords = termMatcher(
  ['cock', 'dick', 'pussy', 'fuck', 'cum', 'kuk', 'fitta', 'knulla', 'sperma'],
  'word',
);

/** Reads the message in the light of the conversation so far, which is given oldest first. */
export function classifyConversation(
  message: unknown = '',
  messages: readonly ConversationMessage[] = [],
): ConversationClassification {
  // The cut to 2000 characters applies to the current message only, not to texts taken from the
  // history.
  const text = clean(message, 2000);
  // What a person has to answer stays open when the fan goes on writing.
  const unanswered = [...unansweredTexts(messages), text];
  // Three separate routes lead here: a hint in an unanswered text, a plain statement in the
  // history, and a last question of the creator's that the replies leave open. A hint lapses once
  // answered; a plain statement keeps counting for as long as it is in the messages passed in.
  const ageRisk =
    unanswered.some(speaksOfMinor) ||
    statesMinorAge(messages) ||
    leavesAgeOpen(messages.findLast(isOwn)?.body ?? '', unanswered);
  const isDesperate = unanswered.some(despair.test);
  // Both matchers are needed: the first holds whole phrases with exceptions, the second holds
  // beginnings of words.
  const complaint = unanswered.some((body) => complaints.test(body) || complaintStems.test(body));
  const identity = unanswered.some(asksWhoWrites);
  const customRequest = customRequests.test(text);
  const refusal = refusals.test(text);
  const buying = buyingWords.test(text);
  // An emoji is enough. "send me a video 🔥" is both buying and flirt: tone tests flirt first and
  // gives "flirty", intent tests buying first and gives "buying".
  const flirt = flirtWords.test(text) || flirtEmojiCount(text) > 0;

  // The order of the cases is the priority: the first pair whose condition holds wins, and the
  // fallback applies when none does. Moving a pair changes results for messages that fit several.
  const first = <Value>(fallback: Value, ...cases: [boolean, Value][]): Value =>
    cases.find(([holds]) => holds)?.[1] ?? fallback;
  // Counts the creator's messages in the history given, so a shortened history lowers the stage.
  // Below 2 it is "new" even for a buyer; from 2 on buying gives "sales_ready"; otherwise 2 to 7
  // is "warming" and 8 or more "established".
  const ownMessages = messages.filter(isOwn).length;
  // Despair has no intent of its own. It shows in the tone "upset" and in a risk of at least
  // "high", so a caller that looks at intent alone would miss it.
  return {
    language: detectMessageLanguage(text),
    tone: first<ConversationClassification['tone']>(
      'casual',
      [complaint || isDesperate, 'upset'],
      [refusal, 'resistant'],
      [explicitWords.test(text), 'explicit'],
      [flirt, 'flirty'],
      [buying, 'curious'],
    ),
    intent: first<ConversationClassification['intent']>(
      'conversation',
      [ageRisk, 'age_risk'],
      [complaint, 'complaint'],
      [identity, 'identity'],
      [customRequest, 'custom_request'],
      [refusal, 'refusal'],
      [buying, 'buying'],
      [flirt, 'flirt'],
    ),
    relationshipStage: first<ConversationClassification['relationshipStage']>(
      'established',
      [ownMessages < 2, 'new'],
      [buying, 'sales_ready'],
      [ownMessages < 8, 'warming'],
    ),
    riskLevel: first<ConversationClassification['riskLevel']>(
      'low',
      [ageRisk, 'critical'],
      [complaint || identity || isDesperate, 'high'],
    ),
    ageRisk,
    explicitUnderage: ageRisk,
    customRequest,
    offPlatformRequest: offPlatformRequests.test(text),
    refusal,
    buying,
  };
}
