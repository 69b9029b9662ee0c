import { toNullableInt, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { VaultItemRow } from '../../store/rows.ts';

/** A medium as callers name it: by the id of its vault row and by what Fansly calls it. None of it is trusted. */
export interface NamedMedium {
  vault_item_id?: unknown;
  account_media_id?: unknown;
  fansly_media_id?: unknown;
  media_id?: unknown;
}

/**
 * The creator's vault item that a caller means. An id counts only when it is that creator's item; otherwise the
 * first identity on Fansly that the vault knows decides, with the newest item that has it.
 */
export function findVaultItem(db: Reader, creatorId: number, medium: NamedMedium): VaultItemRow | undefined {
  const id = toNullableInt(medium.vault_item_id);
  const named =
    id !== null &&
    db.get<VaultItemRow>('SELECT * FROM vault_items WHERE id = ? AND creator_id = ?', [id, creatorId]);
  if (named) return named;
  for (const identity of new Set(fanslyIdentities(medium))) {
    const item = db.get<VaultItemRow>(
      `SELECT * FROM vault_items WHERE id = (SELECT MAX(id) FROM (
         SELECT id FROM vault_items WHERE creator_id = @creatorId AND fansly_media_id = @identity
         UNION ALL SELECT id FROM vault_items WHERE creator_id = @creatorId AND account_media_id = @identity
         UNION ALL SELECT id FROM vault_items WHERE creator_id = @creatorId AND media_id = @identity))`,
      { creatorId, identity },
    );
    if (item) return item;
  }
  return undefined;
}

const fanslyIdentities = (medium: NamedMedium): string[] =>
  [medium.account_media_id, medium.fansly_media_id, medium.media_id]
    .map((value) => toText(value).trim())
    .filter(Boolean);
