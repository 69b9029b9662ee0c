/** Sends a message through Fansly's own composer, as a person would, and proves that it arrived. */
import type { PageContext } from '../context.ts';
import type { DeliveryChecks, SentMessage } from '../delivery/checks.ts';
import type { SendAttempt } from '../delivery/send-lock.ts';
import type { ResolveMediaLookup } from '../vault/media-lookup.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import { attachVaultMediaItems, type VaultAttachResult } from './attach-media.ts';
import { withStageTimeout } from './budget.ts';
import type { Hands } from './hands.ts';
import { clearLeftovers } from './leftovers.ts';
import { clickComposerSendButton, fillComposerText } from './message.ts';
import { setRequirePurchasePrice } from './price.ts';
import { STAGING_PRIORITY, type StageRequest } from './request.ts';
import { failed, StageStop, type StageResult, type StageStep } from './result.ts';
import { attachedMedia, requireNoMoreMedia } from './thumbnails.ts';

export interface ComposerNeeds extends Pick<PageContext, 'clock' | 'document'> {
  /** Hands that stop when the signal says so. */
  handsUntil: (signal: AbortSignal) => Hands;
  checks: Pick<DeliveryChecks, 'verifySentMessageDelivery'>;
  resolveMediaLookup: ResolveMediaLookup;
  syncVaultLibraryNow: () => Promise<unknown>;
  readMessageIds: (groupId: string, options: RequestOptions) => Promise<string[] | undefined>;
  fetchMessagingPartnerAccountId: (groupId: string, options: RequestOptions) => Promise<string>;
}

const BUDGETS_MS = { paid: 30_000, preview: 18_000, price: 5_000, message: 5_000, clearing: 5_000 };

const options = { priority: STAGING_PRIORITY };

export async function sendViaFanslyComposerDom(
  needs: ComposerNeeds,
  { text, paidMedia, previewMedia, priceCents }: StageRequest,
  groupId: string,
  attempt: SendAttempt,
): Promise<StageResult> {
  const { clock, document, handsUntil } = needs;
  const steps: StageStep[] = [];
  const within = <Result>(limitMs: number, fallback: Result, work: (hands: Hands) => Promise<Result>) =>
    withStageTimeout(clock, limitMs, (signal) => work(handsUntil(signal)), fallback);

  const earlierIds = needs.readMessageIds(groupId, options);
  const fanAccountId = needs.fetchMessagingPartnerAccountId(groupId, options);
  const hasMedia = paidMedia.length + previewMedia.length > 0;

  /** In another chat nothing is touched. */
  const clearMessage = () => within(BUDGETS_MS.clearing, undefined, clearLeftovers).catch(() => undefined);

  try {
    const paid = await attach('paid', paidMedia);
    // Fansly offers a preview only for media that have a price.
    await setPrice(paid);
    await attach('preview', previewMedia);
    await fillText();
    const sent: SentMessage = {
      groupId,
      messageId: '',
      content: text,
      // However many media go along, they arrive as one bundle, and a preview as part of its medium.
      expectedAttachmentCount: hasMedia ? 1 : 0,
      priceCents,
      ...(await findFiles()),
      earlierIds: await earlierIds,
      fanAccountId: await fanAccountId,
    };
    await pressSend(sent);
    return await confirm(sent);
  } catch (error) {
    if (attempt.state() !== 'unsent') throw error;
    await clearMessage();
    if (!(error instanceof StageStop)) throw error;
    return failed(error.message, steps);
  }

  async function attach(mode: 'paid' | 'preview', media: readonly MediaReference[]) {
    const requested = media.length;
    if (requested === 0) return { attached: 0, requested, uploaded: true, priceSet: priceCents === 0 };
    const late: VaultAttachResult = { attached: 0, requested, reason: 'attach_timeout' };
    const report = await within(BUDGETS_MS[mode], late, (hands) =>
      attachVaultMediaItems({ ...needs, hands }, media, mode, mode === 'paid' ? priceCents : 0),
    );
    steps.push({ step: `attach_${mode}_media`, ...report, viaDom: true });
    const isAttached = report.attached === requested && report.uploaded && report.thumbnailsVisible !== 0;
    if (!isAttached) throw new StageStop(report.reason ?? `${mode}_media_attach_failed`);
    return report;
  }

  async function setPrice(paid: VaultAttachResult) {
    if (priceCents === 0) return;
    const viaUploadModal = paid.priceSet === true;
    const ok =
      viaUploadModal ||
      (await within(BUDGETS_MS.price, false, (hands) => setRequirePurchasePrice(hands, priceCents)));
    steps.push({
      step: 'set_price',
      ok,
      priceCents,
      viaDom: true,
      ...(viaUploadModal && { viaUploadModal }),
    });
    if (!ok) throw new StageStop('price_not_set');
  }

  async function fillText() {
    // Without a text too: whatever the composer still holds would go along.
    const ok = await within(BUDGETS_MS.message, false, async (hands) => fillComposerText(hands, text));
    steps.push({ step: 'fill_text', ok, viaDom: true });
    if (!ok) throw new StageStop('text_not_filled');
  }

  async function findFiles(): Promise<Pick<SentMessage, 'files' | 'previewFiles'>> {
    const media = [...paidMedia, ...previewMedia];
    const lookups = await Promise.all(media.map((item) => needs.resolveMediaLookup(item, options)));
    const files = lookups.map(({ mediaId }) => mediaId);
    if (files.includes('')) return {};
    return { files: files.slice(0, paidMedia.length), previewFiles: files.slice(paidMedia.length) };
  }

  async function pressSend(sent: SentMessage) {
    const ours = attachedMedia(document).length;
    const ok = await within(BUDGETS_MS.message, false, (hands) =>
      clickComposerSendButton(hands, () => {
        requireNoMoreMedia(document, ours);
        attempt.note({ state: 'leaving', sent });
      }),
    );
    steps.push({ step: 'send_message', ok, viaDom: true });
    if (!ok) throw new StageStop('send_button_not_found');
  }

  async function confirm(sent: SentMessage): Promise<StageResult> {
    const delivery = await needs.checks.verifySentMessageDelivery(sent, options);
    if (delivery.ok) {
      attempt.note({ state: 'confirmed', sent: { ...sent, messageId: delivery.messageId ?? '' } });
    } else {
      // A message that Fansly refused still stands in the composer.
      await clearMessage();
    }
    return {
      ok: delivery.ok,
      staged: delivery.ok,
      sent: true,
      reason: delivery.ok ? '' : (delivery.reason ?? 'message_delivery_unverified'),
      steps,
      textFilled: true,
      mediaAttached: hasMedia,
      priceSet: priceCents === 0 || delivery.price?.ok === true,
      delivery,
    };
  }
}
