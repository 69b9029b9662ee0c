/*
 * Merges the cloud's answer, which may be malformed, with our own classification, the sales
 * cadence and the automatic-send check into one decision. The risk is settled first, because it
 * steers both the choice of action and the validation. The chosen offer's price then goes into the
 * doubts, and the doubts decide the hold text, the stored reason and whether a person must look.
 * The model's wording is kept, within length limits, but its proposed action can be overruled in
 * either direction.
 */
import type {
  AgentDraft,
  AgentSettings,
  CreatorVoiceProfile,
  DraftAction,
  DraftTrigger,
} from '../../../shared/agent.ts';
import { holdReason } from '../../../shared/hold-reasons.ts';
import { type JsonObject, recordOf, toNullableInt, toNumber, toText } from '../../base/values.ts';
import { type AutoSendVerdict, autoSendValidation } from '../../creator-voice-engine/auto-send.ts';
import type { ConversationClassification } from '../../creator-voice-engine/classify.ts';
import { isAgeHold } from '../drafts/age-hold.ts';
import { type DoubtfulChat, doubtsAbout, linesOf, verdictDoubts } from '../drafts/doubts.ts';
import type { OndiSalesCadence } from '../offers/cadence.ts';
import type { OndiCatalogScript } from '../offers/catalog.ts';

export interface DecisionInput extends Pick<DoubtfulChat, 'messages'> {
  /** The cloud's answer. Any of it may be missing or nonsense. */
  answer: JsonObject;
  trigger: DraftTrigger;
  classification: ConversationClassification;
  cadence: Pick<OndiSalesCadence, 'preferOfferNow' | 'canOffer' | 'openRecentOffer' | 'refusal'>;
  offerable: readonly OndiCatalogScript[];
  profile: CreatorVoiceProfile;
  settings: Pick<AgentSettings, 'forbiddenVoicePhrases' | 'personaAge' | 'personaLocation'>;
}

/** A draft as it will be stored, but for whom and what it answers. */
export interface Decision extends Pick<
  AgentDraft,
  | 'action'
  | 'body'
  | 'intent'
  | 'confidence'
  | 'reason'
  | 'reasonCode'
  | 'language'
  | 'tone'
  | 'riskLevel'
  | 'model'
  | 'requiresHumanReview'
> {
  /** What an offer sells; none for every other action. */
  offer: OndiCatalogScript | null;
  /** What the chat needs a person for, whatever is answered. */
  heldFor: string;
  verdict: AutoSendVerdict;
}

/**
 * The proposed action must equal one of these exactly. Anything else, such as 'Offer' with a
 * capital, counts as a proposed reply in chooseAction.
 */
const actions: readonly DraftAction[] = ['reply', 'offer', 'wait', 'escalate'];

/**
 * The more cautious of two readings of the chat: ours and the model's. None when the model asks for a review and
 * doesn't call the risk low.
 */
function riskOf({ riskLevel: ours }: ConversationClassification, draft: JsonObject) {
  // Trimmed and lowercased, so ' HIGH ' still raises the risk.
  const told = toText(draft.riskLevel).trim().toLowerCase();
  if (ours === 'critical' || told === 'critical') return 'critical';
  if (ours === 'high' || told === 'high') return 'high';
  // A told 'medium' with a review request gives undefined; the same 'medium' without one gives
  // 'low'. A missing review flag counts as no request here.
  return draft.requiresHumanReview && told !== 'low' ? undefined : 'low';
}

