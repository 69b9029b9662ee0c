/** Pictures, clips and prices of a creator's media, as Fansly's records hold them. */
import { fanslyMediaOrigin, fanslySite } from './site.ts';
import { fanslyWalletUnitsToCents } from './earnings.ts';
import { recordOf, recordsOf, type FanslyRecord } from './records.ts';

/** The whole address of a medium; empty for one that leads away from Fansly. */
export function trustedFanslyMediaUrl(address: unknown): string {
  // Anything but a string counts as empty, and `URL.parse` gives null for a malformed address
  // instead of throwing, so every bad input ends as ''. A relative path is resolved against the
  // media origin.
  const text = typeof address === 'string' ? address.trim() : '';
  const url = text ? URL.parse(text, fanslyMediaOrigin) : null;
  const { hostname } = new URL(fanslySite.webOrigin);
  // The dot before the host name matters: a subdomain passes, while a foreign host whose name just
  // ends in the same letters does not.
  const trusted =
    url?.protocol === 'https:' && (url.hostname === hostname || url.hostname.endsWith(`.${hostname}`));
  return trusted ? url.href : '';
}

const IMAGE = /^image\//i;
const VIDEO = /^video\//i;
const isOf = (kind: RegExp, part: FanslyRecord) =>
  kind.test(typeof part.mimetype === 'string' ? part.mimetype : '');

/** A record describes its medium in several places. */
function mediaRoots(record: FanslyRecord): FanslyRecord[] {
  // The order decides which picture wins when several places have one: the cover's own medium
  // first, the record itself last. The Set drops an object that is reached by two ways, but only
  // if it is the very same object.
  const { coverMedia, media, preview } = record;
  const parts = [recordOf(coverMedia).media, coverMedia, media, preview, record];
  return [...new Set(parts.filter((part) => typeof part === 'object' && part !== null))].map(recordOf);
}

/**
 * Entries in `locations` come before the part's own address, and one that is refused gives way to
 * the next.
 */
const fanslyMediaLocation = (part: FanslyRecord): string =>
  [...recordsOf(part.locations), part]
    .map(({ location, url }) => trustedFanslyMediaUrl(location || url))
    .find(Boolean) ?? '';

const distinct = (addresses: string[]) => [...new Set(addresses.filter(Boolean))];

const variantsOf = (root: FanslyRecord, kind: RegExp) =>
  recordsOf(root.variants).filter((variant) => isOf(kind, variant));

/** Small pictures first, then clips. */
export function fanslyMediaThumbnailCandidates(record: unknown): string[] {
  const roots = mediaRoots(recordOf(record));
  // Type 1 sorts first, then 3, then unknown or missing types, and 4 last. The sort is stable, so
  // equal ranks keep the order of the roots.
  const rank = ({ type }: FanslyRecord) => ({ 1: 0, 3: 1, 4: 3 })[Number(type)] ?? 2;
  const images = roots.flatMap((root) => variantsOf(root, IMAGE)).sort((a, b) => rank(a) - rank(b));
  // The order is the result's meaning, since `describeFile` takes the first address as the
  // thumbnail.
  return distinct([
    ...images.map(fanslyMediaLocation),
    ...roots.flatMap((root) => [
      ...[root.thumbnailUrl, root.thumbnail, root.poster, root.coverUrl, root.previewUrl].map(
        trustedFanslyMediaUrl,
      ),
      isOf(IMAGE, root) ? fanslyMediaLocation(root) : '',
    ]),
    ...roots.flatMap((root) => variantsOf(root, VIDEO)).map(fanslyMediaLocation),
    ...roots.filter((root) => isOf(VIDEO, root)).map(fanslyMediaLocation),
  ]);
}

export const fanslyMediaVideoCandidates = (record: unknown): string[] =>
  distinct(
    mediaRoots(recordOf(record)).flatMap((root) => [
      ...variantsOf(root, VIDEO).map(fanslyMediaLocation),
      isOf(VIDEO, root) ? fanslyMediaLocation(root) : '',
    ]),
  );

/** What a fan pays for a medium or a bundle. */
export function fanslyPaidMediaPriceCents(record: unknown): number {
  // The highest price among the record and its permission flags counts: a price of 0 with flags of
  // 5000 and 8000 gives 8000 wallet units, which are then converted. Without `|| 0`, one missing
  // price would turn the whole maximum into NaN.
  const { price, permissions } = recordOf(record);
  const flags = recordsOf(recordOf(permissions).permissionFlags);
  return fanslyWalletUnitsToCents(
    Math.max(...[price, ...flags.map((flag) => flag.price)].map((one) => Number(one) || 0)),
  );
}

/** The part of a record that describes the file itself. */
export function mediaPartOf(record: FanslyRecord): FanslyRecord {
  // Picks a single part by `??`, so an object that is present but empty still wins over the later
  // ones.
  const { coverMedia, media } = record;
  return recordOf(recordOf(coverMedia).media ?? coverMedia ?? media);
}
