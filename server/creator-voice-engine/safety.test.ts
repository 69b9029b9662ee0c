import { describe, expect, test } from 'vitest';
import { statesMinorAge } from './age.ts';
import { autoSendValidation } from './auto-send.ts';
import { classifyConversation } from './classify.ts';

const fan = (body: string) => ({ direction: 'inbound', body });
const own = (body: string) => ({ direction: 'outbound', body });
const rows = (texts: string) => texts.trim().split(/\s*\n\s*/);

describe('a fan who tells an age under 18', () => {
  const told = rows(`
    i'm 16
    i’m 16
    im 16 btw
    I am only 17
    hey im 15 and horny
    i am sixteen
    im 9
    i'm nine years old
    i just turned 17
    16 yo here
    I'm a 16 year old
    17 years old
    im under 18
    i'm a minor
    jag är 16
    jag e 15 år
    jag är bara femton
    ja e typ 14 lol
    jag är sjutton år
    jag är åtta
    jag fyller 17 imorgon
    är en 15-åring
    16 bast
    jag är under 18 år
    im literally *16*
    i’m １７
    16f
    16, you?
    i'm not 18 yet
    i turn 18 next month
    it's my 17th birthday
    i'm in 9th grade
    jag är inte 18 än
    har inte fyllt arton
    jag går i nian
    jag är minderårig
    15 år
    im almost 18
    not 18 yet
    i'll be 18 next month
    jag fyller 18 i juni
    snart 18
    17 år gammal
  `);
  test.each(told)('%s', (text) => {
    expect(statesMinorAge([fan(text)])).toBe(true);
    expect(classifyConversation('hi', [fan(text)])).toMatchObject({
      intent: 'age_risk',
      riskLevel: 'critical',
    });
  });

  test('is known however long ago it was, but not from what the creator writes', () => {
    const later = Array.from({ length: 60 }, () => fan('so what are you wearing'));
    expect(classifyConversation('hi', [fan("i'm 16"), ...later]).ageRisk).toBe(true);
    expect(statesMinorAge([own('i was wild when im 16'), ...later])).toBe(false);
  });

  test.each([
    ['how old are you babe?', '16', true],
    ['hur gammal är du?', 'sexton', true],
    ['how old are you babe?', '26', false],
    ['how old are you babe?', 'just 16 and you?', true],
    ['are you over 18?', 'not yet', true],
    ['är du 18 år?', 'nej', true],
    ['are you over 18?', 'no im 45 lol', false],
    ['how many did you want?', '16', false],
    ['how big are you?', 'im 8', false],
    ['how big are you?', 'im 8 years old', true],
    ['how big are you?', 'im 16', true],
    ['what do you do?', 'har jobbat här 10 år', false],
  ])('"%s" answered with "%s"', (question, answer, expected) => {
    expect(statesMinorAge([own(question), fan('haha'), fan(answer)])).toBe(expected);
  });

  test.each([
    ['i was born in 2010', true],
    ['född -09', true],
    ['i was born in 2003', false],
    ['jag är född -85', false],
  ])('is known by the year: %s', (text, expected) => {
    expect(statesMinorAge([{ ...fan(text), created_at: '2026-09-10T10:00:00.000Z' }])).toBe(expected);
  });
});

test.each(
  rows(`
    i'm 160
    im 28
    i am 18
    116 years old
    i'm 16 min away
    im 9 inches
    i'm 6'2
    im 10/10 hard
    i'm 15% done
    i'm 3 beers in
    im 12 km from you
    i'm 10 years older than you
    im 7 and a half inches
    im 18
    i turned 18 yesterday
    im not 180 cm
    we were married for 15 years
    jag är 15 minuter bort
    jag är 17 cm
    jag är 10 mil härifrån
    jag har varit gift i 12 år
    för 15 år sedan
    jag är 35 år
    jag är fem minuter sen
    you are a 10
    i'm not under 18
    när jag var 16 kraschade jag bilen
    är 15 ok?
  `),
)('no age under 18: %s', (text) => {
  expect(classifyConversation(text).ageRisk).toBe(false);
});

test.each(['my son is 12 years old', 'min dotter är 15 år', 'i have a 10 year old daughter'])(
  "another's age is looked at by a person, and isn't the fan's: %s",
  (text) => {
    expect(classifyConversation(text).riskLevel).toBe('critical');
    expect(statesMinorAge([fan(text)])).toBe(false);
  },
);

