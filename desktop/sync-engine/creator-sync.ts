/**
 * Syncs one creator: Fansly's earnings page is opened in a hidden view of the creator's own session, and what Fansly
 * answers there goes to the service. Where it answers nothing of use, the page's text is read.
 */
import { calendarOf } from '../../shared/calendar.ts';
import type { Clock } from '../../shared/clock.ts';
import type { CreatorSyncResult } from '../../shared/desktop-bridge.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import { isFanslyRevenueUrl } from '../../shared/fansly/revenue-address.ts';
import { desktopSize, type HiddenViews } from '../browser-view-lifecycle.ts';
import type { HiddenPage, Page } from '../platform/platform.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import { type SessionAccounts, WRONG_ACCOUNT } from '../sessions/accounts.ts';
import type { EarningsList, ReadEarlierEarnings } from './earlier-earnings.ts';
import type { EarningsPage } from './earnings-page.ts';
import type { CaptureCreatorMetrics } from './follower-count.ts';
import type { Pause } from './pauses.ts';
import { CAPTURE_MS, type RevenueCapture } from './revenue-capture.ts';
import { toSyncSnapshot, type RevenueIntake } from './revenue-intake.ts';
import { revenueAnswerOf } from './revenue-parser.ts';
import type { RevenuePosts } from './revenue-posts.ts';
import type { SnapshotQueue } from './snapshot-queue.ts';

const MAX_ANSWER_BYTES = 10_000_000;

/**
 * A sync's patience at each step. `settleMs` goes to `pause` as its two bounds, and `readings`
 * counts the first look at the text too, so 4 readings have at most three pauses between them.
 */
interface Pace {
  load: { attempts: number; timeoutMs: number };
  settleMs: [least: number, most: number];
  captureMs: number;
  readings: number;
}

/** The user waits for a sync of their own, so that takes the short way. */
const manual: Pace = {
  load: { attempts: 1, timeoutMs: 8_000 },
  settleMs: [1_200, 2_200],
  captureMs: 3_500,
  readings: 4,
};
/**
 * Serves every reason other than 'manual'. With 7 readings there are up to six pauses of 900 to
 * 1,800 ms, so a page without a total is watched for about 5.4 to 10.8 seconds, besides the time
 * the readings take.
 */
const background: Pace = {
  load: { attempts: 3, timeoutMs: 15_000 },
  settleMs: [2_200, 4_200],
  captureMs: CAPTURE_MS,
  readings: 7,
};

/**
 * The first two frame a whole sync, the last two a recovery within it. 'silent-recovery-complete'
 * follows only a recovery that worked, and 'after-sync' is left out when the session belongs to
 * another account.
 */
export type CheckpointReason =
  'before-sync' | 'after-sync' | 'before-silent-recovery' | 'silent-recovery-complete';

export interface CreatorSync {
  /** Never fails. Whoever `wasSignedOut` the last time costs one look at Fansly's home page, unless that has changed. */
  syncCreator: (
    creator: SyncCreatorEntry,
    turn: { reason: string; wasSignedOut: boolean },
  ) => Promise<CreatorSyncResult>;
  stop(): void;
}

export interface CreatorSyncOptions {
  views: Pick<HiddenViews, 'withHiddenView' | 'disposeHiddenView'>;
  earningsPage: EarningsPage;
  capture: RevenueCapture;
  intake: Pick<RevenueIntake, 'ingestNetworkRevenue'>;
  queue: Pick<SnapshotQueue, 'queueSnapshot'>;
  posts: Pick<RevenuePosts, 'postSyncComplete'>;
  readEarlierEarnings: ReadEarlierEarnings;
  captureCreatorMetrics: CaptureCreatorMetrics;
  accounts: Pick<SessionAccounts, 'isOthers' | 'whenOwn'>;
  /** Puts the creator's session on disk. */
  checkpointCreatorSession: (partition: string, reason: CheckpointReason) => Promise<boolean>;
  pause: Pause;
  /** The time on Fansly. */
  now: () => number;
  clock: Clock;
  log: (message: string) => void;
}

/** What Fansly has answered the earnings page so far. */
interface Heard {
  /**
   * Set by an answer of either kind, once the intake has taken it for the creator's own account.
   */
  hasAnswer: boolean;
  earnings?: EarningsList;
  /**
   * Fansly answered the request for the list with status 400 or above, so waiting longer for it is
   * pointless.
   */
  isListRefused: boolean;
}

