import type { AgentSettings } from '../../../shared/agent.ts';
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
  repetition: 'The creator has just said nearly the same.',
  empty_body: 'There is no text to send.',
  identity_claim: 'The text speaks of being a person or a machine.',
  age_mentioned: 'The text speaks of an age under 18.',
  machine_talk: 'The text sounds like a machine or a template.',
  off_platform: 'The text names contacts, links or payments outside Fansly.',
  meeting: 'The text speaks of meeting.',
  forbidden_phrase: 'The text holds a phrase that the playbook forbids.',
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
      return ofText(
        code,
        `Ondi is ${percent(confidence)} sure; the playbook asks for ${percent(threshold)}.`,
      );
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
  if (ageRisk) return 'This chat mentions an age under 18.';
  if (riskLevel === 'low') return '';
  if (intent === 'complaint') return 'The fan complains.';
  return intent === 'identity' ? 'The fan asks who writes to them.' : 'The fan sounds desperate.';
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
    asked.some(isPlainRefusal) && ofChat('refusal', 'The fan has said no.'),
    lacksFacts(asked, answer, settings) &&
      ofChat('persona_unknown', 'This is about the creator’s age or home, which the playbook doesn’t tell.'),
    otherPrice !== '' &&
      ofText('other_price', `The text says “${otherPrice}”, but the fan pays $${dollars(priceCents!)}.`),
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
