/** What the end of a staging means to the user. */
import type { PageOperationResult } from '../../../shared/desktop-bridge.ts';
import type { MissingMedium } from '../../../shared/fansly/staging.ts';
import type { TextKey } from '../../shell/texts/dictionary/index.ts';

export interface StageStep {
  step?: string;
  ok?: boolean;
  attached?: number;
  uploaded?: boolean;
  viaApi?: boolean;
  priceSet?: boolean;
  reason?: string;
  messageId?: string;
  groupId?: string;
  delivery?: SentDelivery;
}

interface SentDelivery {
  messageId?: string;
  /** Fansly's numbers of what the message carries. */
  attachmentIds?: string[];
}

export interface SentMessage {
  messageId: string;
  groupId?: string;
  attachmentIds: string[];
}

export interface StageResult extends PageOperationResult {
  steps?: StageStep[];
  delivery?: SentDelivery;
  /** Only the text went out. */
  partial?: boolean;
  /** The message has left, whether or not it arrived as it was meant. */
  sent?: boolean;
  /** Nothing was sent, because Fansly doesn't have these. */
  missingMedia?: MissingMedium[];
  /** The page has gone without an answer. */
  interrupted?: boolean;
}

export const failedStage = (reason: string): StageResult => ({ ok: false, reason });

export const stepsOf = ({ steps }: StageResult): StageStep[] => (Array.isArray(steps) ? steps : []);

export interface Wanted {
  mediaWanted: boolean;
  priced: boolean;
}

/** Nobody can say that the fan got nothing, so nothing may invite to send it again. */
export const mayHaveArrived = ({ ok, sent, reason }: StageResult): boolean =>
  !ok &&
  (sent === true ||
    reason === 'message_delivery_unverified' ||
    // Only a page that has answered knows that nothing left it.
    (reason === 'stage_timeout' && sent === undefined));

export const wasRefused = ({ reason }: StageResult): boolean =>
  /^(fansly_rate_limited|fansly_api_rejected_|api_post_failed)/.test(reason ?? '');

/** What the user is told. */
export function stageText(result: StageResult, { mediaWanted, priced }: Wanted): TextKey {
  const isFull = mediaWanted || priced;
  if (!result.ok) {
    if (result.reason === 'no_composer' || result.reason === 'no_webview') return 'scriptNoComposer';
    if (result.reason === 'picker_not_found') return 'scriptVaultPickerFailed';
    return isFull ? 'scriptPpvFailed' : 'scriptCopiedFallback';
  }
  const steps = stepsOf(result);
  const attached = (step: StageStep) => Number(step.attached) > 0;
  if (steps.some((step) => step.viaApi && attached(step))) return 'scriptPpvApiSent';
  const mediaArrived = steps.some((step) => attached(step) || step.uploaded || step.viaApi);
  const priceSet = steps.some(
    ({ step, ok, priceSet }) => (step === 'set_price' && ok) || (step === 'attach_paid_media' && priceSet),
  );
  const isComplete = (!mediaWanted || mediaArrived) && (!priced || priceSet);
  if (result.partial || (isFull && !isComplete)) return 'scriptPpvPartial';
  if (result.sent) return isFull ? 'scriptPpvApiSent' : 'scriptTextSent';
  return isFull ? 'scriptPpvSent' : 'scriptInserted';
}

/** The step at which a staging failed, for diagnostics. */
export const failedStep = (result: StageResult): string =>
  stepsOf(result).findLast(
    ({ step, reason, attached }) => reason || (step === 'attach_paid_media' && attached === 0),
  )?.step ?? 'stage';

/** The message that Fansly is known to have, if the page could prove one. */
export function sentMessageOf(result: StageResult): SentMessage | undefined {
  for (const { messageId, delivery, groupId } of [result as StageStep, ...stepsOf(result)]) {
    const id = delivery?.messageId || messageId;
    if (id) return { messageId: id, groupId, attachmentIds: delivery?.attachmentIds ?? [] };
  }
  return undefined;
}
