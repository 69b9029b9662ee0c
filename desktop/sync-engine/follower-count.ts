/** Records each creator's follower count, once a day. */
import type { Clock } from '../../shared/clock.ts';
import { isAccountId } from '../../shared/fansly/account.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import { extractProfileCounts, parseProfileCount } from '../../shared/fansly/profile-text.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import { AccountRefusal, createAccountLookup } from '../fansly/account-lookup.ts';
import type { Page } from '../platform/platform.ts';
import { failureOf, type ServiceClient } from '../service/client.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import type { ReadPage } from './page-text.ts';
import type { Pause } from './pauses.ts';

/**
 * The waits alone come to between 6.9 and 7.8 seconds: the first is 1.5 to 2.4 seconds, the six
 * others 900 ms each. The time that each reading takes comes on top.
 */
const READINGS = 7;

/** The page's text, and what its elements say to those who can't see them. */
const TEXT_AND_LABELS = `[
  document.body?.innerText || document.body?.textContent || '',
  ...[...document.querySelectorAll('[aria-label], [title]')].slice(0, 2000)
    .flatMap((element) => [element.getAttribute('aria-label'), element.getAttribute('title')]),
].filter(Boolean).join(' ')`;

/** Never fails. The page is led to the creator's profile when Fansly's API doesn't tell. */
export type CaptureCreatorMetrics = (creator: SyncCreatorEntry, page: Page) => Promise<void>;

interface MetricsOptions {
  site: FanslySite;
  service: Pick<ServiceClient, 'post'>;
  http: typeof fetch;
  readPage: ReadPage;
  pause: Pause;
  clock: Clock;
  log: (message: string) => void;
}

/**
 * Asks Fansly's API first and opens the profile page only when that gives no count. What has been
 * tried is remembered per returned function, so two of them would not know of each other's
 * attempts.
 */
export function createFollowerCount(options: MetricsOptions): CaptureCreatorMetrics {
  const { site, service, readPage, pause, clock, log } = options;
  const lookUpAccount = createAccountLookup(options);
  // Holds one day per creator, replaced when the next day is tried. It lives in memory, so a
  // restart of the app permits another attempt on the same day.
  const attemptedDay = new Map<number, string>();

  /** Null where Fansly doesn't tell. Fails where somebody else has the name: the profile is theirs as well. */
  async function lookUp({ id, account_id, platform_creator_id }: SyncCreatorEntry, handle: string) {
    const platformId = (platform_creator_id ?? '').trim();
    // The account id wins over the platform's id, which counts only when it has the form of an
    // account id. An empty string means that there is nothing to compare with, and whoever has the
    // handle is then accepted.
    const known = account_id || (isAccountId(platformId) ? platformId : '');
    // The id comes first because it still finds a creator whose name has changed. A lookup by
    // handle can meet somebody else, which is why the result is compared with the known id below.
    const account = (account_id && (await ask({ id: account_id }))) || (await ask({ username: handle }));
    if (!account) return null;
    if (known && account.id !== known) throw new Error(`@${handle} is another account`);
    // She may have taken another name.
    if (account_id && account.username !== handle) {
      const body = { accountId: account_id, handle: account.username };
      await service.post(`/api/internal/creators/${id}/account`, body);
    }
    return account;
  }

  // A refusal becomes null, so that the next way of finding the count gets its turn. Any other
  // error passes through to the capture's catch, which ends the attempt without opening the
  // profile.
  const ask = (by: Parameters<typeof lookUpAccount>[0]) =>
    lookUpAccount(by).catch((error: unknown) => {
      if (error instanceof AccountRefusal) return null;
      throw error;
    });

  // Gives 0 when the page is gone, doesn't load or shows no count in time. A reading that fails is
  // not caught here and ends the whole capture.
  async function readProfile(handle: string, page: Page) {
    if (!page.alive) return 0;
    try {
      await page.load(`${site.webOrigin}/${encodeURIComponent(handle)}`, { timeoutMs: 10_000 });
    } catch {
      return 0;
    }
    for (let reading = 0; reading < READINGS; reading++) {
      await (reading === 0 ? pause(1_500, 2_400) : pause(900, 900));
      const count = followersIn(await readPage(page, TEXT_AND_LABELS));
      if (count > 0) return count;
    }
    return 0;
  }

  return async (creator, page) => {
    const day = clock.now().slice(0, 10);
    const handle = (creator.handle ?? '').replace(/^@/, '').trim();
    if (attemptedDay.get(creator.id) === day) return;
    // Noted before the first await, so that a second call meanwhile returns at once. It also means
    // that a failed attempt, or a handle that doesn't fit the pattern below, waits for the next
    // day.
    attemptedDay.set(creator.id, day);
    if (!/^[\w.-]{2,80}$/.test(handle)) return;
    try {
      const account = await lookUp(creator, handle);
      // A count of 0 from the API sends us to the profile just as a missing one does. The
      // account's present name is used there, since the stored handle may be out of date.
      const followersCount = account?.followCount || (await readProfile(account?.username ?? handle, page));
      if (!followersCount) {
        log(`Creator metrics unavailable for ${creator.id}: Fansly returned no verified follower count`);
        return;
      }
      const answer = await service.post(
        '/api/internal/creator-metrics',
        { creatorId: creator.id, agencyId: creator.agency_id, followersCount },
        interactivePartitionForCreator(creator),
      );
      if (!answer.ok) throw new Error(failureOf(answer, 'creator metrics'));
      log(`Creator metrics saved creator ${creator.id}: ${followersCount} followers`);
    } catch (error) {
      log(`Creator metrics capture failed creator ${creator.id}: ${(error as Error).message}`);
    }
  };
}

/** "12.5K Followers" or "Followers: 1,234". */
export function followersIn(text: string): number {
  // Covers the number after the word: "Followers: 1,234" gives "1,234" without a suffix,
  // "Followers 12.5K" gives "12.5" and "K". It counts only when the shared reader finds nothing.
  const after = /Followers\s*:?\s*(\d[\d,.]*)\s*([KMB])?\b/i.exec(text);
  return extractProfileCounts(text).followersCount || (after ? parseProfileCount(after[1]!, after[2]) : 0);
}
