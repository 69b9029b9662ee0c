/** Reads the media of scripts and of the vault, whatever shape they come in. */
import type { ScriptMediaItem, ScriptRow } from '../../../shared/scripts.ts';

/** A vault item, a script's stored medium, or one as Fansly describes it. */
export type AnyMedium = Readonly<Record<string, unknown>>;
export type MediaRole = ScriptMediaItem['role'];

const text = (...candidates: unknown[]) =>
  candidates
    .map((candidate) => (typeof candidate === 'number' ? String(candidate) : candidate))
    .filter((candidate) => typeof candidate === 'string')
    .map((candidate) => candidate.trim())
    .find(Boolean) ?? '';

export function toScriptMediaItem(item: object, role: MediaRole = 'paid'): ScriptMediaItem {
  const medium = item as AnyMedium;
  const file = medium.media as AnyMedium | undefined;
  const accountMediaId = text(medium.account_media_id, medium.accountMediaId);
  const mediaId = text(medium.media_id, medium.mediaId, file?.id);
  const filename = text(medium.custom_filename, medium.customFilename);
  const type = medium.media_type ?? medium.mediaType;
  return {
    vault_item_id: Number(medium.id ?? medium.vault_item_id) || null,
    fansly_media_id: text(medium.fansly_media_id, medium.fanslyMediaId, accountMediaId, mediaId),
    account_media_id: accountMediaId,
    media_id: mediaId,
    custom_filename: filename,
    path: text(medium.local_path, medium.path),
    title: text(medium.title, filename),
    mimetype: text(medium.mimetype),
    media_type: type == null ? null : Number(type),
    duration_seconds: mediaDurationSeconds(medium) || null,
    role,
  };
}

/** In whole seconds, at least one; 0 when it is unknown. */
export function mediaDurationSeconds(item: object): number {
  const medium = item as AnyMedium;
  const seconds = Number(medium.duration_seconds ?? medium.durationSeconds);
  return seconds > 0 && Number.isFinite(seconds) ? Math.max(1, Math.round(seconds)) : 0;
}

const asStored = (item: Partial<ScriptMediaItem>) => toScriptMediaItem(item, item.role || 'paid');

export const listScriptMediaItems = ({ media_items }: Pick<ScriptRow, 'media_items'>): ScriptMediaItem[] =>
  Array.isArray(media_items) ? media_items.map(asStored) : [];

/** A price needs something to sell: without paid media, the previews are it. */
export function normalizeScriptMediaRoles(
  items: readonly Partial<ScriptMediaItem>[],
  priceCents: number,
): ScriptMediaItem[] {
  const media = items.map(asStored);
  const sellsPreviews = priceCents > 0 && media.every(({ role }) => role === 'preview');
  return sellsPreviews ? media.map((item) => ({ ...item, role: 'paid' })) : media;
}
