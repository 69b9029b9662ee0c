/**
 * Keeps every creator's revenue as Fansly has it, without touching the pages that people work in. What it consists of:
 *   rounds, trigger       when creators are synced
 *   creator-sync          one creator's turn, in a hidden view
 *   earlier-earnings      what the first page of Fansly's list of earnings leaves out
 *   revenue-intake        what pages show and Fansly answers, read by revenue-parser
 *   api-parts             Fansly's own figures of all days, on their way to the service
 *   snapshot-queue        other readings on their way there
 *   cloud-saves           the copies of agencies' workspaces that follow
 */
import type { Clock } from '../../shared/clock.ts';
import type { CreatorSyncResult } from '../../shared/desktop-bridge.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { HiddenViews } from '../browser-view-lifecycle.ts';
import type { ServiceClient } from '../service/client.ts';
import type { CreatorDirectory, SyncCreatorEntry } from '../service/creators.ts';
import type { ApiHeaders } from '../sessions/keeper.ts';
import { createApiParts, type ApiParts } from './api-parts.ts';
import { createCloudSaves } from './cloud-saves.ts';
import { createCreatorSync, type CreatorSyncOptions } from './creator-sync.ts';
import { createReadEarlierEarnings } from './earlier-earnings.ts';
import { createEarningsPage } from './earnings-page.ts';
import { createFollowerCount } from './follower-count.ts';
import { createReadPage } from './page-text.ts';
import { createPause } from './pauses.ts';
import { createRevenueCapture } from './revenue-capture.ts';
import { createRevenueIntake, type RevenueIntake } from './revenue-intake.ts';
import { createRevenuePosts } from './revenue-posts.ts';
import { createRounds, type Rounds } from './rounds.ts';
import { createSnapshotQueue } from './snapshot-queue.ts';
import { createSyncTrigger, type SyncTrigger } from './trigger.ts';

export interface SyncEngine extends Rounds, RevenueIntake, Pick<SyncTrigger, 'triggerBackgroundSync'> {
  /** Saves to the cloud what has changed for the creator's agency. */
  flushCreatorPendingAndQueueSync(creatorId: number): void;
  /** Goes on after `leaveWorkspace`, for whoever has signed in. */
  enterWorkspace(): void;
  /** Ends all work at once, and forgets what it has read: the next workspace may number its creators alike. */
  leaveWorkspace(): void;
}

type WorkspaceSync = Omit<SyncEngine, 'enterWorkspace' | 'leaveWorkspace'>;

export interface SyncEngineOptions {
  site: FanslySite;
  service: ServiceClient;
  creators: CreatorDirectory;
  views: HiddenViews;
  http: typeof fetch;
  accounts: CreatorSyncOptions['accounts'];
  /** Between the beginnings of two rounds. */
  intervalMs: number;
  checkpointCreatorSession: CreatorSyncOptions['checkpointCreatorSession'];
  /** The headers with which a session's own pages sign their requests to Fansly. */
  apiHeaders: (partition: string) => ApiHeaders | undefined;
  onCreatorResult: (result: CreatorSyncResult, creator: SyncCreatorEntry) => void;
  random: () => number;
  /** The time on Fansly, by which its days go: this machine's clock may be minutes off. */
  now: () => number;
  clock: Clock;
  log: (message: string) => void;
}

export function createSyncEngine(options: SyncEngineOptions): SyncEngine {
  let work = createWorkspaceSync(options);
  let isRunning = false;
  return {
    refreshCreators: () => work.refreshCreators(),
    syncAllCreators: (request) => work.syncAllCreators(request),
    syncCreatorById: (creatorId, request) => work.syncCreatorById(creatorId, request),
    getStatus: () => work.getStatus(),
    ingestVisibleSnapshot: (...reading) => work.ingestVisibleSnapshot(...reading),
    ingestNetworkRevenue: (...answer) => work.ingestNetworkRevenue(...answer),
    triggerBackgroundSync: (delayMs) => work.triggerBackgroundSync(delayMs),
    flushCreatorPendingAndQueueSync: (creatorId) => work.flushCreatorPendingAndQueueSync(creatorId),
    start() {
      isRunning = true;
      work.start();
    },
    stop() {
      isRunning = false;
      work.stop();
    },
    enterWorkspace() {
      if (isRunning) work.start();
    },
    leaveWorkspace() {
      work.stop();
      work = createWorkspaceSync(options);
    },
  };
}

function createWorkspaceSync(options: SyncEngineOptions): WorkspaceSync {
  const { creators, service, clock, log } = options;
  const pause = createPause(clock, options.random);
  const readPage = createReadPage(clock);
  const posts = createRevenuePosts(service);
  const cloudSaves = createCloudSaves({ service, clock, log });
  const queue = createSnapshotQueue({ posts, cloudSaves, pause, log });

  const capture = createRevenueCapture((): ApiParts => apiParts, clock);
  const apiParts = createApiParts({ ...options, posts, cloudSaves, onSaved: capture.noteSaved });
  const intake = createRevenueIntake({ ...options, apiParts, queue, onSaved: capture.noteSaved });

  const creatorSync = createCreatorSync({
    ...options,
    earningsPage: createEarningsPage({ ...options, readPage, pause }),
    capture,
    intake,
    queue,
    posts,
    readEarlierEarnings: createReadEarlierEarnings({ ...options, readPage, posts, pause }),
    captureCreatorMetrics: createFollowerCount({ ...options, readPage, pause }),
    pause,
  });
  const rounds = createRounds({ ...options, syncCreator: creatorSync.syncCreator, pause });
  const trigger = createSyncTrigger(rounds, clock);

  return {
    ...rounds,
    ...intake,
    triggerBackgroundSync: trigger.triggerBackgroundSync,
    flushCreatorPendingAndQueueSync(creatorId) {
      const creator = creators.getCreatorById(creatorId);
      if (creator) cloudSaves.saveChangesNow(creator.agency_id);
    },
    start() {
      trigger.start();
      rounds.start();
    },
    stop() {
      for (const part of [trigger, rounds, creatorSync, apiParts, queue, cloudSaves]) part.stop();
    },
  };
}
