/*
 * Builds the function that saves a workspace as a whole and tries again until the cloud takes it,
 * nothing is left to save or an error ends it. Each try takes the waiting passengers aboard and
 * sends the state together with the revision it stands on. A 409 sends it through `catchUp`, which
 * fetches the other save and gives way, and back to the start of the loop. The tie carries the
 * shared state, and its revision may move during an upload, so each try compares it with the one
 * it began from. `failureOf` sorts the errors that come out of this.
 */
import type { Clock } from '../../base/clock.ts';
import { CodedError } from '../../base/errors.ts';
import { momentOf } from '../../base/moments.ts';
import { toText } from '../../base/values.ts';
import type { Store } from '../../store/database.ts';
import { type CloudAccountClient, CloudAccountError, type CloudAnswer } from '../account-service/client.ts';
import type { Leases } from '../agreements/leases.ts';
import type { KeptWork } from '../changes/kept-work.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { SaveMarks } from '../changes/save-marks.ts';
import { workspaceInTheWay } from './other-workspaces.ts';
import type { WorkspacePauses } from './pauses.ts';
import type { WorkspacePulls } from './pulls.ts';
import type { SessionOwner } from './session-owner.ts';
import type { Passenger, SaveOutcome, Tie, Upload, WorkspaceTies } from './ties.ts';
import type { WorkspaceTurns } from './turns.ts';

/** The cloud took another save first. */
const overtaken = 409;

