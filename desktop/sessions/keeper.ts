/**
 * Looks after the Fansly sessions: what a creator's sign-in needs to survive is put on disk after each change of its
 * cookies, every 90 seconds, and whenever the machine may go away. Along the way it catches the headers with which
 * Fansly's own pages sign their API requests, for the script that makes requests of its own in those pages.
 */
import { every, type Clock, type Timer } from '../../shared/clock.ts';
import { isFanslyPartition } from '../../shared/fansly/partitions.ts';
import type { FanslySite, IsFanslyUrl } from '../../shared/fansly/site.ts';
import { checkpointFanslyPartitionStorage, listPersistentFanslyPartitions } from '../fansly-storage.ts';
import { tellPage } from '../fansly/page-channels.ts';
import type { Page, Partition, Platform } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';

const cookieCheckpointDelay = 1_000;
/** A page that writes cookies without a pause can't put the checkpoint off for longer: one of them may be a sign-in. */
const longestCookieDelay = 1_500;
const checkpointInterval = 90_000;

export type ApiHeaders = Readonly<Record<string, string>>;

export interface SessionKeeper {
  /** The session of a Fansly partition, under protection from now on; null for any other name. */
  protectFanslySession(name: string): Partition | null;
  /** The API headers caught so far in the session of that name. */
  apiHeadersOf(name: string): ApiHeaders | undefined;
  /** Hands an embedded page the API headers caught so far, if there are any. */
  sendApiHeaders(page: Page): void;
  /** False when there is nothing to flush or the flush fails, which is logged. */
  checkpointFanslySession(session: Partition | null, reason?: string): Promise<boolean>;
  /** Protects and checkpoints every Fansly partition on disk. Never fails. */
  checkpointAllFanslySessions(reason?: string): Promise<void>;
  scheduleFanslySessionCheckpoints(): void;
  /** Ends the schedule. */
  stop(): void;
}

interface KeeperOptions {
  platform: Pick<Platform, 'partition' | 'pages'>;
  userDataPath: string;
  site: FanslySite;
  isFanslyUrl: IsFanslyUrl;
  /** Hears with what each session's requests are signed. */
  onToken: (session: string, token: string) => void;
  clock: Clock;
  log: WriteRuntimeLog;
}

export function createSessionKeeper(options: KeeperOptions): SessionKeeper {
  const { platform, userDataPath, site, isFanslyUrl, onToken, clock, log } = options;
  const api = new URL(site.apiOrigin);
  const protectedSessions = new Set<Partition>();
  const apiHeaders = new Map<Partition, ApiHeaders>();
  let schedule: Timer | undefined;

  function protectFanslySession(name: string) {
    const trimmed = name.trim();
    if (!isFanslyPartition(trimmed)) return null;
    const session = platform.partition(trimmed);
    if (protectedSessions.has(session)) return session;
    protectedSessions.add(session);
    catchApiHeaders(session);
    checkpointAfterCookieChanges(session);
    return session;
  }

  function catchApiHeaders(session: Partition) {
    session.observeRequestHeaders(
      (hostname) => hostname === api.hostname,
      ({ url, headers }) => {
        if (new URL(url).protocol !== api.protocol) return;
        const signed = signingHeaders(headers);
        if (!signed.authorization) return;
        apiHeaders.set(session, signed);
        onToken(session.name, signed.authorization);
        const pages = platform
          .pages()
          .filter((page) => page.kind === 'embedded' && page.partition === session);
        for (const page of pages.filter(({ url }) => isFanslyUrl(url))) sendApiHeaders(page);
      },
    );
  }

  function sendApiHeaders(page: Page) {
    const headers = page.partition && apiHeaders.get(page.partition);
    if (headers) tellPage(page, 'dovra-fansly-api-headers', headers);
  }

  function checkpointAfterCookieChanges(session: Partition) {
    let pending: { since: number; timer: Timer } | null = null;
    session.on('cookies-changed', () => {
      const now = clock.millis();
      const since = pending?.since ?? now;
      pending?.timer.cancel();
      const delay = Math.min(cookieCheckpointDelay, since + longestCookieDelay - now);
      const timer = clock.after(delay, () => {
        pending = null;
        void checkpointFanslySession(session, 'cookie-refresh');
      });
      pending = { since, timer };
    });
  }

  async function checkpointFanslySession(session: Partition | null, reason = 'periodic') {
    try {
      return await checkpointFanslyPartitionStorage(session);
    } catch (error) {
      log('session', `Could not checkpoint Fansly profile (${reason}): ${(error as Error).message}`);
      return false;
    }
  }

  async function checkpointAllFanslySessions(reason = 'periodic') {
    try {
      const sessions = listPersistentFanslyPartitions(userDataPath).map(protectFanslySession);
      await Promise.all(sessions.map((session) => checkpointFanslySession(session, reason)));
    } catch (error) {
      log('session', `Could not checkpoint the Fansly profiles (${reason}): ${(error as Error).message}`);
    }
  }

  function scheduleFanslySessionCheckpoints() {
    schedule?.cancel();
    schedule = every(clock, checkpointInterval, () => void checkpointAllFanslySessions('periodic'));
  }

  return {
    protectFanslySession,
    apiHeadersOf: (name) => apiHeaders.get(platform.partition(name)),
    sendApiHeaders,
    checkpointFanslySession,
    checkpointAllFanslySessions,
    scheduleFanslySessionCheckpoints,
    stop: () => schedule?.cancel(),
  };
}

function signingHeaders(headers: ApiHeaders): Record<string, string> {
  const entries = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value] as const);
  const signs = (name: string) => name === 'authorization' || name === 'x-bc' || name.startsWith('fansly-');
  return Object.fromEntries(entries.filter(([name]) => signs(name)));
}
