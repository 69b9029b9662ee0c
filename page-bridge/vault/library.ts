/** Goes through the albums of a vault, page by page from the newest medium on. */
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import { albumIdOf, vaultAlbumTypeName } from './items.ts';
import type { Read } from './read.ts';

export interface KnownMedia {
  ids: ReadonlySet<string>;
  /** How many are known of all media. An earlier reading may have been cut off. */
  count: number;
}

/** Far beyond any vault; it only ends a reading that Fansly would never end. */
const MAX_PAGES = 1_000;
const ALL_MEDIA_TYPE = 38_000;

/** Whether the media read so far are enough. */
type IsEnough = (ids: readonly string[]) => boolean;

/** The album of all media is enough. Only without it the others are read. */
export async function readLibrary(read: Read, known?: KnownMedia): Promise<'fansly_all' | null> {
  const answer = await read('/vault/albums?ngsw-bypass=true', '/vault/albumsnew?ngsw-bypass=true');
  const albums = recordsOf(Array.isArray(answer) ? answer : recordOf(answer).albums);
  const isAll = (album: FanslyRecord) =>
    vaultAlbumTypeName(album).toLowerCase() === 'all' || Number(album.type) === ALL_MEDIA_TYPE;
  const all = albums.find(isAll);
  if (all) {
    const id = albumIdOf(all);
    const isEnough: IsEnough = (ids) => {
      const newCount = known ? ids.findIndex((read) => known.ids.has(read)) : -1;
      return newCount >= 0 && newCount + known!.count >= Number(all.itemCount ?? 0);
    };
    const count = await (id
      ? readAlbum(read, id, isEnough)
      : readType(read, Number(all.type) || ALL_MEDIA_TYPE, isEnough));
    if (count > 0) return 'fansly_all';
  }
  const others = albums.filter((album) => album !== all);
  await Promise.all(
    others
      .map(albumIdOf)
      .filter(Boolean)
      .map((id) => readAlbum(read, id)),
  );
  const types = others.filter((album) => !albumIdOf(album)).map(({ type }) => Number(type));
  await Promise.all([...new Set(types)].filter((type) => type > 0).map((type) => readType(read, type)));
  return null;
}

function readAlbum(read: Read, albumId: string, isEnough?: IsEnough): Promise<number> {
  return readPages((before) => {
    const query = `albumId=${encodeURIComponent(albumId)}&before=${before}&after=0&ngsw-bypass=true`;
    return read(`/media/vaultnew?${query}&mediaType=&search=`, `/media/vault?${query}`);
  }, isEnough);
}

function readType(read: Read, type: number, isEnough?: IsEnough): Promise<number> {
  return readPages((before) => {
    const query = `type=${type}&before=${before}&after=0&ngsw-bypass=true`;
    return read(`/media/vaultnew?${query}`, `/media/vault?${query}`);
  }, isEnough);
}

/** How many media were read. */
async function readPages(
  readPage: (before: string) => Promise<unknown>,
  isEnough: IsEnough = () => false,
): Promise<number> {
  const ids: string[] = [];
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer = await readPage(ids.at(-1) ?? '0');
    const rows = recordsOf(Array.isArray(answer) ? answer : recordOf(answer).albumMedia);
    const next = firstText(rows.at(-1)?.id);
    if (!next || next === ids.at(-1)) break;
    ids.push(...rows.map(({ id }) => firstText(id)));
    if (isEnough(ids)) break;
  }
  return ids.length;
}
