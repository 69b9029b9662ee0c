/**
 * The cloud holds a workspace as one copy, and takes a new one only from a machine that knows the one before. The way of
 * one change:
 *
 *   written         by a route, in one transaction, as without a cloud
 *   noted           by triggers in that transaction, with the row as it was      changes/triggers.ts, notes.ts
 *   kept on disk    before the request is answered, if the tables are in memory  changes/kept-work.ts
 *   uploaded        with the whole workspace, when it is this machine's turn     exchange/saves.ts, upload.ts
 *   refused         if somebody else has saved first, whose copy then comes in   exchange/pulls.ts, copy/hydrate.ts
 *   made again      on top of that copy; money is booked again                   changes/make-again.ts
 *   settled         where only both together show what is right                  ../store/settlement.ts
 *
 * Then it is uploaded anew. Once the cloud has taken it, its note and its line on the disk go.
 */
import type { RequestHandler } from 'express';
import type { SessionValidator } from '../auth/context.ts';
import type { ActiveAgencyId } from '../auth/guards.ts';
import type { Sessions } from '../auth/sessions.ts';
import type { Clock } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { AccountMirror, WorkspaceCopy, WorkspaceSync } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import type { Booking, StoredReports } from '../store/booking.ts';
import type { Store } from '../store/database.ts';
import type { Settlement } from '../store/settlement.ts';
import type { CloudAccountClient } from './account-service/client.ts';
import { type LocalIdentity, createProvisioning } from './account-service/provisioning.ts';
import { createLeases } from './agreements/leases.ts';
import { createTeamAccess } from './agreements/team-access.ts';
import { createWorkspaceZone } from './agreements/time-zone.ts';
import { createKeptWork } from './changes/kept-work.ts';
import { createOwnChanges } from './changes/own-changes.ts';
import { createSaveMarks } from './changes/save-marks.ts';
import { createHydrateDesktopState } from './copy/hydrate.ts';
import { createClaim } from './exchange/claims.ts';
import { type SaveProgress, watchLastSave } from './exchange/last-save.ts';
import { createWorkspaceLoads } from './exchange/loads.ts';
import { createOtherWorkspaces } from './exchange/other-workspaces.ts';
import { createWorkspacePauses } from './exchange/pauses.ts';
import { createWorkspacePulls } from './exchange/pulls.ts';
import { createWorkspaceSaves } from './exchange/saves.ts';
import { createSessionOwner } from './exchange/session-owner.ts';
import { createWorkspaceTies } from './exchange/ties.ts';
import { createWorkspaceTurns } from './exchange/turns.ts';
import { createCopiesRoutes } from './http/copies-routes.ts';
import {
  answerOnceKept,
  cloudSnapshotReadGate,
  holdPullsDuringChanges,
  resumeTies,
} from './http/middleware.ts';
import { createSessionAccess } from './http/session-access.ts';
import { createSessionChecks } from './http/session-checks.ts';
import { createMirror } from './mirror/mirror.ts';

/** What signing in and out does with the cloud's side of a workspace. */
export interface CloudWorkspace {
  /** Writes a confirmed identity into the local tables and gives it a session. */
  signIn(
    confirmed: Parameters<ReturnType<typeof createProvisioning>['provisionCloudIdentity']>[0],
    password?: string,
  ): LocalIdentity & { session: { token: string; expiresAt: string } };
  rememberCloudSessionValidation(token: string): void;
  load(agencyId: number, token: string): Promise<void>;
  /** Before somebody leaves: as long as it moves, and until `leaveNow`. */
  save(agencyId: number): Promise<void>;
  leaveNow(agencyId: number): void;
  signOut(agencyId: number): void;
  /** Somebody has left, in whichever mode: what is unsaved gives way to what colleagues do until it is saved. */
  layAside(agencyId: number): void;
}

export type Cloud = ReturnType<typeof createCloud>;

/** The desktop shell waits a little longer for the service to end. */
const lastMirrorMs = 6000;

