/** An alert as it is made of whatever tells of a sale, and how its parts are read. */
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { cleanPurchaseText, UNKNOWN_BUYER } from '../../shared/fansly/purchase-text.ts';
import type { FanslyRecord } from '../../shared/fansly/records.ts';

const TOAST = 'dom-toast';
/** These tell only that some total has risen: neither who paid nor for what. */
const VAGUE_TRANSPORTS = ['header-revenue', 'revenue-delta'];
const NOBODY = [UNKNOWN_BUYER.toLowerCase(), 'a customer', 'customer', 'fan', ''];

export function normalizePurchaseAlert(input: FanslyRecord, now: string): PurchaseAlert {
  const text = (max: number, ...values: unknown[]) => cleanPurchaseText(values.find(Boolean), max);
  const amountCents = Math.round(Number(input.amountCents ?? Number(input.amount ?? 0) * 100));
  const currency = text(8, input.currency).toUpperCase();
  const buyer = text(80, input.buyer, input.user, input.fanName) || UNKNOWN_BUYER;
  const kind = /tip/i.test(text(120, input.kind, input.type)) ? 'tip' : 'purchase';
  const rawText = text(240, input.rawText);
  const chatAccountId = text(120, input.chatAccountId);
  const chatHandle = text(100, input.chatHandle);
  return {
    amountCents: amountCents > 0 && Number.isFinite(amountCents) ? amountCents : 0,
    currency: /^[A-Z]{3}$/.test(currency) ? currency : 'USD',
    buyer,
    creator: text(80, input.creatorName, input.creator),
    kind,
    rawText,
    fingerprint:
      text(320, input.fingerprint, input.sourceHash) ||
      [kind, buyer, amountCents, rawText].join(':').slice(0, 320),
    transport:
      text(400, input.transport)
        .replace(/[^\w-]/g, '')
        .slice(0, 40) || TOAST,
    creatorId: Number(input.creatorId) || null,
    chatGroupId: text(120, input.chatGroupId),
    chatAccountId,
    chatHandle,
    fanslyMediaId: text(180, input.fanslyMediaId, input.mediaId),
    fanslyFileId: text(180, input.fanslyFileId),
    chatDisplayName: text(120, input.chatDisplayName),
    chatIdentityVerified: Boolean(input.chatIdentityVerified && (chatAccountId || chatHandle)),
    detectedAt: typeof input.detectedAt === 'string' && input.detectedAt ? input.detectedAt : now,
  };
}

export const isVague = ({ transport }: Pick<PurchaseAlert, 'transport'>): boolean =>
  VAGUE_TRANSPORTS.includes(transport);

export const isToast = ({ transport }: Pick<PurchaseAlert, 'transport'>): boolean => transport === TOAST;

/** Whether Fansly itself has recorded the sale, with a number, its price and its chat. All else is text. */
export const isRecorded = (alert: PurchaseAlert): boolean =>
  isNumbered(alert) && alert.chatGroupId !== '' && !isToast(alert) && !isVague(alert);

/** A notification tells neither the buyer nor a tip from a purchase. Its chat tells the buyer alone. */
export const knowsKind = ({ transport, chatGroupId }: PurchaseAlert): boolean =>
  transport === TOAST || !chatGroupId;

/** Whether Fansly's own number of the sale is known. Otherwise its fingerprint is made of what was said of it. */
export const isNumbered = ({ fingerprint }: Pick<PurchaseAlert, 'fingerprint'>): boolean =>
  /^fansly:\d{10,}$/.test(fingerprint);

/** A buyer's name as it is compared; empty when it names nobody. */
export function buyerKey(buyer: string): string {
  const name = buyer.replace(/^@/, '').trim().toLowerCase();
  return NOBODY.includes(name) ? '' : name;
}

/** The buyer as people know them; empty when the alert names nobody. */
export const buyerNameOf = ({ buyer, chatDisplayName, chatHandle, chatIdentityVerified }: PurchaseAlert) =>
  (buyerKey(buyer) && buyer) || (chatIdentityVerified && (chatDisplayName || chatHandle)) || '';

/** The amount as Swedes write it. */
export function purchaseAmountLabel({
  amountCents,
  currency,
}: Pick<PurchaseAlert, 'amountCents' | 'currency'>): string {
  const amount = amountCents / 100;
  try {
    return amount.toLocaleString('sv-SE', { style: 'currency', currency });
  } catch {
    return `${amount.toFixed(2)} ${currency}`;
  }
}
