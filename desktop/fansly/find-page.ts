import { creatorIdFromPartition, isFanslyPartition } from '../../shared/fansly/partitions.ts';
import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import type { Page, Platform } from '../platform/platform.ts';

/**
 * The embedded page that does a creator's work. Who names a creator or a partition gets that creator's page or none,
 * never another one's session. With two empty texts any creator's page will do.
 */
export type FindFanslyPage = (partition: string, creatorId: string) => Page | null;

/** Pages whose figures the sync reads; work in them would lead them elsewhere. */
const isReadingIncome = (url: string) => /creator\/earnings|\/statistics|\/wallet\/statements/i.test(url);

export function createFindFanslyPage(
  platform: Pick<Platform, 'pages'>,
  isFanslyUrl: IsFanslyUrl,
): FindFanslyPage {
  return (partition, creatorId) => {
    const namedPartition = isFanslyPartition(partition) ? partition : null;
    const namedCreator = /^\d+$/.test(creatorId) && Number(creatorId) > 0 ? Number(creatorId) : null;
    if ((partition || creatorId) && !namedPartition && !namedCreator) return null;

    const [best] = platform
      .pages()
      .filter(({ kind, url }) => kind === 'embedded' && isFanslyUrl(url) && !isReadingIncome(url))
      .map((page) => ({ page, name: page.partition?.name ?? '' }))
      .filter(({ name }) => !namedPartition || name === namedPartition)
      .filter(({ name }) => !namedCreator || creatorIdFromPartition(name) === namedCreator)
      .sort((a, b) => score(b.page.url, b.name) - score(a.page.url, a.name));
    return best?.page ?? null;
  };
}

const score = (url: string, partition: string) =>
  (/\/messages/i.test(url) ? 100 : 0) +
  (/^\/home/i.test(new URL(url).pathname) ? 20 : 0) +
  (partition.includes('creator-') ? 40 : 0);
