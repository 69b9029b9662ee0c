/** Sends a message through Fansly's own composer, as a person would, and proves that it arrived. */
import type { PageContext } from '../context.ts';
import type { SentMessage } from '../delivery/checks.ts';
import type { OwnProof } from '../delivery/own-proof.ts';
import type { SendAttempt } from '../delivery/send-lock.ts';
import type { ResolveMediaLookup } from '../vault/media-lookup.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import type { FindMissingMedia } from '../vault/missing-media.ts';
import { attachVaultMediaItems, type VaultAttachResult } from './attach-media.ts';
import { withStageTimeout } from './budget.ts';
import type { Hands } from './hands.ts';
import { holdSend } from './hold-send.ts';
import { clearLeftovers } from './leftovers.ts';
import type { MediaControl } from './media-control.ts';
import { setRequirePurchasePrice } from './price.ts';
import { STAGING_PRIORITY, type StageRequest } from './request.ts';
import { failed, StageStop, type StageResult, type StageStep } from './result.ts';
import { sendText, type SendTextNeeds } from './send-text.ts';
import { attachedMedia, requireMedia } from './thumbnails.ts';

/**
 * The whole object is handed on to sendText and, with the hands of the stage added, to
 * attachVaultMediaItems.
 */
export interface ComposerNeeds extends SendTextNeeds, Pick<PageContext, 'document'> {
  /** Hands that stop when the signal says so. */
  handsUntil: (signal: AbortSignal) => Hands;
  resolveMediaLookup: ResolveMediaLookup;
  findMissingMedia: FindMissingMedia;
  lookIntoVault: () => Promise<unknown>;
  mediaControl: MediaControl;
  readMessageIds: (groupId: string, options: RequestOptions) => Promise<string[] | undefined>;
}

/**
 * Each stage has a limit of its own, so a slow one takes no time from the next. Sending has none
 * here: its hands get a signal that nobody aborts.
 */
const BUDGETS_MS = { reading: 10_000, paid: 30_000, preview: 18_000, price: 5_000, clearing: 5_000 };

const options = { priority: STAGING_PRIORITY };

/**
 * Reads, attaches the paid media, sets the price, attaches the previews and sends. A stage that
 * fails throws a StageStop, which the catch below turns into a failed result with the steps so
 * far.
 */
