/** A staging of paid media through Fansly's API, without any use of the composer. */
import type { PageContext } from '../context.ts';
import type { ApiDeliveryResult, AttachMediaViaFanslyApi } from '../delivery/api-delivery.ts';
import type { SendAttempt } from '../delivery/send-lock.ts';
import { withStageTimeout } from './budget.ts';
import { STAGING_PRIORITY, type StageRequest } from './request.ts';
import type { StageResult } from './result.ts';

const BUDGET_MS = 25_000;
/** A medium whose file is unknown may be known after a fresh look into the vault. */
const UNRESOLVED = ['missing_media_id', 'media_not_resolved', 'bundle_media_not_resolved'];

export interface ApiStagingNeeds extends Pick<PageContext, 'clock'> {
  attachMediaViaFanslyApi: AttachMediaViaFanslyApi;
  syncVaultLibraryNow: () => Promise<unknown>;
}

export async function sendThroughApi(
  { clock, attachMediaViaFanslyApi, syncVaultLibraryNow }: ApiStagingNeeds,
  { text, priceCents, paidMedia }: StageRequest,
  groupId: string,
  attempt: SendAttempt,
): Promise<StageResult> {
  const requested = paidMedia.length;
  const late: ApiDeliveryResult = { attached: 0, requested, reason: 'api_attach_timeout', viaApi: true };
  const deliver = () =>
    withStageTimeout(
      clock,
      BUDGET_MS,
      (signal) =>
        attachMediaViaFanslyApi(paidMedia, priceCents, {
          groupId,
          content: text,
          attempt,
          signal,
          priority: STAGING_PRIORITY,
        }),
      late,
    );

  const first = await deliver();
  const isUnresolved = UNRESOLVED.includes(first.reason ?? '');
  const result = isUnresolved
    ? await syncVaultLibraryNow()
        .then(deliver)
        .catch(() => first)
    : first;

  if (result.confirmed) attempt.note({ state: 'confirmed' });
  const arrived = result.confirmed === true || result.delivery?.reason === 'price_not_set';
  const priceSet = priceCents === 0 || result.priceSet === true;
  const ok = result.confirmed === true && priceSet;
  const reason =
    result.reason ?? result.delivery?.reason ?? (priceSet ? 'media_attach_failed' : 'price_not_set');
  return {
    ok,
    staged: ok,
    reason: ok ? '' : reason,
    mediaAttached: arrived,
    priceSet,
    textFilled: arrived && text !== '',
    sent: !['unsent', 'refused'].includes(attempt.state()),
    steps: [{ step: 'attach_paid_media', ...result }],
  };
}
