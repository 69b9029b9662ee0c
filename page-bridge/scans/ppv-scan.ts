/** Goes through a window of the inbox and collects the priced messages that fans have bought. */
import type { FanslyPpvPurchase } from '../../shared/fansly/ppv-purchases.ts';
import {
  groupIdOf,
  MESSAGING_GROUPS_PATH,
  messagingPayloadAccounts,
  messagingPayloadRows,
  normalizeMessagingIdentity,
  type FanIdentity,
} from '../chat/messaging-groups.ts';
import { createRecent } from '../../shared/recent.ts';
import type { PageContext } from '../context.ts';
import { newestFirst } from '../../shared/fansly/earnings.ts';
import { FanslyRefusal } from '../gateway/envelope.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { joinRunningFor } from '../join-running.ts';
import { sideBySide } from '../side-by-side.ts';
import { clamp } from './clamp.ts';
import type { LoadFanslyPurchasedPpvs } from './ppv-history.ts';
import { describeFan, type ScannedFan } from './scanned-fan.ts';

/**
 * For this long a kept result answers again, unless the caller sets force.
 */
const CACHE_MS = 10 * 60_000;
/** An answer after this time may come too late for the shell, which waits 120 s. */
const SHELL_WAIT_MS = 115_000;
/** How long a result is kept that came too late for everybody. */
const UNRECEIVED_MS = 60 * 60_000;
const REMEMBERED = 4;
const PAGE_SIZE = 100;
const MESSAGE_PAGES = 3;

export interface ScannedPurchase extends FanslyPpvPurchase {
  groupId: string;
  fan: ScannedFan;
}

export interface InboxPpvScanResult {
  ok: true;
  /**
   * Counts distinct verified chats, the failed and refused ones included, so it may be lower than
   * groupRowsFetched.
   */
  groupsScanned: number;
  /** Conversations whose messages couldn't be read this time: their purchases are missing here. */
  groupsFailed: number;
  /** Conversations that Fansly will never show, such as those of closed accounts. They were passed over. */
  groupsRefused: number;
  groupRowsFetched: number;
  groupOffset: number;
  /**
   * Advances by the raw rows, not by the chats kept: offset 100 with 100 rows, of which 97 are
   * usable, gives 200. Counting chats instead would read three rows twice.
   */
  nextGroupOffset: number;
  /**
   * True when the window came back full, so an inbox that ends exactly there costs one more, empty
   * window.
   */
  hasMoreGroups: boolean;
  purchases: ScannedPurchase[];
  scannedAt: string;
}

interface ScanOptions {
  force: boolean;
  groupLimit: unknown;
  groupOffset: unknown;
}

interface ScanNeeds extends Pick<PageContext, 'clock' | 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'readFanslyApiHeaders'>;
  loadFanslyPurchasedPpvs: LoadFanslyPurchasedPpvs;
}