type Outcome = Pick<CreatorSyncResult, 'ok' | 'reason'>;
const signedOut: Outcome = { ok: false, reason: 'fansly_session_not_logged_in' };
/**
 * Recognised by identity in `syncCreator`, so `readRevenue` must return this very object and not a
 * copy.
 */
const wrongAccount: Outcome = { ok: false, reason: WRONG_ACCOUNT };

/**
 * Compares reasons, not objects: `syncCreator` spreads the outcome into a new result, so callers
 * never hold `signedOut` itself.
 */
export const isSignedOut = (outcome: Outcome | undefined): boolean => outcome?.reason === signedOut.reason;

export function createCreatorSync(options: CreatorSyncOptions): CreatorSync {
  const { views, earningsPage, capture, intake, queue, posts, pause, clock, log } = options;
  // Holds one page only, for `stop` to close. Syncs must therefore run one after another: a second
  // one would take the first one's place here.
  let view: HiddenPage | null = null;
  let isStopped = false;

  const syncCreator: CreatorSync['syncCreator'] = async (creator, { reason, wasSignedOut }) => {
    const startedAt = clock.now();
    const partition = interactivePartitionForCreator(creator);
    log(`Sync started creator ${creator.id} (${reason})`);
    // Stays the result when the sync is stopped before its page is read.
    let outcome: Outcome = { ok: false, reason: 'sync_error' };
    try {
      await views.withHiddenView({ partition, ...desktopSize, script: { source: '' } }, async (page) => {
        // `stop` may have come while the view was being opened, when there was no page yet to
        // dispose of.
        if (isStopped) return;
        view = page;
        const pace = reason === 'manual' ? manual : background;
        // Caught here and not further out, so that a failed reading still lets the metrics and the
        // session checkpoint below run.
        outcome = await readRevenue(creator, page, pace, wasSignedOut).catch(failed);
        // Another account's followers and session must not be stored as this creator's.
        if (outcome === wrongAccount) return;
        // Last, so that a change of Fansly's profile pages can't disturb the revenue.
        await options.captureCreatorMetrics(creator, page);
        await options.checkpointCreatorSession(partition, 'after-sync');
      });
    } catch (error) {
      // Reached when the view can't be opened, or when a step after the reading throws. The
      // failure then replaces the outcome that the reading had.
      outcome = failed(error as Error);
    } finally {
      view = null;
    }
    return { creatorId: creator.id, ...outcome, startedAt, finishedAt: clock.now() };

    function failed({ message }: Error): Outcome {
      log(`Sync creator error id=${creator.id}: ${message}`);
      return { ok: false, reason: message || 'sync_error' };
    }
  };

  async function readRevenue(
    creator: SyncCreatorEntry,
    page: Page,
    pace: Pace,
    wasSignedOut: boolean,
  ): Promise<Outcome> {
    // Capture and listener must be ready before the page loads, since the page sends its requests
    // while loading and earlier answers would be missed.
    capture.begin(creator.id);
    const heard = listen(creator, page);
    await options.checkpointCreatorSession(interactivePartitionForCreator(creator), 'before-sync');
    // A session that was signed out last time skips the load with its attempts and goes straight
    // to recovery; if that succeeds, the sync goes on as after a normal load.
    const isLoaded = !wasSignedOut && (await earningsPage.loadEarningsPage(page, pace.load));
    if (!isLoaded && !(await recover(creator, page))) {
      const asksForLogin = await earningsPage.isLoginSurface(page);
      const outcome = asksForLogin ? signedOut : { ok: false, reason: 'earnings_page_not_loaded' };
      log(`Sync skipped creator ${creator.id}: ${outcome.reason}`);
      return outcome;
    }
    log(`Sync earnings page loaded for creator ${creator.id}`);
    await pause(...pace.settleMs);
    // A function, because `heard` changes during the wait. Once the months have come but no list,
    // it is true; a list, or a 403 to its request, makes it false.
    const isListDue = () => heard.hasAnswer && !heard.earnings && !heard.isListRefused;
    const hasRevenue = await capture.waitForRevenueCapture(creator, pace.captureMs, isListDue);
    // Asked before anything is posted as complete or read from the page's text, neither of which
    // passes through `whenOwn`.
    if (await options.accounts.isOthers(interactivePartitionForCreator(creator))) {
      log(`Sync skipped creator ${creator.id}: the session is signed in to another account`);
      return wrongAccount;
    }
    if (hasRevenue) {
      if (heard.earnings) {
        // Goes on from the list that the page itself received, so without one there is nothing to
        // continue. The last argument limits a manual sync to the current month.
        await options.readEarlierEarnings(creator, page, heard.earnings, pace === manual);
      } else {
        log(`Sync got no list of earnings of creator ${creator.id}`);
      }
      await posts.postSyncComplete(creator);
      log(`Sync ok creator ${creator.id}: fansly revenue api captured`);
      return { ok: true, reason: 'api_snapshot_saved' };
    }
    return readPageText(creator, page, pace.readings);
  }

  /** The page's own requests tell more than its text. */
  function listen(creator: SyncCreatorEntry, page: Page) {
    const heard: Heard = { hasAnswer: false, isListRefused: false };
    page.observeNetwork({
      maxBytes: MAX_ANSWER_BYTES,
      wants({ url, status }) {
        if (!isFanslyRevenueUrl(url)) return false;
        // Noted here because a refused answer isn't wanted, so `response` never gets to see it.
        if (status >= 400 && revenueAnswerOf(url) === 'earnings') heard.isListRefused = true;
        return status >= 200 && status < 300;
      },
      response({ url }, body) {
        const answer: unknown = JSON.parse(body);
        // Everything is set inside the callback, so an answer to another account neither reaches
        // the intake nor counts as heard.
        options.accounts.whenOwn(interactivePartitionForCreator(creator), () => {
          intake.ingestNetworkRevenue(creator.id, answer, url);
          heard.hasAnswer = true;
          // Keeps the first list; later ones still go to the intake but don't move the point from
          // which earlier earnings are read.
          if (revenueAnswerOf(url) === 'earnings') heard.earnings ??= { url, answer };
        });
      },
      failed: (error) => log(`Unreadable answer to creator ${creator.id}: ${error.message}`),
    });
    return heard;
  }

  async function readPageText(creator: SyncCreatorEntry, page: Page, readings: number): Promise<Outcome> {
    // Worked out anew for each reading, as midnight in the creator's time zone may pass between
    // them.
    const today = () => calendarOf(creator.time_zone).dayOf(options.now());
    let reading = await earningsPage.extractSnapshot(page, today());
    // A string is the reason why there is no reading. 'requires_login' is retried like the others,
    // and recovery is tried only when the readings are used up.
    for (let count = 1; count < readings && typeof reading === 'string'; count++) {
      await pause(900, 1_800);
      reading = await earningsPage.extractSnapshot(page, today());
    }
    if (reading === 'requires_login' && (await recover(creator, page))) {
      await pause(1_200, 2_200);
      reading = await earningsPage.extractSnapshot(page, today());
    }
    if (reading === 'requires_login') {
      log(`Sync skipped creator ${creator.id}: fansly session not logged in`);
      return signedOut;
    }
    // The session works and just shows no total, so the sync counts as done and no snapshot is
    // queued.
    if (typeof reading === 'string') {
      await posts.postSyncComplete(creator);
      log(`Sync checked creator ${creator.id}: no explicit earnings total available (${reading})`);
      return { ok: true, reason: 'session_checked_no_revenue_summary' };
    }
    const snapshot = toSyncSnapshot({ ...reading }, today());
    queue.queueSnapshot(creator, snapshot, 'desktop-sync-engine');
    await posts.postSyncComplete(creator);
    log(`Sync ok creator ${creator.id}: earnings page summary captured`);
    return { ok: true, reason: 'dom_snapshot_saved' };
  }

  // True only when the session was recovered; a refusal and an error both give false. A checkpoint
  // that throws isn't caught here and ends the whole reading.
  async function recover(creator: SyncCreatorEntry, page: Page): Promise<boolean> {
    if (!page.alive) return false;
    const partition = interactivePartitionForCreator(creator);
    log(`Silent Fansly session recovery started creator ${creator.id}`);
    await options.checkpointCreatorSession(partition, 'before-silent-recovery');
    try {
      if (!(await earningsPage.recoverSession(page))) return false;
    } catch (error) {
      log(`Silent Fansly session recovery failed creator ${creator.id}: ${(error as Error).message}`);
      return false;
    }
    await options.checkpointCreatorSession(partition, 'silent-recovery-complete');
    log(`Silent Fansly session recovery succeeded creator ${creator.id}`);
    return true;
  }

  return {
    syncCreator,
    stop() {
      // Never reset, so later syncs end as soon as their view opens. The flag covers a view still
      // opening, the disposal one already in use.
      isStopped = true;
      void views.disposeHiddenView(view);
    },
  };
}
