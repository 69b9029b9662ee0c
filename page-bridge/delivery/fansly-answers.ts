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

/** Fansly writes times in seconds or in milliseconds. */
export function timeOf(createdAt: unknown): number {
  const time = Number(createdAt);
  return time > 0 && time < 10_000_000_000 ? time * 1_000 : time;
}

/**
 * What an answer tells of the message that was posted. `refused`: it isn't in the chat. `failed`: the server may have
 * kept it all the same. `unknown`: nothing at all.
 */
export function fateOfPost(status: number, payload: FanslyRecord | null) {
  if (status >= 200 && status < 300 && payload?.success === true) return 'accepted';
  // A gateway's own page, or an answer that can't be read, tells nothing about the message behind it.
  if (payload === null && (status < 400 || status > 500)) return 'unknown';
  return status < 500 ? 'refused' : 'failed';
}

export function refusal(status: number): string {
  if (status === 429) return 'fansly_rate_limited';
  return status >= 400 && status < 500 ? `fansly_api_rejected_${status}` : 'api_post_failed';
}
