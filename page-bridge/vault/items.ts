/** How Fansly's records of albums and media become the vault's. */
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { VaultAlbum, VaultItem, VaultSnapshot } from '../../shared/fansly/vault.ts';

export type Vault = Pick<VaultSnapshot, 'albums' | 'items'>;

/**
 * Consulted only for an album without a title, name or label of its own. The type is turned into
 * text first, so 5000 and '5000' both give "Messages".
 */
const ALBUM_TYPE_NAMES: Record<string, string> = { 38000: 'All', 1000: 'Posts', 5000: 'Messages' };

export const albumIdOf = (album: FanslyRecord): string => firstText(album.id, album.albumId);

/**
 * An album with neither a name nor a listed type is told apart by the end of its id: '123456'
 * becomes "Album 3456", and without an id it is "Album ?".
 */
export const vaultAlbumTypeName = (album: FanslyRecord): string =>
  firstText(album.title, album.name, album.label) ||
  (ALBUM_TYPE_NAMES[String(album.type)] ?? `Album ${albumIdOf(album).slice(-4) || '?'}`);

/** The same medium in two albums is two items. */
export const vaultItemKey = ({ fansly_media_id, album_id }: VaultItem): string =>
  `${album_id || 'unknown'}:${fansly_media_id}`;

/** Where a preview of the record's medium lies. */
export function pickVaultMediaUrl(record: FanslyRecord): string {
  // The order is the preference: preview, then medium, then the record itself. The first
  // `variants` that is an array wins even when it is empty; the later ones are then not looked at.
  const parts = [record.preview, record.media, record].map(recordOf);
  const variants = parts.map((part) => part.variants).find(Array.isArray);
  // Only the first location of each variant counts, and variants go before the locations of
  // preview and medium. The record itself is left out by `slice(0, 2)` because its own `location`
  // and `url` come last, as plain values.
  const locations = [
    ...recordsOf(variants).map((variant) => recordsOf(variant.locations)[0]),
    ...parts.slice(0, 2).map((part) => recordsOf(part.locations)[0]),
  ];
  return firstText(...locations.map((location) => location?.location), record.location, record.url);
}

export function normalizeVaultMedia(entry: FanslyRecord, album = 'All', albumId = ''): VaultItem | null {
  const media = recordOf(entry.media);
  const accountMediaId = firstText(entry.id, entry.accountMediaId);
  const mediaId = firstText(entry.mediaId, media.id, entry.contentId);
  // The entry's id goes before the file's: id '7' with mediaId '9' is kept under '7'.
  // `vaultItemKey` builds on this value, so another preference here would list known media a
  // second time.
  const id = accountMediaId || mediaId;
  if (!id) return null;
  const filename = firstText(entry.customFilename, media.customFilename, entry.filename, media.filename);
  const duration = durationSeconds(entry, media);
  return {
    fansly_media_id: id,
    account_media_id: accountMediaId,
    media_id: mediaId,
    custom_filename: filename,
    title: filename || firstText(entry.title, entry.caption, entry.name) || `Media ${id.slice(-4)}`,
    local_path: pickVaultMediaUrl(entry),
    category: album,
    album_id: albumId || album,
    mimetype: firstText(entry.mimetype, media.mimetype),
    media_type: Number(entry.mediaType || entry.type) || null,
    duration_seconds: duration > 0 ? Math.max(1, Math.round(duration)) : null,
  };
}

/** Fansly tells durations under many names and in two units; 0 without one. */
function durationSeconds(entry: FanslyRecord, media: FanslyRecord): number {
  const metadata = recordOf(entry.metadata);
  // Numbers in text form count too. Zero, negative and unreadable values are passed over, so an
  // empty field doesn't hide a good one behind it.
  const first = (...values: unknown[]) =>
    values.map(Number).find((value) => Number.isFinite(value) && value > 0) ?? 0;
  const seconds = first(
    entry.durationSeconds,
    entry.duration_seconds,
    entry.videoDurationSeconds,
    media.durationSeconds,
    media.duration_seconds,
    metadata.durationSeconds,
  );
  const milliseconds = first(
    entry.durationMs,
    entry.duration_ms,
    entry.videoDurationMs,
    media.durationMs,
    media.duration_ms,
    metadata.durationMs,
  );
  // These names don't tell their unit, so they count only when no field with a unit in its name
  // has a value. Above 1,000 they are taken for milliseconds: 2,000 lasts 2 seconds, 95 lasts 95.
  const either = first(
    entry.duration,
    entry.videoDuration,
    media.duration,
    recordOf(entry.video).duration,
    metadata.duration,
    recordOf(media.metadata).duration,
  );
  return seconds || milliseconds / 1_000 || (either > 1_000 ? either / 1_000 : either);
}

const FIRST_ALBUMS = ['All', 'Posts', 'Messages'];

/** Fansly numbers media as they come. */
const newerFirst = ({ fansly_media_id: one }: VaultItem, { fansly_media_id: other }: VaultItem) =>
  other.length - one.length || (one < other ? 1 : one > other ? -1 : 0);

/** The newest media first; one album for each name, Fansly's own first, each with the number of its items. */
export function finalizeVaultSnapshot(albums: Iterable<VaultAlbum>, items: Iterable<VaultItem>): Vault {
  // Ids are compared as text, the longer one being the greater number: '1000' comes before '999'.
  // Turning them into numbers could make long ids equal.
  const listed = [...items].sort(newerFirst);
  const counts = new Map<string, number>();
  for (const { album_id } of listed) counts.set(album_id, (counts.get(album_id) ?? 0) + 1);
  const byName = new Map<string, VaultAlbum>();
  // The first album of a name stays and later ones are dropped, but their items remain in the
  // list.
  for (const album of albums) if (!byName.has(album.name)) byName.set(album.name, album);
  // The known names get 1 to 3. For any other, `indexOf` gives -1, the sum is 0, and `||` makes it
  // 4; those are then ordered by name.
  const rank = ({ name }: VaultAlbum) => FIRST_ALBUMS.indexOf(name) + 1 || FIRST_ALBUMS.length + 1;
  // The larger count wins: with 100 items read of an album that reports 560, it stays 560.
  return {
    albums: [...byName.values()]
      .sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name))
      .map((album) => ({ ...album, count: Math.max(counts.get(album.id) ?? 0, album.count) })),
    items: listed,
  };
}
