import type { AgentSettings } from '../../../shared/agent.ts';
import { holdReason } from '../../../shared/hold-reasons.ts';
import type { AutoSendVerdict } from '../../creator-voice-engine/auto-send.ts';
import type { ConversationClassification } from '../../creator-voice-engine/classify.ts';
import { lacksFacts } from '../../creator-voice-engine/persona.ts';
import { type ConversationMessage, isOwn, unansweredTexts } from '../../creator-voice-engine/text.ts';
import { otherPriceIn } from '../offers/named-price.ts';
import { isPlainRefusal } from '../offers/refusals.ts';

/** Of a draft that came too late. Where a person wanted to send it, the chat stays theirs. */
export const newerMessageCode = 'newer_message';
export const newerMessageReason = 'A newer Fansly message arrived before this reply was sent.';

/** Why a person should see an answer before the fan does. */
export interface Doubt {
  code: string;
  /** For the person who decides. Nothing where the model's own reason tells it. */
  says: string;
  /** True of the chat whatever is answered, so it stays when another draft is written. */
  isOfChat: boolean;
}

const ofChat = (code: string, says: string): Doubt => ({ code, says, isOfChat: true });
const ofText = (code: string, says: string): Doubt => ({ code, says, isOfChat: false });

const verdictSays: Record<string, string> = {
  repetition: holdReason('repetition'),
  empty_body: holdReason('emptyBody'),
  identity_claim: holdReason('identityClaim'),
  age_mentioned: holdReason('ageInText'),
  machine_talk: holdReason('machineTalk'),
  off_platform: holdReason('offPlatform'),
  meeting: holdReason('meeting'),
  forbidden_phrase: holdReason('forbiddenPhrase'),
};

/** What the general checks of a text found, in words. */
export function verdictDoubts(
  { reasons, confidence, threshold }: AutoSendVerdict,
  classification: Pick<ConversationClassification, 'intent' | 'riskLevel' | 'ageRisk'>,
): Doubt[] {
  return reasons.map((code) => {
    if (code === 'age_risk' || code.startsWith('risk_')) return ofChat(code, riskSays(classification));
    if (code === 'model_review_required') return ofChat(code, '');
    if (code === 'confidence_below_threshold') {
      const percent = (share: number) => `${Math.floor(share * 1000) / 10}%`;
      return ofText(code, holdReason('unsure', percent(confidence), percent(threshold)));
    }
    return ofText(code, verdictSays[code] ?? '');
  });
}

/** Nothing when only the model sees a risk. */
export function riskSays({
  intent,
  riskLevel,
  ageRisk,
}: Pick<ConversationClassification, 'intent' | 'riskLevel' | 'ageRisk'>): string {
  if (ageRisk) return holdReason('ageMentioned');
  if (riskLevel === 'low') return '';
  if (intent === 'complaint') return holdReason('complaint');
  return holdReason(intent === 'identity' ? 'identity' : 'despair');
}

export interface DoubtfulChat {
  messages: readonly ConversationMessage[];
  settings: Pick<AgentSettings, 'personaAge' | 'personaLocation'>;
  /** What the fan pays for the offer that the answer makes or speaks of. */
  priceCents?: number | undefined;
}

/** What else speaks against an answer in this chat. */
export function doubtsAbout({ messages, settings, priceCents }: DoubtfulChat, answer: string): Doubt[] {
  const newest = messages.findLast((message) => !isOwn(message))?.body ?? '';
  const asked = [...unansweredTexts(messages), newest];
  const otherPrice = priceCents === undefined ? '' : otherPriceIn(answer, priceCents);
  return [
    asked.some(isPlainRefusal) && ofChat('refusal', holdReason('refusal')),
    lacksFacts(asked, answer, settings) && ofChat('persona_unknown', holdReason('personaUnknown')),
    otherPrice !== '' &&
      ofText('other_price', holdReason('otherPrice', otherPrice, `$${dollars(priceCents!)}`)),
  ].filter((doubt) => doubt !== false);
}

const dollars = (cents: number) => (cents / 100).toFixed(cents % 100 ? 2 : 0);

/** Sentences that each stand once, a line each. */
export const linesOf = (...texts: string[]): string =>
  [
    ...new Set(
      texts
        .flatMap((text) => text.split('\n'))
        .map((line) => line.trim())
        .filter(Boolean),
    ),
  ].join('\n');
