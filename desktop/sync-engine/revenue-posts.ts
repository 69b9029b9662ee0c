/** What the sync tells the service about a creator's revenue. Each post fails with the service's own words. */
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import type { ServiceClient } from '../service/client.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import { snapshotHash, type PostedTotals, type SyncSnapshot } from './snapshot.ts';
import type { ToldPeriod } from './wallet-answers.ts';

export interface SnapshotBatch {
  pageUrl: string;
  /** Null when it is unknown. */
  lifetimeTotalCents: number | null;
  /** `units` is the total in Fansly's thousandths of a dollar: days rounded alone don't add up to their month. */
  rows: { day: string; totals: PostedTotals; units: number; replaceMonth: boolean }[];
  /** The period of which the rows tell everything. */
  told: ToldPeriod;
}

export interface RevenuePosts {
  postSnapshot(creator: SyncCreatorEntry, snapshot: SyncSnapshot, source: string): Promise<void>;
  postSnapshotBatch(creator: SyncCreatorEntry, batch: SnapshotBatch): Promise<void>;
  /** What is left after Fansly's fee, and the whole of it. */
  postLifetimeTotal(creator: SyncCreatorEntry, net: number, gross: number): Promise<void>;
  postSyncComplete(creator: SyncCreatorEntry): Promise<void>;
}

export function createRevenuePosts(service: Pick<ServiceClient, 'post'>): RevenuePosts {
  async function post(path: string, creator: SyncCreatorEntry, body: object, what: string) {
    const creatorReference = { id: creator.id, platformCreatorId: creator.platform_creator_id };
    const answer = await service.post(
      path,
      { agencyId: creator.agency_id, creatorReference, ...body },
      interactivePartitionForCreator(creator),
    );
    if (answer.ok) return;
    const { error } = answer.body;
    throw new Error(typeof error === 'string' && error ? error : `${what} upload failed (${answer.status})`);
  }

  return {
    postSnapshot(creator, snapshot, source) {
      const { day, currency, totals, pageUrl, mode, profileHandle, replaceMonth = false } = snapshot;
      const body = {
        day,
        currency,
        totals,
        sourceUrl: pageUrl,
        source,
        mode,
        profileHandle,
        replaceMonth,
        rawPayload: { ...snapshot, source },
        sourceHash: snapshotHash(creator.id, snapshot),
      };
      return post('/api/revenue/snapshot', creator, body, 'Snapshot');
    },
    postSnapshotBatch(creator, { pageUrl, lifetimeTotalCents, rows, told }) {
      const body = {
        source: 'fansly-api',
        sourceUrl: pageUrl,
        lifetimeTotalCents,
        rows: rows.map((row) => ({ ...row, currency: 'USD', mode: 'absolute' })),
        told,
      };
      return post('/api/revenue/snapshot/batch', creator, body, 'Snapshot batch');
    },
    async postLifetimeTotal(creator, lifetimeTotalCents, lifetimeGrossCents) {
      const body = { lifetimeTotalCents, lifetimeGrossCents, source: 'fansly-api-monthly' };
      await post('/api/revenue/lifetime', creator, body, 'Lifetime');
    },
    postSyncComplete: (creator) => post('/api/revenue/sync-complete', creator, {}, 'Sync completion'),
  };
}
