import { firstText, recordOf } from '../../shared/fansly/records.ts';

/** A medium as a script or an offer names it: a `ScriptMediaItem` or anything of its kind. */
export type MediaReference = Readonly<Record<string, unknown>>;

export const readPrice = (value: unknown): number => Math.max(0, Number(value) || 0);

export const readMedia = (value: unknown): MediaReference[] =>
  Array.isArray(value) ? value.map(recordOf) : [];

/** Equal for the same media, whichever way the request came. */
export const mediaKey = (media: readonly MediaReference[]): string[] =>
  media.map((item) =>
    firstText(
      item.media_id,
      item.mediaId,
      item.fansly_media_id,
      item.account_media_id,
      item.vault_item_id,
      item.title,
    ),
  );
