/*
 * Decides whether a generated draft may be sent without a person, by collecting reasons against
 * it. The draft is compared with the creator's latest own messages, its confidence with the
 * profile's threshold, and its wording with the checks for unfit text. All checks run even after
 * one has failed, so the verdict names every reason found and not just the first.
 */
import type { CreatorVoiceProfile } from '../../shared/agent.ts';
import { toNumber } from '../base/values.ts';
import type { ConversationClassification } from './classify.ts';
import { speaksOfOwnNature } from './own-nature.ts';
import { DEFAULT_CREATOR_VOICE_PROFILE, normalizeCreatorVoiceProfile } from './profile.ts';
import { unfitText } from './unfit-text.ts';
import { clean, type ConversationMessage, isOwn, tokensOf } from './text.ts';

export interface RepetitionCheck {
  duplicate: boolean;
  maxOverlap: number;
  repeated: boolean;
}

/** Whether the creator has just said the same. */
function repetitionSignals(
  candidate: unknown = '',
  messages: readonly ConversationMessage[] = [],
): RepetitionCheck {
  const text = clean(candidate, 1000).toLowerCase();
  // The last 12 are taken from the end, so the messages must come oldest first.
  const recent = messages
    .filter(isOwn)
    .slice(-12)
    .map(({ body }) => clean(body, 1000).toLowerCase());
  const duplicate = recent.includes(text);
  const words = tokensOf(text);
  const overlaps = recent.map((other) => {
    const otherWords = tokensOf(other);
    // Shared words divided by all distinct words of both texts. Five words against four with four
    // shared give 4 / 5 = 0.8, which is a repetition; four against four with three shared give 3 /
    // 5 = 0.6, which is not.
    const shared = [...words].filter((word) => otherWords.has(word)).length;
    const together = words.size + otherWords.size - shared;
    return together === 0 ? 1 : shared / together;
  });
  // The 0 covers a chat without own messages. The limit is tested on the unrounded value, so
  // 0.7196 is reported as 0.72 but doesn't count as repeated.
  const maxOverlap = Math.max(0, ...overlaps);
  return {
    duplicate,
    maxOverlap: Math.round(maxOverlap * 1000) / 1000,
    repeated: duplicate || maxOverlap >= 0.72,
  };
}

/**
 * `safe` is true exactly when `reasons` is empty.
 */
export interface AutoSendVerdict {
  safe: boolean;
  reasons: string[];
  threshold: number;
  confidence: number;
  repetition: RepetitionCheck;
}

export interface AutoSendCandidate {
  body?: string;
  message?: string;
  confidence?: unknown;
  requiresHumanReview?: unknown;
}

/** Whether a generated draft may go out without a person. Any reason against it is enough. */
export function autoSendValidation(input: {
  draft?: AutoSendCandidate;
  classification?: {
    [Name in keyof ConversationClassification]?: ConversationClassification[Name] | undefined;
  };
  profile?: Partial<CreatorVoiceProfile>;
  messages?: readonly ConversationMessage[];
  /** What the operator never wants to read in the creator's name. */
  forbiddenPhrases?: readonly string[];
}): AutoSendVerdict {
  const { draft = {}, classification = {}, profile = DEFAULT_CREATOR_VOICE_PROFILE, messages = [] } = input;
  // An empty `body` falls through to `message` as well.
  const body = draft.body || draft.message || '';
  const repetition = repetitionSignals(body, messages);
  const confidence = Math.min(1, Math.max(0, toNumber(draft.confidence)));
  const threshold = normalizeCreatorVoiceProfile(profile).autoSendThreshold;
  const { riskLevel, ageRisk } = classification;
  // A missing risk level adds no risk reason, but then the draft needs an explicit
  // `requiresHumanReview: false` to avoid 'model_review_required'. Checks that don't apply leave a
  // value that isn't a string, which the filter drops.
  const reasons = [
    riskLevel !== undefined && riskLevel !== 'low' && `risk_${riskLevel}`,
    ageRisk && 'age_risk',
    repetition.repeated && 'repetition',
    confidence < threshold && 'confidence_below_threshold',
    draft.requiresHumanReview !== false && riskLevel !== 'low' && 'model_review_required',
    !body.trim() && 'empty_body',
    speaksOfOwnNature(body) && 'identity_claim',
    ...unfitText(body, input.forbiddenPhrases),
  ].filter((reason) => typeof reason === 'string');
  return { safe: reasons.length === 0, reasons, threshold, confidence, repetition };
}
