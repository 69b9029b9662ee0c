/** Hands the service a purchase that was read from a creator's chats, as evidence and without any announcement. */
import { z } from 'zod';
import { isPicture } from '../../shared/pictures.ts';
import { creatorIdFromWebContents } from '../browser-view-lifecycle.ts';
import type { Page } from '../platform/platform.ts';
import type { ServiceAnswer, ServiceClient } from '../service/client.ts';

const text = z.string().catch('');
const thumbnail = { thumbnailUrl: text, thumbnailAddress: text };
const media = z
  .object({
    ...thumbnail,
    accountMediaId: text,
    mediaId: text,
    title: text,
    itemCount: z.number().catch(1),
    items: z.array(z.looseObject(thumbnail)).catch([]),
  })
  .partial();

/** The open chat shows the pictures themselves. What is stored of a purchase tells where they lie. */
const addressOf = ({ thumbnailUrl = '', thumbnailAddress = '' }) =>
  isPicture(thumbnailUrl) ? thumbnailAddress : thumbnailUrl;

/** What the import reads of a purchase; a page may send more. */
const ppvPurchase = z.looseObject({
  id: z.string().min(1),
  amountCents: z.number().catch(0),
  currency: text,
  messageText: text,
  description: text,
  createdAt: text,
  sentAt: text,
  groupId: text,
  media: media.catch({}),
  fan: z.unknown().optional(),
});

/** The service will never take this purchase. After any other failure it may. */
export class PurchaseRefused extends Error {}

/** Answers what the service made of a purchase that was read in this page. Fails when the service refuses it. */
export type PersistRevenueLabPurchase = (
  page: Pick<Page, 'partition'>,
  purchase: unknown,
) => Promise<ServiceAnswer['body']>;

export const createPurchaseImport =
  (service: Pick<ServiceClient, 'post'>): PersistRevenueLabPurchase =>
  async (page, purchase) => {
    const { success, data } = ppvPurchase.safeParse(purchase);
    if (!success) throw new PurchaseRefused('malformed purchase');
    const { media = {}, ...sold } = data;
    const purchaseImport = {
      creatorId: creatorIdFromWebContents(page),
      type: 'purchase',
      amountCents: sold.amountCents,
      currency: sold.currency || 'USD',
      sourceHash: sold.id,
      rawText: sold.messageText || sold.description || 'Fansly verified PPV purchase',
      createdAt: sold.createdAt || sold.sentAt,
      fanslyMediaId: media.accountMediaId || media.mediaId || '',
      mediaTitle: media.title || sold.description || 'Fansly PPV',
      mediaThumbnailUrl: addressOf(media),
      mediaItemCount: media.itemCount || 1,
      mediaItems: (media.items ?? []).map(({ thumbnailAddress, ...item }) => ({
        ...item,
        thumbnailUrl: addressOf({ ...item, thumbnailAddress }),
      })),
      ppvCaption: sold.messageText,
      messageText: sold.messageText,
      suppressNotification: true,
      chatGroupId: sold.groupId,
      fan: sold.fan,
    };
    const { ok, status, body } = await service.post(
      '/api/internal/purchase',
      purchaseImport,
      page.partition?.name,
    );
    if (status >= 400 && status < 500) throw new PurchaseRefused(`purchase import HTTP ${status}`);
    if (!ok) throw new Error(`purchase import HTTP ${status}`);
    return body;
  };

const tip = z.object({
  id: z.string().min(1),
  type: z.enum(['tip', 'live']),
  aggregated: z.literal(true),
  amountCents: z.number().positive(),
  createdAt: z.string().min(1),
});
/** The newest come first. */
const MAX_TIPS = 1_000;

/** Tells the service of all tips that Fansly's ledger holds of a fan. It knows which of them are booked. */
export type ReportLedgerTips = (
  page: Pick<Page, 'partition'>,
  ledger: {
    fan: unknown;
    purchases: readonly unknown[];
    /** All that they have paid, where that is known. */
    payments: unknown;
    spent?: { cents: number; until: unknown } | undefined;
  },
) => Promise<void>;

export const createLedgerTipsReport =
  (service: Pick<ServiceClient, 'post'>): ReportLedgerTips =>
  async (page, { fan, purchases, payments, spent }) => {
    const tips = purchases.flatMap((row) => tip.safeParse(row).data ?? []).slice(0, MAX_TIPS);
    if (tips.length === 0 && !spent) return;
    const report = { creatorId: creatorIdFromWebContents(page), fan, tips, payments, spent };
    await service.post('/api/internal/fan-tips', report, page.partition?.name);
  };
