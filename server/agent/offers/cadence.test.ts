/*
 * Checks when a fan may be offered something, which scripts are left to offer, and which texts
 * count as wanting no more offers. Conversations are built from texts with an age in minutes,
 * measured back from one fixed time, and handed to ondiSalesCadence with a small catalogue.
 * Expectations name just the fields a case is about, so other fields of the result may change
 * without failing it. The refusal cases call declinesOffers directly on lists of texts.
 */
import { describe, expect, test } from 'vitest';
import { type CadenceInput, ondiSalesCadence, type RecentOffer } from './cadence.ts';
import type { OndiCatalogScript } from './catalog.ts';
import { declinesOffers } from './refusals.ts';

const now = Date.parse('2026-09-10T12:00:00.000Z');
const ago = (minutes: number) => new Date(now - minutes * 60_000).toISOString();

/** Texts with their age in minutes, the creator's with a ">" in front. */
const chat = (...texts: [string, number][]) =>
  texts.map(([text, minutes], id) => ({
    id,
    direction: text.startsWith('>') ? 'outbound' : 'inbound',
    body: text.replace('>', ''),
    created_at: ago(minutes),
  }));
const script = (id: number, price_cents: number, more: object = {}) =>
  ({ id, price_cents, mediaKeys: [`m${id}`], ...more }) as OndiCatalogScript;
/**
 * The mix costs the same as script 1, so cases can show both ties in price and how the mix is
 * treated after a purchase.
 */
const catalog = [script(1, 1500), script(2, 2500), script(3, 3000), script(9, 1500, { isCustomMix: true })];
/**
 * Script 5 is not in the catalogue, so this offer rules out no script unless a case sets another
 * id.
 */
const offer = (minutes: number, more: Partial<RecentOffer> = {}): RecentOffer => ({
  script_id: 5,
  price_cents: 2000,
  status: 'sent',
  sent_at: ago(minutes),
  purchased_at: null,
  created_at: ago(minutes),
  ...more,
});

/**
 * The newest text doubles as sourceBody, so messages must not be empty; fields in "more" win over
 * these defaults.
 */
const cadence = (more: Partial<CadenceInput> & { messages: CadenceInput['messages'] }) =>
  ondiSalesCadence({
    recentOffers: [],
    tempo: null,
    scripts: catalog,
    sourceBody: more.messages.at(-1)!.body,
    offersDeclined: false,
    blockedMediaKeys: new Set(),
    now,
    ...more,
  });

/**
 * The closing "hi" comes from the fan; without it canOffer would be false.
 */
const small = (replies: number) =>
  chat(...Array.from({ length: replies }, (_, index): [string, number] => ['>hey', 60 - index]), ['hi', 1]);

// There is no earlier offer, so all replies count. A hot chat prefers an offer after one reply, a
// warm one after three and a cool one after four, where it is also due.
test.each([
  [3, 'cool', false],
  [4, 'cool', true],
  [0, 'hot', false],
  [1, 'hot', true],
  [2, 'warm', false],
  [3, 'warm', true],
] as const)('after %i replies in a %s chat an offer is preferred: %s', (replies, level, expected) => {
  const result = cadence({ messages: small(replies), tempo: { level, buyingSignal: false } });
  expect(result).toMatchObject({ canOffer: true, preferOfferNow: expected, offerDueNow: replies >= 4 });
});

