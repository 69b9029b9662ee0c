/*
 * Runs one sync over twenty creators of a simulated site and records the highest number of pages
 * open at once. The creators exist twice, as records that the service returns and as accounts on
 * the site, joined by their handle and signed in through their partition. The sync then works
 * through them with views from the platform, while a listener keeps the peak.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createChromiumPlatform } from '../desktop/platform/chromium/platform.ts';
import { createCreatorDirectory } from '../desktop/service/creators.ts';
import { createSyncEngine } from '../desktop/sync-engine/sync-engine.ts';
import { bareViews } from '../desktop/testing/bare-views.ts';
import { ownAccounts } from '../desktop/testing/own-accounts.ts';
import { type Clock, systemClock } from '../shared/clock.ts';
import { interactivePartitionForCreator } from '../shared/fansly/partitions.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import { signIn } from '../testing/fansly-site/sign-in.ts';
import { startFanslySite } from '../testing/fansly-site/site.ts';
import type { Result } from './measure.ts';

const creatorCount = 20;

/** The sync's pauses, which are there for Fansly's sake, pass ten times as fast. */
const hurried: Clock = { ...systemClock, after: (ms, work) => systemClock.after(ms / 10, work) };

/** How many hidden pages there are at a time while all creators' income is read. */
export async function benchRounds(): Promise<Result[]> {
  const userDataPath = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const site = await startFanslySite();
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
    localSites: site.localSites,
  });
  const creators = Array.from({ length: creatorCount }, (_, index) => ({
    id: index + 1,
    agency_id: 1,
    platform_creator_id: null,
    handle: `creator${index}`,
    display_name: null,
    agency_session_namespace: 'bench',
  }));
  // One fixed answer serves each get and post, whatever the path, so the sync needs no running
  // service.
  const stored = { ok: true, status: 200, body: { creators } };
  const service = { get: async () => stored, post: async () => stored };
  try {
    await platform.start();
    const fan = site.world.addFan({ username: 'sam' });
    // Each creator needs income and a session before the sync starts: the tip gives it something
    // to read, and the sign-in goes into the partition that the creator's record yields.
    for (const creator of creators) {
      const fansly = site.world.addCreator({ username: creator.handle, followCount: 1_000 });
      fansly.earn('tip', fan, 1_000);
      await signIn(platform.partition(interactivePartitionForCreator(creator)), fansly);
    }
    let most = 0;
    // The number of pages rises only when one is created, so looking at these moments is enough to
    // catch the peak.
    platform.on('page-created', () => (most = Math.max(most, platform.pages().length)));
    // The hurried clock shortens waits alone: a pause of 5000 ms takes 500, while now stays the
    // real time.
    const sync = createSyncEngine({
      now: Date.now,
      site: fanslySite,
      service,
      creators: createCreatorDirectory(service),
      views: bareViews(platform),
      http: site.fetch,
      accounts: ownAccounts,
      intervalMs: 0,
      checkpointCreatorSession: async () => true,
      apiHeaders: () => undefined,
      onCreatorResult: () => undefined,
      random: Math.random,
      clock: hurried,
      log: () => undefined,
    });
    const { results = [] } = await sync.syncAllCreators();
    sync.stop();
    // A low peak would also come out if the sync had read nothing, so the details tell for how
    // many creators a snapshot was saved. Missing results count as an empty list and give 0 of 0.
    const saved = results.filter(({ reason }) => reason === 'api_snapshot_saved').length;
    return [
      {
        name: `hidden pages at a time in a round over ${creatorCount} creators ÷ the one that may be open`,
        ratio: most,
        limit: { atMost: 1 },
        details: `${saved} of ${results.length} creators told their income`,
      },
    ];
  } finally {
    await platform.close();
    site.close();
    rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}
