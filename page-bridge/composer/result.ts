import type { MissingMedium } from '../../shared/fansly/staging.ts';
import type { DeliveryCheck } from '../delivery/checks.ts';

export interface StageStep {
  step: 'attach_paid_media' | 'attach_preview_media' | 'set_price' | 'fill_text' | 'send_message';
  [detail: string]: unknown;
}

/** How a staging ended, as the shell and the app window hear it. */
export interface StageResult {
  /** The message went out as asked, and that is proved. */
  ok: boolean;
  staged: boolean;
  /** Empty on success. */
  reason: string;
  mediaAttached: boolean;
  priceSet: boolean;
  textFilled: boolean;
  /** The message has left, whether or not it is proved to have arrived. */
  sent: boolean;
  delivery?: DeliveryCheck;
  /** Nothing was sent, because Fansly doesn't have these. */
  missingMedia?: MissingMedium[];
  steps: StageStep[];
}

export const failed = (reason: string, steps: StageStep[] = []): StageResult => ({
  ok: false,
  staged: false,
  reason,
  mediaAttached: false,
  priceSet: false,
  textFilled: false,
  sent: false,
  steps,
});

/** Why a staging goes no further. Nothing has been sent then. */
export class StageStop extends Error {}
