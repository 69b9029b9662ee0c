/** Takes from any answer of Fansly's what it tells about the vault. */
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { VaultAlbum, VaultItem } from '../../shared/fansly/vault.ts';
import { albumIdOf, normalizeVaultMedia, pickVaultMediaUrl, vaultAlbumTypeName } from './items.ts';
import type { VaultStore } from './store.ts';

const CONCERNS_VAULT = /vault|account\/media|mediaoffer|album|mediavault|timelinenew|aggregationdata/i;
const LISTS_ALBUMS = /\/vault\/albums(new)?$/;

export type IngestVaultApi = (address: URL, answer: unknown) => void;

export function createVaultFeed({ albums, add }: Pick<VaultStore, 'albums' | 'add'>): IngestVaultApi {
  return (address, answer) => {
    const { response } = recordOf(answer);
    if (!CONCERNS_VAULT.test(address.href) || typeof response !== 'object' || response === null) return;
    const told = albumsIn(address, response);
    const byId = new Map([...albums.values(), ...told].map((album) => [album.id, album]));
    add({ albums: told, items: itemsIn(address, response, byId) });
  };
}

function albumsIn(address: URL, response: object): VaultAlbum[] {
  const { albums, vaultAlbums, accountVaultAlbums, lists, aggregationData } = recordOf(response);
  const aggregated = recordOf(aggregationData);
  const bare = LISTS_ALBUMS.test(address.pathname) ? response : null;
  const covers = new Map(
    [aggregated.accountMedia, aggregated.media]
      .flatMap(recordsOf)
      .map((media) => [firstText(media.id), media]),
  );
  return [bare, albums, vaultAlbums, accountVaultAlbums, lists, aggregated.albums, aggregated.vaultAlbums]
    .flatMap(recordsOf)
    .filter(albumIdOf)
    .map((album) => ({
      id: albumIdOf(album),
      name: vaultAlbumTypeName(album),
      count: Number(album.itemCount ?? album.mediaCount ?? album.count ?? album.total) || 0,
      coverUrl: firstText(
        pickVaultMediaUrl(recordOf(covers.get(firstText(album.lastItemId)))),
        pickVaultMediaUrl(album),
        album.coverUrl,
        album.thumbnail,
      ),
    }));
}

function itemsIn(address: URL, response: object, albums: ReadonlyMap<string, VaultAlbum>): VaultItem[] {
  const fields = recordOf(response);
  const wanted = address.searchParams.get('albumId') ?? '';
  const active = albums.get(wanted) ?? { id: wanted || 'All', name: 'All' };
  const listed = Array.isArray(fields.albumMedia)
    ? albumRows(fields).map((row) => {
        const albumId = firstText(row.albumId, active.id);
        return normalizeVaultMedia(row, albums.get(albumId)?.name ?? active.name, albumId);
      })
    : [
        LISTS_ALBUMS.test(address.pathname) ? null : response,
        fields.accountMedia,
        fields.media,
        fields.data,
        fields.items,
        fields.accountMediaOrders,
        recordOf(fields.aggregationData).accountMedia,
      ]
        .flatMap(recordsOf)
        .filter((entry) => !isForOneFan(entry))
        .map((entry) => normalizeVaultMedia(entry, active.name, active.id));
  return [...listed, ...postedItems(fields)].filter((item) => item !== null);
}

/** Each sale makes a priced copy of its medium, which is no further medium of the vault. */
const isForOneFan = ({ whitelist }: FanslyRecord) => recordsOf(whitelist).length > 0;

/** Each row of an album together with the file that it stands for. */
function albumRows({ albumMedia, media }: FanslyRecord): FanslyRecord[] {
  const files = new Map(recordsOf(media).map((file) => [firstText(file.id), file]));
  return recordsOf(albumMedia).map((row) => {
    const file = files.get(firstText(row.mediaId)) ?? {};
    const told = Object.fromEntries(
      Object.entries(row).filter(([, value]) => value !== null && value !== ''),
    );
    return {
      ...file,
      ...told,
      id: firstText(row.id, row.accountMediaId, file.id),
      mediaId: firstText(row.mediaId, file.id),
      mimetype: firstText(file.mimetype, row.mimetype),
    };
  });
}

function postedItems({ posts, accountMedia }: FanslyRecord) {
  if (!Array.isArray(posts) || !Array.isArray(accountMedia)) return [];
  const media = new Map(recordsOf(accountMedia).map((medium) => [firstText(medium.id), medium]));
  return recordsOf(posts)
    .flatMap((post) => recordsOf(post.attachments))
    .map((attachment) => {
      const medium = media.get(firstText(attachment.contentId, attachment.id));
      return normalizeVaultMedia(medium ?? attachment, 'Posts', 'Posts');
    });
}
