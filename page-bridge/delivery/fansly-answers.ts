/** How Fansly's answers on media and messages are read. */
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';

/** Fansly counts prices in thousandths of a dollar. */
export const fanslyApiPriceUnits = (priceCents: unknown): number =>
  Math.max(0, Math.round((Number(priceCents) || 0) * 10));

export { recordsOf };

/** The prices on an account medium or a bundle. */
export const flagPrices = (medium: unknown): number[] =>
  recordsOf(recordOf(recordOf(medium).permissions).permissionFlags).map(({ price }) => Number(price) || 0);

export const firstFlagPrice = (medium: unknown): number => flagPrices(medium)[0] ?? 0;

export const highestFlagPrice = (...media: unknown[]): number => Math.max(0, ...media.flatMap(flagPrices));

export const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

export const normalizedMessageContent = (message: FanslyRecord): string =>
  oneLine(firstText(message.content, message.text));

export const messageAttachmentIds = (message: FanslyRecord): string[] =>
  recordsOf(message.attachments)
    .map(({ contentId, id }) => firstText(contentId, id))
    .filter(Boolean);