export function createPpvScan(needs: ScanNeeds): (options: ScanOptions) => Promise<InboxPpvScanResult> {
  const { clock, site, gateway, loadFanslyPurchasedPpvs } = needs;
  const finished = createRecent<string, { at: number; received: boolean; result: InboxPpvScanResult }>(
    REMEMBERED,
  );
  // When each window was last asked for. Callers who join a running scan renew it, so lateness is
  // measured from the newest of them.
  const lastAskedAt = new Map<string, number>();

  const scan = joinRunningFor(async (key: string, groupOffset: number, groupLimit: number) => {
    const headers = gateway.readFanslyApiHeaders();
    const { fans, groupRowsFetched } = await readInbox(groupOffset, groupLimit, headers);
    const purchases: ScannedPurchase[] = [];
    let groupsFailed = 0;
    let groupsRefused = 0;
    // Each chat catches its own error, so one unreadable chat doesn't end the scan. Purchases are
    // added as chats finish and are sorted afterwards.
    await sideBySide(4, fans, async (identity) => {
      const { groupId, accountId } = identity;
      const options = { maxPages: MESSAGE_PAGES, allowInactiveGroup: true, hydrateThumbnails: false };
      try {
        const found = await loadFanslyPurchasedPpvs(groupId, accountId, headers, options);
        purchases.push(...found.map((purchase) => ({ ...purchase, groupId, fan: describeFan(identity) })));
      } catch (error) {
        if (error instanceof FanslyRefusal && error.isLasting) groupsRefused += 1;
        else groupsFailed += 1;
      }
    });
    // A session that was shut out meanwhile is refused everything. Its chats are not lost for good.
    if (groupsRefused > 0 && groupsFailed === 0) {
      // Reading a single row tells the two cases apart: if that fails too, 0 failed and 3 refused
      // become 3 failed and 0 refused. With a failure already counted the result is incomplete
      // anyway, and no check is made.
      await readInbox(groupOffset, 1, headers).catch(() => {
        [groupsFailed, groupsRefused] = [groupsRefused, 0];
      });
    }
    const result: InboxPpvScanResult = {
      ok: true,
      groupsScanned: fans.length,
      groupsFailed,
      groupsRefused,
      groupRowsFetched,
      groupOffset,
      nextGroupOffset: groupOffset + groupRowsFetched,
      hasMoreGroups: groupRowsFetched >= groupLimit,
      purchases: newestFirst(purchases, ({ createdAt, sentAt }) => createdAt || sentAt),
      scannedAt: clock.now(),
    };
    const at = clock.millis();
    // The entry exists, since it is set before the scan is started. An answer 90 s after the last
    // request counts as received, one after 130 s doesn't.
    const received = at - lastAskedAt.get(key)! < SHELL_WAIT_MS;
    // An incomplete result that came in time isn't kept, so the next call reads the window anew. A
    // late one is kept even with failures, so that its work isn't lost.
    if (!received || groupsFailed === 0) finished.set(key, { at, received, result });
    return result;
  });

  async function readInbox(groupOffset: number, groupLimit: number, headers: Record<string, string>) {
    const fans = new Map<string, FanIdentity>();
    let groupRowsFetched = 0;
    for (let start = 0; start < groupLimit; start += PAGE_SIZE) {
      // A limit of 150 is read as 100 rows and then 50.
      const limit = Math.min(PAGE_SIZE, groupLimit - start);
      const query = `limit=${limit}&offset=${groupOffset + start}&ngsw-bypass=true`;
      const address = `${site.apiOrigin}${MESSAGING_GROUPS_PATH}?${query}`;
      const response = await gateway.dovraFanslyFetch(address, { credentials: 'include', headers });
      if (!response.ok) throw new Error(`fansly_groups_${response.status}`);
      const answer: unknown = await response.json();
      const rows = messagingPayloadRows(answer);
      const accounts = messagingPayloadAccounts(answer);
      groupRowsFetched += rows.length;
      for (const row of rows) {
        const identity = normalizeMessagingIdentity(groupIdOf(row), row, accounts);
        const { groupId, verified } = identity;
        // Chats may move between two page reads and turn up twice; the first row of a group
        // counts.
        if (groupId && verified && !fans.has(groupId)) fans.set(groupId, identity);
      }
      if (rows.length < limit) break;
    }
    return { fans: [...fans.values()], groupRowsFetched };
  }

  return async ({ force, groupLimit, groupOffset }) => {
    const limit = clamp(groupLimit, 25, 200, 100);
    const offset = clamp(groupOffset, 0, 20_000, 0);
    const key = `${offset}:${limit}`;
    const last = finished.get(key);
    const age = last ? clock.millis() - last.at : Infinity;
    // Comes before the look at force: a caller who asks again after a timeout gets the finished
    // work, even when demanding a fresh scan.
    if (last && !last.received && age < UNRECEIVED_MS) {
      // Changes the kept entry itself but not its time, so after ten minutes from the scan's end
      // the next call scans again.
      last.received = true;
      // It isn't whole, so it is worth one answer and no more.
      if (last.result.groupsFailed > 0) finished.delete(key);
      return last.result;
    }
    if (last && !force && age < CACHE_MS) return last.result;
    lastAskedAt.set(key, clock.millis());
    return scan(key, offset, limit);
  };
}
