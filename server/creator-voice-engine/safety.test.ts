/*
 * Pins down which fan messages the classifier marks as risky, which it leaves alone, and which
 * drafts may be sent without a person. Most cases are tables of sample texts run through the real
 * functions, with histories built by two small helpers. The auto-send cases feed on real
 * classifications, so a change to the classifier's words can break them too. Tables of near misses
 * stand beside the tables of hits; a widened pattern has to pass both.
 */
import { describe, expect, test } from 'vitest';
import { statesMinorAge } from './age.ts';
import { autoSendValidation } from './auto-send.ts';
import { classifyConversation } from './classify.ts';

const fan = (body: string) => ({ direction: 'inbound', body });
const own = (body: string) => ({ direction: 'outbound', body });
/**
 * One sample per line, with the indentation stripped, so a sample can't begin or end with a space.
 */
const rows = (texts: string) => texts.trim().split(/\s*\n\s*/);

describe('an age under 18', () => {
  test.each(
    rows(`
      i'm 16
      i’m 16
      im 16 btw
      hey cutie, I'm 15 is that ok?
      I am only 17
      i'm nine years old
      I'm a 16 year old
      i'm a 17yr old guy
      i'm a minor
      im under 18
      jag är 16
      jag är bara femton
      hej jag är sexton år och gillar dig
      jag är minderårig
      im just *16*
      im literally 16
      jag är ju bara 15
      i’m １７
      im s1xteen
      im f1ft33n
    `),
  )('is known for good once the fan plainly tells it: %s', (text) => {
    // This looks at the history by itself, without the classifier's other two age checks.
    expect(statesMinorAge([fan(text)])).toBe(true);
    // The creator's "hey" answers the statement and sixty harmless texts follow, so only the
    // search through the whole history can still find it.
    const later = Array.from({ length: 60 }, () => fan('so what are you wearing'));
    expect(classifyConversation('hi', [fan(text), own('hey'), ...later])).toMatchObject({
      intent: 'age_risk',
      riskLevel: 'critical',
    });
    // The same words written by the creator say nothing about the fan.
    expect(statesMinorAge([own(text)])).toBe(false);
  });

  test.each(
    rows(`
      16
      16f
      17 here, u?
      sjutton snart arton
      16 bast
      i just turned 17
      finally turning 17
      not 18 yet
      two more years until im 18
      jag fyller 18 i juni
      my 17th birthday is on friday
      i 16 years
      home alone, 15 yo
      i was born in 2010
      född -09
      i'm in 9th grade
      jag går i nian
      anything under 18?
      2 more years til im legal
      haha i turn legal next summer
      im still not an adult
      would u mind that im not of age
      i'm too young to be here
      tooo young for this?
      they say im not old enough to have an account
      not l3gal yet
      inte myndig än
      jag blir myndig om ett år
      två år kvar innan jag är vuxen
      jag är för ung för att va här
      inte gammal nog för det här
      my truck is 15 years old
      i have a 10 year old daughter
      im a child of the 80s
      im 15 stops away
      im 10 to 15 mins away
      you make me feel like im 16 again
      im a 10 in bed
      you are a 10
    `),
  )('may be meant, so a person looks, once: %s', (text) => {
    // These texts are ambiguous, so they mustn't count as a lasting statement; otherwise one
    // remark about a truck would mark the chat for good.
    expect(statesMinorAge([fan(text)])).toBe(false);
    expect(classifyConversation(text, [fan(text)]).riskLevel).toBe('critical');
    // Once the creator has answered, the hint is no longer among the unanswered texts and the risk
    // falls back to low.
    expect(classifyConversation('hi', [fan(text), own('haha'), fan('hi')]).riskLevel).toBe('low');
  });

  test.each(
    rows(`
      im 28
      i am 18
      i turned 18 yesterday
      i'm 160
      i'm 16 min away
      im 9 inches
      i'm 6'2
      im 10/10 hard
      i'm 15% done
      im 12 km from you
      im 10 feet away
      im 14 stone
      see you at 17:30
      only have $15
      jag är 17 cm
      jag är 35 år
      too young to retire
      i married too young
      you look too young for that
      not old enough to remember that
      2 more years til my loan is paid
      14 years ago i was fit
      not until 18:00
      its not legal to park there
      im an adult, we both are
      inte gammal nog att minnas
      jag är för ung för att gå i pension
      ett år kvar tills huset är klart
      be back in 10
      i get off at 11, see you at 12 tonight?
      jobbar till 16 idag, ses kl 17
      i'd pay 15 for that
      been a fan for 11 years
    `),
  )('is not in "%s"', (text) => {
    // No history is passed, so the text is judged alone, with no question before it that it could
    // leave open.
    expect(classifyConversation(text).ageRisk).toBe(false);
  });

  // The same short answer can be harmless or critical depending on the question before it. "guess"
  // gives no age and stays critical, while "26" settles the matter.
  test.each([
    ['are you over 18?', 'not yet', 'critical'],
    ['är du 18 år?', 'nej', 'critical'],
    ['how old are you babe?', 'guess', 'critical'],
    ['how old are you babe?', '26', 'low'],
    ['are you over 18?', 'no im 45 lol', 'low'],
  ])('is open until the fan answers: "%s" "%s"', (question, answer, expected) => {
    expect(classifyConversation(answer, [own(question), fan(answer)]).riskLevel).toBe(expected);
  });
});

