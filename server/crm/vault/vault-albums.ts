import { type JsonObject, toNumber, toText } from '../../base/values.ts';
import type { VaultItemRow } from '../../store/rows.ts';

export interface VaultAlbum {
  id: string;
  name: string;
  count: number;
  coverUrl: string;
}

type AlbumItem = Pick<VaultItemRow, 'album_id' | 'category' | 'local_path'>;

const first = ['All', 'Posts', 'Messages'];
const rank = ({ name }: VaultAlbum) => (first.includes(name) ? first.indexOf(name) : first.length);

/**
 * The albums that the records name and the items lie in, one for each name. Fansly's own numeric id takes the place
 * of a stand-in, and a count that Fansly gave stands; only albums without one are counted from the items.
 */
export function normalizeVaultAlbums(records: JsonObject[], items: AlbumItem[]): VaultAlbum[] {
  const albums = new Map<string, VaultAlbum & { isCounted: boolean }>();
  const nameOfId = new Map<string, string>();
  for (const record of records) {
    const id = toText(record.id) || toText(record.name);
    if (!id) continue;
    const name = toText(record.name) || toText(record.title) || id;
    const held = albums.get(name);
    if (held && !(/^\d+$/.test(id) && id.length > held.id.length)) continue;
    albums.set(name, {
      id,
      name,
      count: toNumber(record.count),
      coverUrl: toText(record.coverUrl) || toText(record.cover_url),
      isCounted: record.count !== undefined && record.count !== null,
    });
    nameOfId.set(id, name);
  }
  for (const { album_id, category, local_path } of items) {
    const name = category || 'All';
    if (!albums.has(name)) {
      const id = album_id || name;
      albums.set(name, { id, name, count: 0, coverUrl: local_path ?? '', isCounted: false });
      nameOfId.set(id, name);
    }
    const album = albums.get(nameOfId.get(album_id) ?? name)!;
    if (!album.isCounted) album.count += 1;
    album.coverUrl ||= local_path ?? '';
  }
  return [...albums.values()]
    .map(({ isCounted: _, ...album }) => album)
    .sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}