/** Turns the model's proposal into what the agent does. */
export function decideDraft(input: DecisionInput): Decision {
  const { answer, classification, profile, messages } = input;
  const draft = recordOf(answer.draft);
  const body = toText(draft.body).trim();
  const riskLevel = riskOf(classification, draft);
  const { action, offer, offerBlocked } = chooseAction(input, draft, riskLevel);
  // Unlike riskOf, this takes a missing review flag as a request: just an explicit false clears
  // it. The merged risk replaces our own in the classification, so an unsettled risk reaches the
  // check as undefined. The whole body is checked, although its stored copy is cut.
  const verdict = autoSendValidation({
    draft: { body, confidence: draft.confidence, requiresHumanReview: draft.requiresHumanReview !== false },
    classification: { ...classification, riskLevel },
    profile,
    messages,
    forbiddenPhrases: input.settings.forbiddenVoicePhrases,
  });
  // The verdict's doubts go first because the first code becomes the stored reasonCode when the
  // model gives none.
  const doubts = [
    ...verdictDoubts(verdict, classification),
    ...doubtsAbout({ ...input, priceCents: offer?.price_cents }, body),
  ];
  const told = toText(draft.reason).replaceAll(/\s+/g, ' ').trim().slice(0, 500);
  // The model's own words explain a hold when the draft escalates, or when the model asked for
  // review or lacked confidence. If it gave no words, a standard text stands in, so such a hold
  // still has an explanation.
  const modelDoubts =
    action === 'escalate' ||
    doubts.some(({ code }) => code === 'model_review_required' || code === 'confidence_below_threshold');
  const heldFor = linesOf(
    ...doubts.filter(({ isOfChat }) => isOfChat).map(({ says }) => says),
    modelDoubts ? told || holdReason('unsaid') : '',
  );
  // A blocked offer needs a person even without doubts: a sale was proposed or due, yet the action
  // became a reply or a wait.
  const requiresHumanReview = action === 'escalate' || offerBlocked || doubts.length > 0;
  const reason = linesOf(
    // What nobody can send needs no better text.
    ...doubts.filter(({ isOfChat }) => isOfChat || action !== 'escalate').map(({ says }) => says),
    offerBlocked ? holdReason('noOffer') : '',
    told,
  );
  // Confidence is clamped to 0 to 1, so 1.4 is stored as 1 and -0.2 as 0. An undefined merged risk
  // falls back to our own level here, after the validation has already seen it as undefined.
  return {
    action,
    offer,
    requiresHumanReview,
    verdict,
    body: body.slice(0, 2000),
    intent: action === 'offer' || draft.intent === 'buying' ? 'buying' : 'conversation',
    confidence: Math.min(1, Math.max(0, toNumber(draft.confidence))),
    reason: reason || (requiresHumanReview ? holdReason('unsaid') : ''),
    heldFor,
    reasonCode: (toText(draft.reasonCode) || doubts[0]?.code || '').slice(0, 80),
    language: (toText(draft.language) || classification.language).slice(0, 12),
    tone: (toText(draft.tone) || classification.tone).slice(0, 40),
    riskLevel: riskLevel ?? classification.riskLevel,
    model: (toText(draft.model) || toText(answer.model)).slice(0, 80),
  };
}

/**
 * The order of the tests is the rule: risk and age come before nudges, and nudges before any sale.
 * A high-risk chat therefore escalates even right after a purchase.
 */
function chooseAction(
  { trigger, cadence, offerable }: DecisionInput,
  draft: JsonObject,
  riskLevel: ReturnType<typeof riskOf>,
): { action: DraftAction; offer: OndiCatalogScript | null; offerBlocked: boolean } {
  const plain = (action: DraftAction, offerBlocked = false) => ({ action, offer: null, offerBlocked });
  const proposed = actions.find((action) => action === draft.action) ?? 'reply';
  const seesMinor = isAgeHold({ reason_code: toText(draft.reasonCode) });
  if (riskLevel === 'critical' || riskLevel === 'high' || proposed === 'escalate' || seesMinor)
    return plain('escalate');
  // A nudge is about an offer, and this fan wants to hear of none.
  if (trigger === 'offer_nudge') return plain(cadence.refusal ? 'wait' : 'reply');

  // With offerable ids 7 and 3, a scriptId of 3 picks 3, while 9 or none picks 7, the recommended
  // entry. The model can't bring in a script from outside the list.
  const named = offerable.find(({ id }) => id === toNullableInt(draft.scriptId)) ?? offerable[0] ?? null;
  // A due sale overrides a proposed reply or wait, provided there is something to sell.
  const isDue = (trigger === 'purchase_followup' || cadence.preferOfferNow) && named !== null;
  if (proposed !== 'offer' && !isDue) return plain(proposed);
  if (named && cadence.canOffer) return { action: 'offer', offer: named, offerBlocked: false };
  return plain(cadence.openRecentOffer ? 'wait' : 'reply', true);
}
