import { patternMatcher } from './matcher.ts';

// People ask in ever new words who or what writes to them, so the mere mention of a bot or an AI counts.
const machine = String.raw`(?:chat ?)?bots?|botten|a\.?i|robot(?:en|ar|s)?|(?:chat ?)?gpt|automated|automati(?:c|sk)t?|autosvar|auto[- ]?reply`;
const realPerson =
  '(?:real|actual|äkta|riktig|verklig) (?:person|human|man|woman|girl|guy|one|människa|tjej|kille|kvinna)';
const identityQuestions = patternMatcher(
  [
    machine,
    realPerson,
    '(?:you|u|to|with|du|med) (?:even |really |actually |ens |verkligen |faktiskt )?(?:an? |en )?(?:human|person|machine|computer|människa|maskin|dator)',
    '(?:(?:are|r) )?(?:you|u|this|it) (?:even |actually |really |for )?(?:real|fake)|prove (?:that )?(?:you|u|ur)',
    'is (?:this|it|that) (?:even |actually |really |the )(?:real|you|her)|is (?:this|it) you(?: typing| writing)?(?=\\W*$)',
    'sound (?:human|scripted|like a machine)|copy[ -]?paste|(?:this|it|you|u|to) (?:\\w+ )?(?:agency|manager|chatter)',
    '(?:do|does) (?:you|u|anyone|someone|somebody)(?: else)? (?:write|type|answer|reply)(?: for| yourself| these| this)',
    "who(?:'s| is| am i| are you) (?:really )?(?:typing|writing|texting|talking|chatting|this|behind)",
    'someone else (?:typing|writing|texting)',
    '(?:är|e) (?:du|det här|detta) (?:ens |verkligen |faktiskt )?(?:riktig|äkta|verklig|på riktigt|fejk|fake)|bevisa att du',
    '(?:är|e) (?:det|de|detta) (?:här )?(?:verkligen |faktiskt )?(?:du|dig)|(?:skriver|svarar) du själv',
    'vem (?:är det som )?(?:skriver|svarar)|vem (?:är det jag )?(?:pratar|skriver|chattar|snackar) (?:jag )?med',
    'vem är du egentligen|med dig på riktigt|någon annan (?:som )?(?:skriver|svarar|sköter)|(?:skriver|svarar|sköter) någon annan|agentur(?:en)?',
  ],
  'word',
);
const ownNature = patternMatcher(
  [
    machine,
    realPerson,
    String.raw`(?:i'?m|i am) (?:\w+ )?(?:real|human|fake|person|machine)`,
    String.raw`100 ?% (?:real|äkta|me)|(?:really|actually) me|(?:just|only) me (?:here|typing|writing)|verkligen jag|bara jag som`,
    'jag (?:är|e) (?:en )?(?:riktig|äkta|verklig|människa|på riktigt)|flesh and blood|av kött och blod',
    '(?:i|jag) (?:write|type|answer|skriver|svarar) (?:\\p{L}+ ){0,2}(?:myself|själv)',
    '(?:nobody|no one|ingen) (?:else|annan) (?:is )?(?:writ|typ|answer|skriv|svar)\\p{L}*',
    'language model|språkmodell|virtual assistant',
  ],
  'word',
);

/** Whether a fan asks who or what writes to them. */
export const asksWhoWrites = (message: string): boolean => identityQuestions.test(message);

/** Whether a draft says something about being a person or a machine. Only a person may answer that. */
export const speaksOfOwnNature = (draft: string): boolean => ownNature.test(draft);
