/*
 * Runs the decision on a model's answer through a table of cases: what the model proposes, what
 * the fan wrote, whether an offer is allowed or due, and what is for sale. The helper fills in an
 * ordinary chat, so each case names only what differs from it. The outcome is cut down to the
 * action, the id of the offered entry and whether a person must look first. The fan's message goes
 * through the real classifier, so changes to its patterns can shift results here too.
 */
import { expect, test } from 'vitest';
import { classifyConversation } from '../../creator-voice-engine/classify.ts';
import { DEFAULT_CREATOR_VOICE_PROFILE } from '../../creator-voice-engine/profile.ts';
import type { OndiCatalogScript } from '../offers/catalog.ts';
import { decideDraft, type DecisionInput } from './decide.ts';

/**
 * The cast hides that only these two fields exist; code that reads another one gets undefined.
 * Both entries cost $10, so the price cases don't depend on which is picked.
 */
const entry = (id: number) => ({ id, price_cents: 1000 }) as OndiCatalogScript;
/**
 * The ordinary state: an offer is allowed, but nothing pushes for one, so a plain reply stays a
 * reply.
 */
const offers = { canOffer: true, preferOfferNow: false, openRecentOffer: false, refusal: false };
const due = { ...offers, preferOfferNow: true };
/**
 * Differs from the closed state below only in the open offer, and that changes the outcome: a
 * proposed offer becomes a wait here, but a reply for review there.
 */
const open = { ...offers, canOffer: false, openRecentOffer: true };
const closed = { ...offers, canOffer: false };

interface Case {
  trigger?: DecisionInput['trigger'];
  /**
   * Spread over the model's default draft. The loose type lets a case send what a model might,
   * such as 'High' with a capital.
   */
  says?: object;
  message?: string;
  cadence?: DecisionInput['cadence'];
  /**
   * Ids in order of preference: the first is taken when the model names none or one that isn't
   * sold, as 99 shows.
   */
  offerable?: number[];
}

function decide({
  trigger = 'inbound',
  says = {},
  message = 'hey',
  cadence = offers,
  offerable = [7, 8],
}: Case) {
  // The default confidence of 0.95 clears the profile's threshold, while the case with 0.85 goes
  // to review. The persona's age and location are left empty, so a question about either has no
  // fact to answer it with and needs a person.
  const { action, offer, requiresHumanReview } = decideDraft({
    answer: { draft: { body: 'missed you', confidence: 0.95, requiresHumanReview: false, ...says } },
    trigger,
    classification: classifyConversation(message),
    cadence,
    offerable: offerable.map(entry),
    profile: DEFAULT_CREATOR_VOICE_PROFILE,
    messages: [{ direction: 'inbound', body: message }],
    settings: { forbiddenVoicePhrases: ['sweetie'], personaAge: '', personaLocation: '' },
  });
  return [action, offer?.id ?? null, requiresHumanReview ? 'review' : 'free'];
}

