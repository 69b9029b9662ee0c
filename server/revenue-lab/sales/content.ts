import type { ContentMatchLevel, SaleMediaItem } from '../../../shared/revenue-lab.ts';

/** Copy and file names in the form in which they are compared. */
const normalizePpvText = (text = ''): string =>
  text.normalize('NFKC').trim().toLocaleLowerCase().replace(/\s+/g, ' ').slice(0, 500);

/** Names that Fansly or we gave to media without one. */
const genericTitle = /^(|media \d+|ppv media|untitled media|media set)$/;

/**
 * What a medium is known by across sales. Fansly gives it a new account media id each time it is sent, so a file name
 * that says something comes first; only ids are exact.
 */
function stableMediaIdentity(
  item: Pick<SaleMediaItem, 'title' | 'mediaId' | 'accountMediaId'>,
): { value: string; exact: boolean } | undefined {
  const title = normalizePpvText(item.title);
  if (!genericTitle.test(title)) return { value: `file:${title}`, exact: false };
  if (item.mediaId) return { value: `media:${item.mediaId}`, exact: true };
  return item.accountMediaId ? { value: `account:${item.accountMediaId}`, exact: true } : undefined;
}

export interface ContentSignature {
  /** The same bundle with the same copy. */
  key: string;
  bundleKey: string;
  matchLevel: ContentMatchLevel;
}

export function contentSignatureForSale(sale: {
  id: number;
  creatorId: number;
  sourceHash: string | null;
  fanslyMediaId: string;
  mediaItems: readonly SaleMediaItem[];
  itemCount: number;
  messageText: string;
}): ContentSignature {
  const { media, matchLevel } = mediaKey(sale);
  const bundleKey = `${sale.creatorId}:${media}`;
  return {
    key: `${bundleKey}:copy:${normalizePpvText(sale.messageText) || 'no-copy'}`,
    bundleKey,
    matchLevel,
  };
}

function mediaKey(sale: Parameters<typeof contentSignatureForSale>[0]): {
  media: string;
  matchLevel: ContentMatchLevel;
} {
  const identities = sale.mediaItems.map(stableMediaIdentity).filter((identity) => identity !== undefined);
  if (identities.length >= Math.max(1, sale.itemCount)) {
    const values = identities.map(({ value }) => value).sort();
    const isExact = identities.every(({ exact }) => exact);
    return { media: `bundle:${values.join('|')}`, matchLevel: isExact ? 'exact' : 'likely' };
  }
  const fanslyId = sale.fanslyMediaId.trim();
  if (fanslyId) return { media: `fansly:${fanslyId}`, matchLevel: 'exact' };
  // Half a bundle is no proof of being the same, however alike the copy.
  return { media: `transaction:${sale.sourceHash || sale.id}`, matchLevel: 'transaction' };
}
