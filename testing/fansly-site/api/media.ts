/*
 * Serves the media a creator offers: reading them, making new offers and bundles, changing
 * permissions, and listing the vault. New offers pass through `make`, which looks up the uploaded
 * file and lets a planned fault replace the permissions asked for. A file and an offer of it have
 * different ids, and one file can be offered many times. Reading spans all creators, whereas the
 * other routes work on the creator who signed the request.
 */
import { priced, type Creator } from '../creator.ts';
import type { AccountMedium, Bundle, PermissionFlag } from '../records.ts';
import { ApiError, type ApiRequest, type ApiRoute, before, newestFirst } from './route.ts';

interface NewMedium {
  mediaId: string;
  previewId?: string | null;
  permissionFlags?: number;
  price?: number;
  whitelist?: AccountMedium['whitelist'];
  permissions?: { permissionFlags?: PermissionFlag[] };
}

/** Anybody's media can be read. */
const read: ApiRoute = ({ world, query }) => {
  // The answer follows the order of the creators' own lists, media before bundles, and not the
  // order of the ids asked for. Unknown ids are left out without an error.
  const ids = (query.ids ?? '').split(',');
  return world.creators
    .flatMap(({ media, bundles }) => [...media, ...bundles])
    .filter(({ id }) => ids.includes(id));
};

const create: ApiRoute = (request) => (request.body as NewMedium[]).map((model) => make(request, model));

/**
 * Both files are looked up before the fault is taken and the offer made, so an unknown preview
 * throws without adding a medium or using up a fault. `withoutPermissions` wins over a fault's
 * price, and that price wins over the permissions asked for.
 */
function make({ creator, faults }: ApiRequest, model: NewMedium): AccountMedium {
  const file = requireFile(creator, model.mediaId);
  const preview = model.previewId ? requireFile(creator, model.previewId) : null;
  const { price, withoutPermissions } = faults.takeMediumFault();
  const asked = { permissionFlags: model.permissions?.permissionFlags ?? [] };
  return creator.offer(file, {
    previewId: preview?.id ?? null,
    preview,
    permissionFlags: model.permissionFlags ?? 0,
    whitelist: model.whitelist ?? [],
    permissions: withoutPermissions ? { permissionFlags: [] } : price === undefined ? asked : priced(price),
  });
}

const editPermissions: ApiRoute = ({ creator, body }) => {
  const medium = creator.media.find(({ id }) => id === body.id);
  if (!medium) throw new ApiError(404, 4, 'Account media not found');
  // Replaces the whole list instead of merging, so a request without permissions clears them. The
  // medium is changed in place, and messages refer to it by id, so later reads of old messages
  // show the new permissions too.
  medium.permissions = { permissionFlags: body.permissions?.permissionFlags ?? [] };
  return medium;
};

const createBundle: ApiRoute = (request) => {
  const { creator, faults, body } = request;
  // The bundle takes its fault before its members take theirs in `make`: two models mean three
  // calls, the bundle's first. Swapping these steps would hand the planned faults to other
  // recipients.
  const { price, unnamedPrice } = faults.takeMediumFault();
  const members = (body.accountMediaModels as NewMedium[]).map((model) => make(request, model));
  const bundle: Bundle = creator.bundle({
    accountMediaIds: members.map(({ id }) => id),
    permissionFlags: body.permissionFlags ?? 0,
    whitelist: body.whitelist ?? [],
    permissions:
      price === undefined ? { permissionFlags: body.permissions?.permissionFlags ?? [] } : priced(price),
  });
  // Just the answer loses the permissions. The stored bundle keeps its price, so a later read
  // still shows it.
  const answered = unnamedPrice ? { ...bundle, permissions: undefined } : bundle;
  return { accountMediaBundles: [answered], accountMedia: members };
};

function requireFile(creator: Creator, mediaId: string) {
  // Expects the id of the file, not of an offer. The file is found through the creator's offers,
  // so once the last offer of it is deleted it counts as unknown.
  const file = creator.file(mediaId);
  if (!file) throw new ApiError(400, 4, 'Media not found');
  return file;
}

/**
 * New media are appended to an album's list, so its last id is that of the latest addition. An
 * empty album answers null.
 */
const albums: ApiRoute = ({ creator }) => ({
  albums: creator.albums.map(({ id, title, type, accountMediaIds }) => ({
    id,
    title,
    type,
    itemCount: accountMediaIds.length,
    lastItemId: accountMediaIds.at(-1) ?? null,
  })),
});

const vaultPageSize = 50;

const vault: ApiRoute = ({ creator, query }) => {
  // An album can be named by id or by type. Query values are strings, hence the conversion of the
  // numeric type.
  const album = creator.albums.find(({ id, type }) => id === query.albumId || String(type) === query.type);
  if (!album) throw new ApiError(404, 5, 'Album not found');
  const search = (query.search ?? '').toLowerCase();
  const ids = new Set(album.accountMediaIds);
  const inAlbum = creator.media.filter(
    ({ id, customFilename }) => ids.has(id) && customFilename.toLowerCase().includes(search),
  );
  // `before` leaves out the named medium itself, so passing the last id of one page yields the
  // next without a repeat. With 120 matches the pages hold 50, 50 and 20.
  const page = newestFirst(before(inAlbum, query.before || '0')).slice(0, vaultPageSize);
  return {
    albumMedia: page.map(({ id, mediaId, customFilename, media }) => ({
      id,
      albumId: album.id,
      mediaId,
      customFilename,
      duration: media.type === 2 ? 95 : null,
    })),
    media: page.map(({ media }) => media),
  };
};

export const mediaRoutes: Record<string, ApiRoute> = {
  'GET /account/media': read,
  'POST /account/media': create,
  'POST /account/media/permissions': editPermissions,
  'POST /account/media/bundle': createBundle,
  'GET /vault/albums': albums,
  'GET /vault/albumsnew': albums,
  'GET /media/vaultnew': vault,
  'GET /media/vault': vault,
};