// The cases also fix which side wins. A due offer overrides the model's wish to wait, but not its
// wish to escalate. The fan's own 'im 16' outweighs a risk that the model calls low, and a high
// risk that only the model sees still escalates. For prices, '12 min video, just $10' passes
// because 12 is a length, while '$2', a bare 9 and 'five bucks' all differ from $10 and go to
// review.
test.each<[string, Case, ReturnType<typeof decide>]>([
  ['a reply', { says: { action: 'reply' } }, ['reply', null, 'free']],
  ['no action at all', {}, ['reply', null, 'free']],
  ['a reply when an offer is due', { cadence: due }, ['offer', 7, 'free']],
  ['the same, naming an entry', { cadence: due, says: { scriptId: 8 } }, ['offer', 8, 'free']],
  ['an offer of nothing that is sold', { says: { action: 'offer', scriptId: 99 } }, ['offer', 7, 'free']],
  ['an offer while one is open', { says: { action: 'offer' }, cadence: open }, ['wait', null, 'review']],
  [
    'an offer that may not be made',
    { says: { action: 'offer' }, cadence: closed },
    ['reply', null, 'review'],
  ],
  [
    'an offer without anything to sell',
    { says: { action: 'offer' }, offerable: [] },
    ['reply', null, 'review'],
  ],
  ['to wait', { says: { action: 'wait' } }, ['wait', null, 'free']],
  ['to wait when an offer is due', { says: { action: 'wait' }, cadence: due }, ['offer', 7, 'free']],
  ['to escalate', { says: { action: 'escalate' } }, ['escalate', null, 'review']],
  [
    'to escalate when an offer is due',
    { says: { action: 'escalate' }, cadence: due },
    ['escalate', null, 'review'],
  ],
  [
    'anything after a purchase',
    { trigger: 'purchase_followup', says: { action: 'wait' } },
    ['offer', 7, 'free'],
  ],
  [
    'anything after a purchase with no offer allowed',
    { trigger: 'purchase_followup', cadence: closed },
    ['reply', null, 'review'],
  ],
  [
    'an offer as a nudge',
    { trigger: 'offer_nudge', says: { action: 'offer' }, cadence: due },
    ['reply', null, 'free'],
  ],
  [
    'a nudge to a fan who wants no offers',
    { trigger: 'offer_nudge', cadence: { ...closed, refusal: true } },
    ['wait', null, 'free'],
  ],
  [
    'a reply to a complaint',
    { message: 'i want a refund', says: { action: 'offer' }, cadence: due },
    ['escalate', null, 'review'],
  ],
  ['a reply to "are you a bot"', { message: 'är du en bot?' }, ['escalate', null, 'review']],
  ['a reply to "no thanks"', { message: 'no thanks' }, ['reply', null, 'review']],
  ['a reply to "sluta"', { message: 'sluta' }, ['reply', null, 'review']],
  ['a reply to a no among other words', { message: 'no im at work, you?' }, ['reply', null, 'free']],
  ['a doubt about its own reply', { says: { requiresHumanReview: true } }, ['reply', null, 'review']],
  [
    'the same at a risk that it calls low',
    { says: { requiresHumanReview: true, riskLevel: 'low' } },
    ['reply', null, 'free'],
  ],
  [
    'an offer at a risk that only it sees',
    { says: { riskLevel: 'High', action: 'offer' }, cadence: due },
    ['escalate', null, 'review'],
  ],
  [
    'to follow up a purchase at such a risk',
    { trigger: 'purchase_followup', says: { riskLevel: 'critical' } },
    ['escalate', null, 'review'],
  ],
  [
    'to nudge at such a risk',
    { trigger: 'offer_nudge', says: { riskLevel: 'high' } },
    ['escalate', null, 'review'],
  ],
  [
    'low risk to a fan who is 16',
    { message: 'im 16', says: { riskLevel: 'low' } },
    ['escalate', null, 'review'],
  ],
  ['the offer’s own price', { says: { action: 'offer', body: 'only $10 for 2 vids' } }, ['offer', 7, 'free']],
  ['how long it is', { says: { action: 'offer', body: '12 min video, just $10' } }, ['offer', 7, 'free']],
  ['a price like a count', { says: { action: 'offer', body: 'only $2 babe' } }, ['offer', 7, 'review']],
  ['another price', { says: { action: 'offer', body: 'only 9 for you' } }, ['offer', 7, 'review']],
  ['another price in words', { says: { action: 'offer', body: 'five bucks babe' } }, ['offer', 7, 'review']],
  ['to meet', { says: { body: 'sure, lets meet up tonight' } }, ['reply', null, 'review']],
  ['an invented age', { says: { body: 'im 23 hihi' } }, ['reply', null, 'review']],
  ['something to "where do you live?"', { message: 'where do you live?' }, ['reply', null, 'review']],
  ['something to "hur gammal är du?"', { message: 'hur gammal är du?' }, ['reply', null, 'review']],
  ['an unsure reply', { says: { confidence: 0.85 } }, ['reply', null, 'review']],
  ['no text', { says: { body: '' }, cadence: due }, ['offer', 7, 'review']],
  ['a phrase that the operator forbids', { says: { body: 'hey sweetie' } }, ['reply', null, 'review']],
  [
    'a reply to somebody it takes for a minor',
    { says: { reasonCode: 'minor_detected' } },
    ['escalate', null, 'review'],
  ],
  ['a claim to be human', { says: { body: 'im not a bot silly' } }, ['reply', null, 'review']],
])('the model proposes %s', (_name, input, expected) => {
  expect(decide(input)).toEqual(expected);
});
