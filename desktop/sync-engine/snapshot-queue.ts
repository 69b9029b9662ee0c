/**
 * Readings of revenue wait here until the service has stored them. Of several sources that tell of the same day, the
 * one that knows best counts: whoever knows less is not heard any more.
 */
import type { SyncCreatorEntry } from '../service/creators.ts';
import type { CloudSaves } from './cloud-saves.ts';
import type { Pause } from './pauses.ts';
import type { RevenuePosts } from './revenue-posts.ts';
import { dollarsToCents, makeSnapshotCacheKey, type SyncSnapshot } from './snapshot.ts';

const SOURCE_RANK: Readonly<Record<string, number>> = {
  'fansly-api': 4,
  'desktop-sync-engine': 3,
  'earnings-dom': 2,
  'visible-webview': 1,
};
const MAX_ATTEMPTS = 4;

interface SnapshotQueueItem {
  key: string;
  creator: SyncCreatorEntry;
  snapshot: SyncSnapshot;
  source: string;
  rank: number;
  cents: number;
  attempts: number;
}

export interface SnapshotQueue {
  queueSnapshot(creator: SyncCreatorEntry, snapshot: SyncSnapshot, source: string): void;
  stop(): void;
}

interface QueueOptions {
  posts: Pick<RevenuePosts, 'postSnapshot'>;
  cloudSaves: Pick<CloudSaves, 'queueSupabaseSync'>;
  pause: Pause;
  log: (message: string) => void;
}

export function createSnapshotQueue({ posts, cloudSaves, pause, log }: QueueOptions): SnapshotQueue {
  const queue: SnapshotQueueItem[] = [];
  const newest = new Map<string, SnapshotQueueItem>();
  const posted = new Map<string, SnapshotQueueItem>();
  let isFlushing = false;

  async function flushQueue() {
    if (isFlushing) return;
    isFlushing = true;
    for (let item = queue.shift(); item; item = queue.shift()) await post(item);
    isFlushing = false;
  }

  async function post(item: SnapshotQueueItem) {
    const { key, creator, snapshot, source } = item;
    // A later reading may have been stored while this one waited for its next attempt.
    if (item.attempts > 0 && newest.get(key) !== item) return;
    try {
      await posts.postSnapshot(creator, snapshot, source);
    } catch (error) {
      item.attempts += 1;
      if (item.attempts < MAX_ATTEMPTS) {
        queue.push(item);
        return pause(3_000, 7_000);
      }
      log(`Sync queue drop: creator ${creator.id} ${(error as Error).message}`);
      if (newest.get(key) === item) forget(key);
      return;
    }
    posted.set(key, item);
    cloudSaves.queueSupabaseSync(creator.agency_id);
    await pause(700, 2_200);
  }

  /** The same reading may come again, and then it is news. */
  function forget(key: string) {
    const stored = posted.get(key);
    if (stored) newest.set(key, stored);
    else newest.delete(key);
  }

  return {
    queueSnapshot(creator, snapshot, source) {
      const key = makeSnapshotCacheKey(creator.id, snapshot);
      const rank = SOURCE_RANK[source.toLowerCase()] ?? 0;
      const cents = dollarsToCents(snapshot.totals.total);
      const last = newest.get(key);
      if (last && last.rank > rank) return;
      if (last && posted.has(key) && last.cents === cents && last.rank === rank) return;
      const item = { key, creator, snapshot, source, rank, cents, attempts: 0 };
      newest.set(key, item);
      queue.push(item);
      void flushQueue();
    },
    stop: () => void queue.splice(0),
  };
}