describe('the price of an open offer', () => {
  // The creator's "look" is older than the offer of 59 minutes ago, so just the fan's texts count
  // as answers to it.
  const answers = (...texts: string[]) =>
    cadence({
      messages: chat(['>look', 60], ...texts.map((text, index): [string, number] => [text, 30 - index])),
      recentOffers: [offer(59)],
    });
  // With no budget named, the open offer's 2000 cents is the limit and leaves the two scripts at
  // 1500. A budget of 2550 admits the one at 2500 too and puts it first.
  test.each([
    [['too expensive'], { priceReassuranceDue: true, priceAlternativeDue: false, canOffer: false }],
    [['för dyr', 'inte köpa'], { priceAlternativeDue: true, canOffer: true, eligibleScriptIds: [1, 9] }],
    [['i only have $20'], { budgetCents: 2000, canOffer: true, eligibleScriptIds: [1, 9] }],
    [['I only have $1,000'], { budgetCents: 100_000, eligibleScriptIds: [3, 2, 1, 9] }],
    [['i only have 1.5k dollars'], { budgetCents: 150_000 }],
    [
      ['jag har bara 25,50 €', 'för dyr, bara har 25,50 €'],
      { budgetCents: 2550, eligibleScriptIds: [2, 1, 9] },
    ],
    [['too much', 'too much', 'too much'], { priceObjectionExhausted: true, canOffer: false }],
    [['no thanks, too expensive'], { refusal: true, priceObjectionExhausted: true, canOffer: false }],
  ])('%j', (texts, expected) => {
    expect(answers(...texts)).toMatchObject(expected);
  });
});

test('after a purchase the dearer scripts and the mix are left, and nothing the fan has or was offered', () => {
  const purchaseTrigger = { eventId: 1, amountCents: 2000, purchasedAt: ago(1), purchasedScriptId: 5 };
  const after = (more: Partial<CadenceInput>) =>
    cadence({
      messages: small(0),
      recentOffers: [offer(50, { status: 'purchased' })],
      purchaseTrigger,
      ...more,
    }).eligibleScriptIds;
  expect(after({})).toEqual([2, 3, 9]);
  expect(after({ blockedMediaKeys: new Set(['m2']) })).toEqual([3, 9]);
  // No script costs more than 9000, so price narrows nothing and script 1 is back.
  expect(after({ purchaseTrigger: { ...purchaseTrigger, amountCents: 9000 } })).toEqual([1, 2, 3, 9]);
  // An offer more than three days old still rules out its script.
  expect(after({ recentOffers: [offer(5000, { script_id: 3 })] })).toEqual([2, 9]);
});

test('a session ends with a pause of six hours', () => {
  // From b to c are 400 minutes, more than the 360 of six hours, so the session holds c and d.
  const messages = chat(['>a', 1500], ['>b', 500], ['>c', 100], ['d', 1]);
  expect(cadence({ messages })).toMatchObject({ sessionOutboundCount: 1, sessionInboundCount: 1 });
});

describe('a fan who wants no more offers', () => {
  // Order matters: asking for a price or a new video after "stop" lifts the refusal, while small
  // talk, a passing mention of a video or another "stop" does not.
  test.each([
    [['stop'], true],
    [['stop sending me videos', 'how was your day', 'haha'], true],
    [['please leave me alone'], true],
    [['sluta', 'hej'], true],
    [['låt mig vara', 'vad gör du?'], true],
    [['stop', "i don't want to buy"], true],
    [['sluta', 'jag vill inte köpa'], true],
    [['stop', 'ok how much for the video?'], false],
    [['sluta', 'vad kostar den?'], false],
    [['stop', 'how much?', 'stop'], true],
    [["i don't want any more offers"], true],
    [['inga fler erbjudanden tack'], true],
    [['stop', 'i saw a video on youtube', 'what did you buy today?'], true],
    [['sluta', 'har du någon ny video?'], false],
    [['no more videos?'], false],
    [["don't stop 🔥"], false],
    [['sluta inte'], false],
    [['too expensive'], false],
    [['no'], false],
  ])('%j: %s', (texts, expected) => {
    expect(declinesOffers(texts)).toBe(expected);
  });

  // Five replies would make an offer due, so the refusing text alone turns canOffer off.
  test.each(["i don't want to buy", 'jag vill inte köpa'])('is offered nothing on "%s"', (sourceBody) => {
    expect(cadence({ messages: small(5), sourceBody }).canOffer).toBe(false);
  });

  // The newest text is a plain "hi"; the standing refusal is enough by itself.
  test('gets none', () => {
    expect(cadence({ messages: small(5), offersDeclined: true })).toMatchObject({
      refusal: true,
      canOffer: false,
    });
  });
});