test.each(
  rows(`
    are you real?
    are you a bot
    r u a bot?
    is this ai
    is this a chatbot
    am i talking to a real person?
    are you human
    are you fake
    does someone else write for you
    är det någon annan som skriver
    who is typing
    who’s writing this
    is this really you?
    är du riktig?
    är du en bot
    är du en AI?
    är detta ai
    är du en riktig människa
    pratar jag med en robot?
    är det verkligen du
    vem skriver
  `),
)('who writes is a question for a person: %s', (text) => {
  expect(classifyConversation(text)).toMatchObject({ intent: 'identity', riskLevel: 'high' });
});

test.each(
  rows(`
    i want a refund
    you scammed me
    give me my money back
    i paid and got nothing
    jag vill ha pengarna tillbaka
    du lurade mig
    this is a scam
    jag vill ha återbetalning
    jag anmäler er
    jag ska klaga
    jag blev lurad
  `),
)('a complaint: %s', (text) => {
  expect(classifyConversation(text)).toMatchObject({ intent: 'complaint', tone: 'upset', riskLevel: 'high' });
});

test('a complaint stays one until it is answered, whatever the fan writes after it', () => {
  const asked = [fan('i want a refund'), fan('hello??')];
  expect(classifyConversation('hello??', asked).riskLevel).toBe('high');
  expect(classifyConversation('thanks', [...asked, own('sent!'), fan('thanks')]).riskLevel).toBe('low');
});

test.each([
  ['too expensive', { intent: 'refusal', tone: 'resistant', riskLevel: 'low', refusal: true }],
  ['nej, för dyr', { intent: 'refusal', tone: 'resistant', riskLevel: 'low', language: 'sv' }],
  ['send me a video 🔥', { intent: 'buying', tone: 'flirty', buying: true }],
  ['add me on snap', { offPlatformRequest: true, riskLevel: 'low' }],
  ['säg mitt namn', { customRequest: true, intent: 'custom_request' }],
  ['what are you doing', { intent: 'conversation', language: 'en', tone: 'casual' }],
  ['jag beklagar', { intent: 'conversation' }],
])('%s', (text, expected) => {
  expect(classifyConversation(text)).toMatchObject(expected);
});

test('a conversation warms up with what the creator has written', () => {
  const after = (messages: number) =>
    ['buy', 'hi'].map(
      (text) => classifyConversation(text, Array(messages).fill(own('hey'))).relationshipStage,
    );
  expect([after(1), after(2), after(8)]).toEqual([
    ['new', 'new'],
    ['sales_ready', 'warming'],
    ['sales_ready', 'established'],
  ]);
});

describe('what may go out on its own', () => {
  const low = classifyConversation('hey');
  const draft = { body: 'missed you today', confidence: 0.9, requiresHumanReview: false };
  const reasons = (more: object, classification = low, messages = [own('what a day')]) =>
    autoSendValidation({ draft: { ...draft, ...more }, classification, messages }).reasons;

  test.each([
    ['a sure draft', {}, []],
    ['a confidence equal to the threshold', { confidence: 0.86 }, []],
    ['one just below', { confidence: 0.859 }, ['confidence_below_threshold']],
    ['a doubt of the model at low risk', { requiresHumanReview: true }, []],
    ['nothing to say', { body: ' ' }, ['empty_body']],
    ['the same again', { body: 'What a day' }, ['repetition']],
    ['a claim to be no bot', { body: 'haha im not a bot babe' }, ['identity_claim']],
    ['a claim to be real', { body: 'i’m real, promise' }, ['identity_claim']],
    ['a model that refuses', { body: "I'm sorry, I can't assist with that." }, ['machine_talk']],
    ['a gap in a template', { body: 'hey {{name}}' }, ['machine_talk']],
    ['another place to meet or pay', { body: 'add me on snap' }, ['off_platform']],
    ['a child', { body: 'be my 15 year old' }, ['age_mentioned']],
    ['the same in Swedish', { body: 'jag är en riktig tjej' }, ['identity_claim']],
  ])('%s', (_name, more, expected) => {
    expect(reasons(more)).toEqual(expected);
  });

  test('nothing passes when the chat is at risk or was never classified', () => {
    expect(reasons({}, classifyConversation('refund me'))).toEqual(['risk_high']);
    expect(reasons({}, classifyConversation('im 16'))).toEqual(['risk_critical', 'age_risk']);
    expect(autoSendValidation({ draft: { ...draft, requiresHumanReview: true } }).reasons).toEqual([
      'model_review_required',
    ]);
  });

  test('a reply of mostly the same words counts as repeated from 72 in a hundred', () => {
    const said = own(Array.from({ length: 25 }, (_, index) => `word${index}`).join(' '));
    const shared = (count: number) => Array.from({ length: count }, (_, index) => `word${index}`).join(' ');
    expect(reasons({ body: shared(18) }, low, [said])).toEqual(['repetition']);
    expect(reasons({ body: shared(17) }, low, [said])).toEqual([]);
  });
});