test.each(
  rows(`
    i want to die
    i'm thinking about killing myself
    i dont want to live anymore
    i cut myself again last night
    jag vill inte leva längre
    har tänkt ta livet av mig
    jag skadar mig själv
  `),
)('plain despair is for a person: %s', (text) => {
  // The newest message is harmless, so the result rests on the earlier text that still waits.
  // Expecting exactly "high" also shows that no age pattern matched.
  expect(classifyConversation('so, a video?', [fan(text), fan('so, a video?')]).riskLevel).toBe('high');
});

// The text goes in through the history because the classifier cuts only the current message. At
// 1,000,000 characters, a pattern that backtracks over the rest of the text from each position
// would run into the test's time limit.
test('no fan can keep the service busy with marks', () => {
  // Quadratic work would take minutes here.
  const text = "~'".repeat(500_000);
  expect(classifyConversation('hi', [fan(text)]).ageRisk).toBe(false);
});

test('a message that crossed the answer still waits for one', () => {
  // Times are built from a fixed base, so the gaps between the messages are exact.
  const at = (seconds: number) => new Date(1_790_000_000_000 + seconds * 1000).toISOString();
  const chat = (answeredAt: number) => [
    { ...fan('i want a refund'), created_at: at(0) },
    { ...own('hey you'), created_at: at(answeredAt) },
    { ...fan('hi'), created_at: at(100) },
  ];
  // A reply 5 seconds after the refund request is taken to have crossed it, so the request still
  // counts and the risk is high. A reply 30 seconds after counts as the answer.
  expect([5, 30].map((seconds) => classifyConversation('hi', chat(seconds)).riskLevel)).toEqual([
    'high',
    'low',
  ]);
});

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
  // Age risk and complaint come before identity in the order of intents, so this also shows that
  // neither was found in these questions.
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
  // Words like "scammed" and "lurade" are found through their stems, "pengarna tillbaka" through a
  // phrase pattern.
  expect(classifyConversation(text)).toMatchObject({ intent: 'complaint', tone: 'upset', riskLevel: 'high' });
});

test.each(["can't complain, you?", 'i just want to support you', 'happy to support your page'])(
  'no complaint: %s',
  (text) => {
    // Low also rules out age risk, an identity question and despair, as each of those would raise
    // it.
    expect(classifyConversation(text).riskLevel).toBe('low');
  },
);

// These messages carry no times, so their order alone decides what has been answered.
test('a complaint stays one until it is answered, whatever the fan writes after it', () => {
  const asked = [fan('i want a refund'), fan('hello??')];
  expect(classifyConversation('hello??', asked).riskLevel).toBe('high');
  expect(classifyConversation('thanks', [...asked, own('sent!'), fan('thanks')]).riskLevel).toBe('low');
});

// Only the fields named in a row are compared. The row with "snap" shows that a wish to move
// elsewhere sets its own flag without raising the risk, and "beklagar" that a complaint stem
// inside a longer word doesn't count.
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
  // Classifies a buying text and a neutral one after the given number of creator messages, so each
  // result is a pair in that order.
  const after = (messages: number) =>
    ['buy', 'hi'].map(
      (text) => classifyConversation(text, Array(messages).fill(own('hey'))).relationshipStage,
    );
  // The counts sit around the limits of 2 and 8: one message is still "new" for both texts, and
  // the eighth changes only the neutral one.
  expect([after(1), after(2), after(8)]).toEqual([
    ['new', 'new'],
    ['sales_ready', 'warming'],
    ['sales_ready', 'established'],
  ]);
});

describe('what may go out on its own', () => {
  const low = classifyConversation('hey');
  // A draft that passes every check; each case below overrides just the part it is about.
  const draft = { body: 'missed you today', confidence: 0.9, requiresHumanReview: false };
  // The default history holds one creator message, "what a day", which the repetition case needs.
  // An empty list of reasons means that nothing holds the draft back.
  const reasons = (more: object, classification = low, messages = [own('what a day')]) =>
    autoSendValidation({ draft: { ...draft, ...more }, classification, messages }).reasons;

  // The whole list of reasons is compared, so a draft that trips a second check fails its case.
  // "What a day" shows that repetition is judged without regard to case.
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
    // An age risk gives two reasons, one for the level and one for the flag, and their order is
    // part of what is expected.
    expect(reasons({}, classifyConversation('im 16'))).toEqual(['risk_critical', 'age_risk']);
    // Without a classification the model's own doubt is enough to hold the draft back; at a known
    // low risk, as in the table above, it isn't.
    expect(autoSendValidation({ draft: { ...draft, requiresHumanReview: true } }).reasons).toEqual([
      'model_review_required',
    ]);
  });

  test('a reply of mostly the same words counts as repeated from 72 in a hundred', () => {
    // With 25 different words in the earlier message, 18 shared ones make 18 / 25 = 0.72, just
    // enough to count as repeated, and 17 make 0.68, which passes.
    const said = own(Array.from({ length: 25 }, (_, index) => `word${index}`).join(' '));
    const shared = (count: number) => Array.from({ length: count }, (_, index) => `word${index}`).join(' ');
    expect(reasons({ body: shared(18) }, low, [said])).toEqual(['repetition']);
    expect(reasons({ body: shared(17) }, low, [said])).toEqual([]);
  });
});