/** Brings one workspace to the cloud, on top of whatever others save meanwhile. */
export function createWorkspaceUpload(deps: {
  db: Store;
  clock: Clock;
  cloudAccount: CloudAccountClient;
  ties: WorkspaceTies;
  pulls: WorkspacePulls;
  turns: WorkspaceTurns;
  pauses: Pick<WorkspacePauses, 'board'>;
  ownChanges: OwnChanges;
  keptWork: Pick<KeptWork, 'renew'>;
  marks: Pick<SaveMarks, 'board'>;
  sessionOwner: SessionOwner;
  leases: Pick<Leases, 'board' | 'arrived'>;
  desktopState: (agencyId: number) => Promise<Blob>;
}) {
  const { db, clock, ties, turns, ownChanges } = deps;

  /** Whoever is waiting comes along, however many they are. */
  function board(tie: Tie): Passenger[] {
    for (const passenger of tie.passengers) {
      // `load` runs once per try: whoever is aboard already isn't loaded again, and a 409 resets
      // the mark. A passenger whose cargo no longer loads is answered as skipped.
      passenger.isAboard ||= passenger.cargo.load();
      if (passenger.isAboard) continue;
      tie.passengers.delete(passenger);
      passenger.resolve({ ok: false, skipped: true });
    }
    // A copy, so whoever joins during the upload isn't answered for a state that may lack their
    // cargo.
    return [...tie.passengers];
  }

  /** Done when the cloud has all that was changed until the upload began. */
  async function bring(tie: Tie): Promise<SaveOutcome> {
    // Once per call, not per try: after a 409 the waiting is up to `giveWay` at the end of
    // `catchUp`.
    const rest = turns.rest(tie);
    if (rest) await rest;
    for (;;) {
      const pause = turns.pause(tie);
      if (pause) await pause;
      const aboard = board(tie);
      const leave = (tell: (passenger: Passenger) => void) => {
        for (const passenger of aboard) {
          tie.passengers.delete(passenger);
          tell(passenger);
        }
      };
      // Kept apart from the tie, whose revision a pull can change during the upload. `arrived` and
      // `catchUp` tell by the difference whether that has happened.
      const { revision } = tie;
      // A new one for each try. `send` fills it in, and `arrived` still needs it after `send` has
      // taken it off the tie.
      const upload: Upload = { number: 0, beganAt: clock.steady(), bytes: 0, sent: 0 };
      tie.upload = upload;
      try {
        const answer = await send(tie, upload);
        if (answer?.status !== overtaken) {
          const outcome = answer ? (answer.body as SaveOutcome) : { ok: false, skipped: true as const };
          // An answer without a usable revision counts as the next one: on top of 7 that gives 8.
          // This comes before `leave`, so the tie is up to date when the passengers hear of it.
          if (answer) arrived(tie, revision, upload, Number(answer.body.revision) || revision + 1);
          leave((passenger) => passenger.resolve(outcome));
          return outcome;
        }
        // They stay among the tie's passengers, so the next `board` loads them again, on top of
        // what `catchUp` brings.
        for (const passenger of aboard) {
          passenger.cargo.unload();
          passenger.isAboard = false;
        }
        await catchUp(tie, revision);
        // The others may have brought all that there was to save.
        if (!tie.passengers.size && !ownChanges.has(tie.agencyId)) {
          tie.unsavedSince = undefined;
          return { ok: true, coalesced: true, revision: tie.revision };
        }
      } catch (error) {
        // Reached by a failed `catchUp` too, when those aboard have been unloaded but not
        // answered. Those who came later go on waiting.
        leave((passenger) => passenger.reject(error));
        throw error;
      }
    }
  }

  // Example: the upload began at 7 and the cloud made it 8. If the tie is still at 7, it moves to
  // 8. If a pull has moved it to 9 meanwhile, it stays there, as going back to 8 would lose track
  // of the newer save.
  function arrived(tie: Tie, revision: number, upload: Upload, newRevision: number): void {
    turns.noteSave(tie, upload);
    deps.leases.arrived(tie.agencyId, tie.leftAt);
    // What is still unsent was changed after this upload began, so its beginning is the earliest
    // time that can be meant.
    tie.unsavedSince = ownChanges.hasUnsent(tie.agencyId) ? upload.beganAt : undefined;
    // Otherwise a pull has already brought what was saved on top of it.
    if (tie.revision !== revision) return;
    // In one transaction, so that changes aren't forgotten without the revision that contains them
    // being noted.
    db.transaction(() => {
      ownChanges.forgetSent(tie.agencyId, upload.number);
      ties.standOn(tie, newRevision);
    });
    deps.keptWork.renew(tie.agencyId);
  }

  /** Brings what others have saved beyond this revision. */
  async function catchUp(tie: Tie, revision: number): Promise<void> {
    // A pull that began before the other's save may bring nothing of it.
    if (tie.revision === revision) await tie.pulling?.catch(() => undefined);
    if (tie.revision === revision) {
      await deps.pulls.refreshDesktopStateFromCloud(tie.agencyId, { force: true });
    }
    // Without this the next try would send the same revision and be refused again, without end.
    if (tie.revision === revision) {
      throw new CodedError(
        'Cloud workspace changed on another device. Reload before saving again.',
        'CLOUD_STATE_CONFLICT',
      );
    }
    await turns.giveWay(tie);
  }

  /** Uploads the workspace as it is now; nothing when nobody wants that any more. */
  async function send(tie: Tie, upload: Upload): Promise<Pick<CloudAnswer, 'status' | 'body'> | undefined> {
    const { revision, token } = tie;
    // Cleared before the export, so that a mark set during the upload remains.
    tie.dirty = false;
    ownChanges.finish();
    deps.leases.board(tie.agencyId);
    upload.number = deps.marks.board(tie.agencyId);
    upload.isInPause = deps.pauses.board(tie);
    // Not awaited yet: from the top of `send` to the `Promise.all` no other task gets in between,
    // so the upload's number, the start of the export and the marks belong to the same moment. An
    // `await` among them would break that.
    const exported = deps.desktopState(tie.agencyId);
    ownChanges.markSent(tie.agencyId, upload.number);
    let stopWatching = () => {};
    try {
      const [state] = await Promise.all([exported, deps.sessionOwner.confirm(tie)]);
      // During the wait the workspace may have got another tie, or none.
      if (ties.get(tie.agencyId) !== tie) return undefined;
      // Nothing has gone out, so the mark cleared above is set again.
      if (tie.holds > 0) {
        tie.dirty = true;
        return undefined;
      }
      // Puts the exported state in unparsed. The revision is the one from before the wait; if a
      // pull has moved the tie since, the cloud can still tell that this state is older.
      const body = new Blob([`{"revision":${revision},"state":`, state, '}']);
      // Has to be set before `watch`, which doesn't look at all for small uploads.
      tie.bytes = upload.bytes = body.size;
      const inVain = new AbortController();
      stopWatching = turns.watch(tie, upload, () => inVain.abort());
      try {
        // `watch` no longer gives up once `sent` reaches `bytes`, and `arrived` hands `leftAt` on
        // to the leases.
        return await put(token, body, inVain.signal, (bytes) => {
          upload.sent = bytes;
          tie.leftAt = momentOf(clock);
        });
      } catch (error) {
        // Given up by `watch`, which `bring` treats just like a refusal by the cloud itself.
        if (inVain.signal.aborted) return { status: overtaken, body: {} };
        throw error;
      }
    } finally {
      stopWatching();
      tie.upload = undefined;
    }
  }

  async function put(
    token: string,
    body: Blob,
    signal: AbortSignal,
    onSent: (bytes: number) => void,
  ): Promise<CloudAnswer> {
    const call = { token, body, signal, onSent, timeoutMs: 30_000 };
    const answer = await deps.cloudAccount.request('PUT', '/desktop-state', call);
    // A 409 goes back as an answer, since `bring` knows what to do with it. Other refusals are
    // thrown with their status, by which `failureOf` sorts them.
    if (!answer.ok && answer.status !== overtaken) {
      const error = toText(answer.body.error) || `Cloud workspace save failed (${answer.status})`;
      throw new CloudAccountError(error, answer.status);
    }
    // A login page of some network can come with status 200 and would otherwise pass for a save.
    // As a plain error it counts as an outage.
    if (answer.text.trimStart().startsWith('<')) {
      throw new Error('Something else answered in place of the cloud');
    }
    return answer;
  }

  return bring;
}

/** Why a save failed, and so whether another try may succeed. */
export function failureOf(error: unknown): NonNullable<Tie['failure']> {
  // Changes can be made again on top of the other device's.
  if (error instanceof CodedError) return error.code === workspaceInTheWay ? 'refused' : 'outage';
  // Without an answer, or with one that decides nothing.
  if (!(error instanceof CloudAccountError) || error.status >= 500 || [408, 429].includes(error.status)) {
    return 'outage';
  }
  // So 401 asks for a new sign-in, while 400 or 413 would be refused again with the same content.
  return error.status === 401 ? 'signed out' : 'refused';
}
