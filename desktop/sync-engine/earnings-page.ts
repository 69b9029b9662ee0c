/** Fansly's earnings page in a hidden view: getting there, and what its text says. */
import { profileHandleIn } from '../../shared/fansly/profile-text.ts';
import { createIsFanslyUrl, type FanslySite } from '../../shared/fansly/site.ts';
import { type Page, PlatformError } from '../platform/platform.ts';
import type { ReadPage } from './page-text.ts';
import type { Pause } from './pauses.ts';
import { type EarningsPageSnapshot, isEarningsPageUrl, parseDomRevenueSnapshot } from './revenue-parser.ts';

export interface EarningsPage {
  /** Each attempt is bounded, for a navigation of Fansly's may stall without failing. */
  loadEarningsPage(page: Page, options: { attempts: number; timeoutMs: number }): Promise<boolean>;
  /** Loads Fansly's home page, which renews a stale sign-in, and then the earnings page again. */
  recoverSession(page: Page): Promise<boolean>;
  isLoginSurface(page: Page): Promise<boolean>;
  /** What the page shows of the month that it is on the day. */
  extractSnapshot(
    page: Page,
    today: string,
  ): Promise<EarningsPageSnapshot | 'requires_login' | 'parse_failed'>;
}

interface EarningsPageOptions {
  site: FanslySite;
  readPage: ReadPage;
  pause: Pause;
  log: (message: string) => void;
}

export function createEarningsPage({ site, readPage, pause, log }: EarningsPageOptions): EarningsPage {
  const address = `${site.webOrigin}/creator/earnings/statistics`;
  /** A Wi-Fi's own page may come in Fansly's place, and asks for a login too. */
  const isFanslyUrl = createIsFanslyUrl(site);

  async function loadEarningsPage(
    page: Page,
    { attempts, timeoutMs }: { attempts: number; timeoutMs: number },
  ) {
    for (let attempt = 1; attempt <= attempts && page.alive; attempt++) {
      if (attempt > 1) await pause(1_200, 2_400);
      try {
        await page.load(address, { timeoutMs });
        if (isFanslyUrl(page.url) && isEarningsPageUrl(page.url)) return true;
        // Fansly's home page may renew the sign-in; the same address would lead here again.
        if (isLoginAddress(page.url)) return false;
      } catch (error) {
        if (error instanceof PlatformError && error.code === 'TIMEOUT') {
          await page.stop();
          log(`Sync navigation timeout after ${timeoutMs}ms (attempt ${attempt}/${attempts})`);
          continue;
        }
        if (attempt === attempts) log(`Sync navigation failed: ${(error as Error).message}`);
      }
      if (attempt < attempts) await pause(900, 1_600);
    }
    return false;
  }

  async function recoverSession(page: Page) {
    try {
      await page.load(`${site.webOrigin}/home`, { timeoutMs: 10_000 });
    } catch {
      await page.stop();
      return false;
    }
    await pause(900, 1_600);
    return (
      isFanslyUrl(page.url) &&
      !(await isLoginSurface(page)) &&
      loadEarningsPage(page, { attempts: 2, timeoutMs: 12_000 })
    );
  }

  function isLoginAddress(address: string) {
    const url = URL.parse(address);
    return url?.origin === site.webOrigin && /^\/(login|signin|auth)(\/|$)/i.test(url.pathname);
  }

  async function isLoginSurface(page: Page) {
    if (isLoginAddress(page.url)) return true;
    if (!isFanslyUrl(page.url)) return false;
    const text = await readPage(page).catch(() => '');
    return /sign\s*up\s+(login|sign\s?in)\s+with|create\s+account/i.test(text);
  }

  async function extractSnapshot(page: Page, today: string) {
    const text = await readPage(page);
    if (!isFanslyUrl(page.url)) throw new Error('earnings_page_left');
    const snapshot = parseDomRevenueSnapshot(
      { text, pageUrl: page.url, profileHandle: profileHandleIn(text) },
      today,
    );
    if (snapshot) return snapshot;
    return /log ?in|sign ?in|create ?account/i.test(text) ? 'requires_login' : 'parse_failed';
  }

  return { loadEarningsPage, recoverSession, isLoginSurface, extractSnapshot };
}
