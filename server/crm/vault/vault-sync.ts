/*
 * Writes media into vault_items, either a whole list read from a creator's vault or one medium
 * entered by hand. The list goes through readItem, which settles spellings, fallbacks and lengths;
 * each result then updates the row with the same creator, medium and album, or is inserted if
 * there is none. The entry by hand skips that lookup, inserts directly and returns the id of its
 * row.
 */
import { refuse } from '../../base/errors.ts';
import { cents, type JsonObject, recordOf, toNumber, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';

/**
 * Stores what was read in the creator's Fansly vault. One medium in two albums is two rows. What the reading leaves
 * open (a preview, an identity, a duration) stays as known, and media that it lacks are kept: scripts and sales
 * point to them. Fansly lists the newest media first, so they are stored last.
 */
export function storeVaultItems(db: Writer, creatorId: number, items: JsonObject[]): void {
  db.transaction(() => {
    // If a list names a medium twice in one album, the entry nearer the top is written later and
    // updates the row of the other.
    for (const item of items.map(readItem).reverse()) {
      // The identity is part of the key for the update below. It is empty when none of the ids
      // that readItem tries holds text.
      if (!item.fanslyMediaId) continue;
      // The price is not among the updated columns, so the one from the first insert stays. Title,
      // category, file name and types are overwritten even by defaults.
      const { changes } = db.run(
        `UPDATE vault_items SET title = @title, category = @category, custom_filename = @customFilename,
           mimetype = @mimetype, media_type = @mediaType, tags = '[]',
           local_path = COALESCE(@preview, local_path),
           account_media_id = COALESCE(NULLIF(@accountMediaId, ''), account_media_id),
           media_id = COALESCE(NULLIF(@mediaId, ''), media_id),
           duration_seconds = COALESCE(@duration, duration_seconds)
         WHERE creator_id = @creatorId AND fansly_media_id = @fanslyMediaId AND album_id = @albumId`,
        { ...item, creatorId },
      );
      // SQLite counts matched rows, even those whose values stay the same, so 0 means that this
      // album has no row for the medium yet.
      if (changes > 0) continue;
      db.run(
        `INSERT INTO vault_items (creator_id, title, category, album_id, local_path, fansly_media_id,
           account_media_id, media_id, custom_filename, mimetype, media_type, duration_seconds, price_cents, tags)
         VALUES (@creatorId, @title, @category, @albumId, @preview, @fanslyMediaId,
           @accountMediaId, @mediaId, @customFilename, @mimetype, @mediaType, @duration, @priceCents, '[]')`,
        { ...item, creatorId },
      );
    }
  });
}

function readItem(input: JsonObject) {
  const media = recordOf(input.media);
  const text = (...values: unknown[]) => values.map(toText).find(Boolean) ?? '';
  const accountMediaId = text(input.account_media_id, input.accountMediaId).trim();
  const mediaId = text(input.media_id, input.mediaId, media.id).trim();
  const customFilename = text(input.custom_filename, input.customFilename).trim().slice(0, 160);
  // NaN tells a missing type from a real 0, and is stored as null.
  const mediaType = toNumber(input.media_type ?? input.mediaType, NaN);
  // A 0 falls through to the other spelling. 61.4 becomes 61; what rounds to 0 or less becomes
  // null below, which lets the update keep the known duration.
  const duration = Math.round(toNumber(input.duration_seconds || input.durationSeconds));
  return {
    accountMediaId,
    mediaId,
    fanslyMediaId: text(input.fansly_media_id, input.fanslyMediaId, accountMediaId, mediaId).trim(),
    customFilename,
    mimetype: text(input.mimetype, media.mimetype).trim().slice(0, 80),
    mediaType: Number.isNaN(mediaType) ? null : mediaType,
    duration: duration > 0 ? duration : null,
    title: (text(input.title, customFilename) || 'Vault media').slice(0, 120),
    category: text(input.category) || 'All',
    albumId: text(input.album_id, input.albumId),
    preview: text(input.local_path, input.localPath) || null,
    priceCents: Math.max(0, Math.round(toNumber(input.price_cents))),
  };
}

/** Adds one medium by hand. */
export function addVaultItem(db: Writer, creatorId: number, input: JsonObject): number {
  const price = input.price ?? '';
  // A missing or empty price passes. The NaN fallback marks what can't be read as a number.
  if (price !== '' && Number.isNaN(toNumber(price, NaN))) refuse(400, 'Price must be a number');
  return db.run(
    `INSERT INTO vault_items (creator_id, title, category, local_path, fansly_media_id, price_cents, tags)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    [
      creatorId,
      toText(input.title) || 'Untitled',
      toText(input.category) || 'PPV',
      toText(input.localPath) || null,
      toText(input.fanslyMediaId) || null,
      cents(price),
      toText(input.tags),
    ],
  ).id;
}
