import { toText } from '../../base/values.ts';

interface PreviewRow {
  account_media_id: string;
  media_id: string;
  local_path: string;
}

/** A creator's media that have a preview in the vault. */
export const selectPreviews = `SELECT account_media_id, media_id, local_path FROM vault_items
  WHERE creator_id = @creatorId AND COALESCE(local_path, '') <> ''`;

/**
 * Shows what was sold. Purchases are stored with the addresses of their previews, which run out, or without any; the
 * vault's are read anew all the time.
 */
export function createPreviews(rows: readonly PreviewRow[]) {
  const paths = new Map(
    rows.flatMap((row) => [row.account_media_id, row.media_id].map((id) => [id, row.local_path] as const)),
  );
  paths.delete('');
  /** The preview of a medium by the names that Fansly has for it, else the address that came with the purchase. */
  return (ids: readonly unknown[], address: unknown): string =>
    ids.map((id) => paths.get(toText(id).trim())).find(Boolean) ?? toText(address);
}

export type Previews = ReturnType<typeof createPreviews>;