/** Everything that keeps a workspace in step with its copies outside this process. */
export function createCloud(deps: {
  db: Store;
  clock: Clock;
  log: Log;
  settings: Settings;
  sessions: Sessions;
  activeAgencyId: ActiveAgencyId;
  cloudAccount: CloudAccountClient;
  /** What has to be right, or needn't be there, in each copy. */
  tidyBeforeCopy: (agencyId: number) => void;
  bookings: readonly Booking[];
  settlements: readonly Settlement[];
  storedReports: StoredReports;
  /** What other devices have changed is here. */
  onRenewed: (agencyId: number) => void;
  onRoleChanged: (agencyId: number) => void;
}) {
  const { db, clock, log, settings } = deps;
  const ties = createWorkspaceTies(deps);
  const marks = createSaveMarks(deps);
  const ownChanges = createOwnChanges({ ...deps, marks });
  const teamAccess = createTeamAccess(deps);
  const saveNews = (agencyId: number) => {
    ownChanges.add(agencyId);
    saves.queueDesktopStateSync(agencyId, { immediate: true });
  };
  const zone = createWorkspaceZone({
    ...deps,
    isHere: (agencyId) => !settings.cloudOnlyDesktop || ties.get(agencyId) !== undefined,
    onChange: saveNews,
  });
  const hydrateDesktopState = createHydrateDesktopState(db, {
    access: teamAccess,
    zone,
    onAhead(agencyId) {
      saveNews(agencyId);
      keptWork.renew(agencyId);
    },
  });
  const otherWorkspaces = createOtherWorkspaces({ ...deps, ties, ownChanges });
  const keptWork = createKeptWork({
    ...deps,
    marks,
    ownChanges,
    teamAccess,
    folder: settings.unsavedWorkFolder,
  });
  const leases = createLeases({ db, clock, ties });
  const copies = {
    ...deps,
    marks,
    ties,
    hydrateDesktopState,
    ownChanges,
    otherWorkspaces,
    teamAccess,
    keptWork,
    leases,
    onRenewed(agencyId: number) {
      leases.look(agencyId);
      deps.onRenewed(agencyId);
    },
  };
  const sessionOwner = createSessionOwner(deps);
  const pulls = createWorkspacePulls({
    ...copies,
    sessionOwner,
    onReached: (tie) => saves.tryAgain(tie),
  });
  const pauses = createWorkspacePauses(copies);
  const turns = createWorkspaceTurns({ clock, pulls, pauses });
  const saves = createWorkspaceSaves({ ...copies, pulls, turns, pauses, sessionOwner });
  const loads = createWorkspaceLoads({ ...copies, saves });
  const provisioning = createProvisioning(deps);
  const sessionChecks = createSessionChecks({ ...deps, ties, saves, loads, provisioning });
  const mirror = createMirror(deps);
  const sessionAccess = createSessionAccess({ ...deps, ties });

  const workspaceSync: WorkspaceSync = {
    queueDesktopStateSync: saves.queueDesktopStateSync,
    queueAgencyCloudSync: settings.cloudOnlyDesktop ? saves.queueDesktopStateSync : mirror.queue,
  };
  const accountMirror: AccountMirror = {
    mirrorAccountToCloud: mirror.mirrorAccountToCloud,
    queueUserCloudSync(userId) {
      if (!settings.cloudDatabaseUrl) return;
      const agencies = db.all<{ id: number }>(
        'SELECT agency_id AS id FROM agency_memberships WHERE user_id = ?',
        [userId],
      );
      for (const { id } of agencies) workspaceSync.queueAgencyCloudSync(id);
    },
  };
  const workspaceCopy: WorkspaceCopy = {
    desktopState: saves.exportedState,
    holdSaves: saves.holdSaves,
    forget(agencyId) {
      sessionAccess.noteDeleted(agencyId);
      ties.unbind(agencyId);
      keptWork.forget(agencyId);
    },
  };
  const leaving = new Map<number, () => void>();
  const cloudWorkspace: CloudWorkspace = {
    signIn(confirmed, password) {
      const identity = provisioning.provisionCloudIdentity(confirmed, password);
      const session = provisioning.createCloudBackedSession(identity.user.id, identity.agency.id, confirmed);
      return { ...identity, session };
    },
    rememberCloudSessionValidation: sessionChecks.rememberCloudSessionValidation,
    load: loads.loadDesktopStateFromCloud,
    async save(agencyId) {
      const watch = watchLastSave(clock, ties.all);
      leaving.set(agencyId, watch.leaveNow);
      const saving = async () => {
        await saves.saveNow(agencyId, { isLeaving: true });
        // What was changed in that time needs the session that is about to end as well.
        await saves.saveAll();
      };
      try {
        await Promise.race([saving(), watch.isStill]);
      } finally {
        watch.end();
        leaving.delete(agencyId);
      }
    },
    leaveNow: (agencyId) => leaving.get(agencyId)?.(),
    signOut: (agencyId) => ties.signOut(agencyId),
    layAside: ownChanges.layAside,
  };
  const validate: SessionValidator = sessionChecks.validateCloudBackedSession;
  const middleware: RequestHandler[] = [
    resumeTies({ ...deps, ties, saves, ownChanges }),
    cloudSnapshotReadGate({ ...deps, ties, loads, pulls }),
    holdPullsDuringChanges({ ties }),
    answerOnceKept({ keptWork }),
    zone.tell,
  ];

  return {
    validate,
    middleware,
    book: ownChanges.book,
    claim: createClaim({ ...deps, ties, saves }),
    leases,
    keptWork,
    workspaceSync,
    accountMirror,
    workspaceCopy,
    cloudWorkspace,
    sessionAccess,
    copies: createCopiesRoutes({ ownChanges, ...deps, otherWorkspaces, ties, saves, mirror, workspaceSync }),
    /** Saves what is unsaved as long as that moves, and lets go of every connection. */
    async stop(tell?: (progress: SaveProgress) => void): Promise<void> {
      leases.end();
      const saved = saves
        .saveAll()
        .catch((error: unknown) => log.warn(`Last cloud workspace save failed: ${errorMessage(error)}`));
      const watch = watchLastSave(clock, ties.all, tell);
      await Promise.race([saved, watch.isStill]);
      watch.end();
      for (const { agencyId } of ties.all()) ties.unbind(agencyId);
      await keptWork.close();
      const timeIsUp = new Promise<void>((resolve) => void clock.after(lastMirrorMs, resolve));
      await Promise.race([mirror.close(), timeIsUp]);
    },
  };
}