export async function sendViaFanslyComposerDom(
  needs: ComposerNeeds,
  { text, paidMedia, previewMedia, priceCents }: StageRequest,
  groupId: string,
  attempt: SendAttempt,
): Promise<StageResult> {
  const { clock, document, handsUntil } = needs;
  const steps: StageStep[] = [];
  // The thumbnails seen after the latest attaching, for the last look before the click. It stays 0
  // for a message without media.
  let attachedCount = 0;
  // Binds the hands to the signal of the limit, so that they stop when the time is up and the
  // fallback is answered.
  const within = <Result>(limitMs: number, fallback: Result, work: (hands: Hands) => Promise<Result>) =>
    withStageTimeout(clock, limitMs, (signal) => work(handsUntil(signal)), fallback);

  const hasMedia = paidMedia.length + previewMedia.length > 0;

  /** In another chat nothing is touched. */
  const clearMessage = () => within(BUDGETS_MS.clearing, undefined, clearLeftovers).catch(() => undefined);

  // All that is needed is read first: media and text must not stand in the composer for anybody else to send.
  const sent = await within(BUDGETS_MS.reading, unread(), (hands) => hands.waitFor(read()));
  // Begins only after the reading, so an error there leaves nothing to release. From here on the
  // finally below lets go on every way out.
  const letGo = holdSend(handsUntil(new AbortController().signal), () => attachedMedia(document).length > 0);
  try {
    await needs.ownMessages.settled();
    const paid = await attach('paid', paidMedia);
    // Fansly offers a preview only for media that have a price.
    await setPrice(paid);
    await attach('preview', previewMedia);
    // The await matters: without it the finally would let go while the message is still being
    // sent, and a failure would pass the catch by.
    return await send();
  } catch (error) {
    // Once the attempt has left unsent, the message may be on its way. The error goes to the
    // caller, and the composer isn't cleared.
    if (attempt.state() !== 'unsent') throw error;
    const reason = findMove() ?? (error as Error).message;
    // Comes before the error is sorted, so that an unexpected one, which is thrown again, doesn't
    // leave media or words behind either.
    await clearMessage();
    if (!(error instanceof StageStop)) throw error;
    if (reason !== 'tile_not_found') return failed(reason, steps);
    const missingMedia = await needs.findMissingMedia([...paidMedia, ...previewMedia], options);
    return { ...failed(reason, steps), ...(missingMedia.length > 0 && { missingMedia }) };
  } finally {
    letGo();
  }

  /** Once another chat is open, whatever else was missed is missing because of that. */
  function findMove(): string | undefined {
    // mayGoOn throws when the hands must stop, and its message then replaces the reason of the
    // stage that failed.
    try {
      handsUntil(new AbortController().signal).mayGoOn();
    } catch (error) {
      return (error as Error).message;
    }
  }

  // Also the fallback of the reading: if that takes more than 10 seconds, the message still goes
  // out, but its proof has to do without earlier ids and files.
  function unread(): SentMessage {
    // However many media go along, they arrive as one bundle, and a preview as part of its medium.
    return { groupId, messageId: '', content: text, expectedAttachmentCount: hasMedia ? 1 : 0, priceCents };
  }

  // Both are read side by side under the one limit. The ids are taken before anything is attached,
  // so the new message can't be among them.
  async function read(): Promise<SentMessage> {
    const [earlierIds, files] = await Promise.all([needs.readMessageIds(groupId, options), findFiles()]);
    return { ...unread(), earlierIds, ...files };
  }

  async function attach(mode: 'paid' | 'preview', media: readonly MediaReference[]) {
    const requested = media.length;
    // Nothing to attach counts as done. The price counts as set only when there is none, so
    // setPrice still does its work for a message with a price but no paid media.
    if (requested === 0) return { attached: 0, requested, uploaded: true, priceSet: priceCents === 0 };
    const late: VaultAttachResult = { attached: 0, requested, reason: 'attach_timeout' };
    const report = await within(BUDGETS_MS[mode], late, (hands) =>
      attachVaultMediaItems({ ...needs, hands }, media, mode, mode === 'paid' ? priceCents : 0),
    );
    steps.push({ step: `attach_${mode}_media`, ...report, viaDom: true });
    // Fewer thumbnails than media are accepted, none are not: 3 media attached and uploaded with 1
    // thumbnail in sight pass, and attachedCount becomes 1.
    const isAttached = report.attached === requested && report.uploaded && report.thumbnailsVisible !== 0;
    // When only some tiles were chosen the report has no reason: 2 of 3 paid media give
    // paid_media_attach_failed, not tile_not_found.
    if (!isAttached) throw new StageStop(report.reason ?? `${mode}_media_attach_failed`);
    attachedCount = report.thumbnailsVisible ?? 0;
    return report;
  }

  async function setPrice(paid: VaultAttachResult) {
    if (priceCents === 0) return;
    // The upload dialog may have taken the price along with the media. Then the composer's own
    // price control is left alone.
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

  async function findFiles(): Promise<Pick<SentMessage, 'files' | 'previewFiles'>> {
    const media = [...paidMedia, ...previewMedia];
    const lookups = await Promise.all(media.map((item) => needs.resolveMediaLookup(item, options)));
    const files = lookups.map(({ mediaId }) => mediaId);
    // One unknown file drops both lists, since a shorter list would also shift the border between
    // paid media and previews. With 2 paid and 1 preview, the first two ids become files and the
    // third previewFiles.
    if (files.includes('')) return {};
    return { files: files.slice(0, paidMedia.length), previewFiles: files.slice(paidMedia.length) };
  }

  async function send(): Promise<StageResult> {
    const outcome = await sendText(needs, {
      hands: handsUntil(new AbortController().signal),
      sent,
      attempt,
      beforeClick: () => requireMedia(document, attachedCount),
      // Words that lack their media are no message.
      isWhole: !hasMedia,
    });
    // Steps are noted before the throw, so that the failed result shows how far the sending came.
    steps.push({ step: 'fill_text', ok: outcome !== 'text_not_filled', viaDom: true });
    if (outcome === 'text_not_filled') throw new StageStop(outcome);
    steps.push({ step: 'send_message', ok: typeof outcome === 'object', viaDom: true });
    // A text as outcome names what stopped the sending, an object is the proof of a delivery.
    if (typeof outcome === 'string') throw new StageStop(outcome);
    return resultOf(outcome);
  }

  async function resultOf(delivery: OwnProof): Promise<StageResult> {
    // It still hangs in the composer, even when a server that failed has kept it.
    if (!delivery.accepted) await clearMessage();
    // Whatever wasn't refused counts as sent, so an unproven message has ok false and sent true.
    return {
      ok: delivery.ok,
      staged: delivery.ok,
      sent: !delivery.refused,
      reason: delivery.ok ? '' : (delivery.reason ?? 'message_delivery_unverified'),
      steps,
      textFilled: true,
      mediaAttached: hasMedia,
      priceSet: priceCents === 0 || delivery.price?.ok === true,
      delivery,
    };
  }
}
