/** What the app window has to do with the sync of creators' revenue. */
import { z } from 'zod';
import type { SyncRound } from '../../shared/desktop-bridge.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { SessionKeeper } from '../sessions/keeper.ts';
import { nothing, type WindowChannels } from '../window/channels.ts';
import { number, text } from '../window/fields.ts';
import { type MaySeeCreator, onlySeen } from '../window/may-see.ts';
import type { SyncEngine } from './sync-engine.ts';

interface SyncRequestOptions {
  sync: SyncEngine;
  creators: Pick<CreatorDirectory, 'getCreatorById' | 'enterWorkspace' | 'leaveWorkspace'>;
  maySeeCreator: MaySeeCreator;
  sessions: Pick<SessionKeeper, 'protectFanslySession' | 'checkpointFanslySession'>;
  /** Hears of every look at a creator's signed-in page. */
  onSignedInPage: (creatorId: number) => void;
  log: (message: string) => void;
}

export function answerSyncRequests(
  channels: WindowChannels,
  { sync, creators, maySeeCreator, sessions, onSignedInPage, log }: SyncRequestOptions,
): void {
  channels.answer('sync:creator', number, async (creatorId) => {
    log(`Manual sync requested for creator ${creatorId}`);
    return seenOf(await sync.syncCreatorById(creatorId, { reason: 'manual' }));
  });
  channels.answer('sync:all-creators', nothing, async () =>
    seenOf(await sync.syncAllCreators({ reason: 'manual' })),
  );
  channels.answer('sync:get-status', nothing, async () => {
    const { lastRun, creators = [], ...status } = sync.getStatus();
    return {
      ...status,
      lastRun: lastRun && (await seenOf(lastRun)),
      creators: await onlySeen(creators, maySeeCreator),
    };
  });
  let isSignedIn = false;
  channels.listen('sync:signed-out', nothing, () => {
    // A window that was never signed in says so as well.
    if (!isSignedIn) return;
    isSignedIn = false;
    sync.leaveWorkspace();
    creators.leaveWorkspace();
  });
  channels.listen('sync:authenticated', nothing, () => {
    isSignedIn = true;
    creators.enterWorkspace();
    sync.enterWorkspace();
    // The sales agent needs them before the sync has had its turn.
    void sync.refreshCreators();
    sync.triggerBackgroundSync(250);
  });

  /** A round goes through every creator; its outcome for the user is that of theirs. */
  async function seenOf(round: SyncRound): Promise<SyncRound> {
    if (!round.results?.length) return round;
    const results = await onlySeen(round.results, maySeeCreator);
    return { ...round, ok: results.every(({ ok }) => ok), results };
  }

  // Comes with every look at a signed-in page, not just the first.
  channels.listen('sync:creator-switch', number, (creatorId) => {
    const creator = creators.getCreatorById(creatorId);
    if (!creator) return;
    const session = sessions.protectFanslySession(interactivePartitionForCreator(creator));
    void sessions.checkpointFanslySession(session, 'login-confirmed');
    sync.flushCreatorPendingAndQueueSync(creatorId);
    onSignedInPage(creatorId);
  });

  const visible = z.object({ creatorId: number, snapshot: z.unknown() });
  channels.listen('revenue:visible-snapshot', visible, ({ creatorId, snapshot }) => {
    sync.ingestVisibleSnapshot(creatorId, snapshot, { source: 'visible-webview' });
  });
  const answer = z.object({ creatorId: number, url: text, payload: z.unknown() });
  channels.listen('revenue:earnings-api', answer, ({ creatorId, url, payload }) => {
    sync.ingestNetworkRevenue(creatorId, payload, url);
  });
}
