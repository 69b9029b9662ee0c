/**
 * Reads the media in a creator's Fansly vault. The page that the creator's user works in is asked first, and never led
 * anywhere. When it has nothing, a hidden page of the same session is sent to the vault.
 */
import { z } from 'zod';
import type { Clock } from '../shared/clock.ts';
import type { PageOperationResult } from '../shared/desktop-bridge.ts';
import { isFanslyPartition } from '../shared/fansly/partitions.ts';
import type { FanslySite, IsFanslyUrl } from '../shared/fansly/site.ts';
import type { StoredVault } from '../shared/fansly/vault.ts';
import type { HiddenViews } from './browser-view-lifecycle.ts';
import type { PageExchange } from './fansly/exchange.ts';
import { pageWork } from './fansly/page-work.ts';
import { PlatformError, type Page, type Platform } from './platform/platform.ts';
import { WRONG_ACCOUNT } from './sessions/accounts.ts';
import type { WindowChannels } from './window/channels.ts';
import { text } from './window/fields.ts';

const LOAD_TIMEOUT_MS = 12_000;
const HOME_PAUSE_MS = 500;
const WARMUP_MS = 700;
/** Each is half a minute in which others came first. */
const MOST_STALLS = 10;
const { timeoutMs, lost } = pageWork['vault-sync'];

const list = z.array(z.record(z.string(), z.unknown())).catch([]);
const snapshotShape = z
  .object({ albums: list, items: list, syncedAt: z.string().min(1).optional().catch(undefined) })
  .extend({ error: z.string().min(1).nullable().catch(null), isReading: z.boolean().catch(false) });

interface VaultSnapshot {
  albums: Record<string, unknown>[];
  items: Record<string, unknown>[];
  syncedAt: string;
  error: string | null;
}

interface VaultOptions {
  exchange: PageExchange;
  views: Pick<HiddenViews, 'withHiddenView'>;
  site: FanslySite;
  clock: Clock;
  log: (message: string) => void;
}

interface VaultRequest {
  partition: string;
  livePage: Page | null;
  /** Only a page that stays can read the rest later on, so a hidden one isn't told. */
  stored: StoredVault | undefined;
}

interface VaultSync {
  syncVaultForPartition: (request: VaultRequest) => Promise<PageOperationResult>;
}

const noVault = (reason: string): PageOperationResult => ({ ok: false, reason, albums: [], items: [] });

function createVaultSync({ exchange, views, site, clock, log }: VaultOptions): VaultSync {
  const sleep = (delayMs: number) => new Promise<void>((resolve) => void clock.after(delayMs, resolve));

  async function syncVaultForPartition({ partition, livePage, stored }: VaultRequest) {
    if (livePage?.alive) {
      const answer = await syncFromPage(livePage, { stored });
      // A hidden page would be signed in to the same account.
      if (answer.ok || answer.reason === WRONG_ACCOUNT) return answer;
      log(
        `[vault-sync] live session did not yield media; retrying in an isolated hidden view for ${partition}`,
      );
    }
    try {
      return await views.withHiddenView({ partition, width: 1280, height: 800 }, async (page) => {
        await open(page, '/home', HOME_PAUSE_MS);
        return syncFromPage(page, { allowNavigation: true });
      });
    } catch (error) {
      log(`[vault-sync] failed: ${(error as Error).message}`);
      return noVault('sync_failed');
    }
  }

  async function syncFromPage(
    page: Page,
    { allowNavigation = false, stored }: { allowNavigation?: boolean; stored?: StoredVault | undefined },
  ): Promise<PageOperationResult> {
    if (!page.alive) return noVault('missing_webcontents');
    const { url } = page;
    const first = await runVaultSync(page, stored);
    if (first.items.length && first.items.length >= expectedItemCount(first.albums)) {
      log(`[vault-sync] fast albums=${first.albums.length} items=${first.items.length}`);
      return { ok: true, reason: null, ...first };
    }
    if (!allowNavigation) {
      log(`[vault-sync] live url=${url} ${summary(first)}`);
      const ok = first.items.length > 0;
      return { ok, reason: ok ? null : (first.error ?? 'empty_vault'), ...first };
    }
    if (!/\/creator\/vault(\/|$)/i.test(page.url)) await open(page, '/creator/vault', WARMUP_MS);
    const second = await runVaultSync(page);
    log(`[vault-sync] hidden url=${page.url} ${summary(second)}`);
    const best = second.items.length < first.items.length ? first : second;
    const ok = best.items.length > 0;
    return { ok, reason: ok ? null : 'empty_vault', ...best };
  }

  /**
   * A big vault takes minutes, and longer while people send. The page answers with what it has, and is asked again for as
   * long as it reads.
   */
  async function runVaultSync(page: Page, stored?: StoredVault): Promise<VaultSnapshot> {
    let { isReading, ...known } = await ask(page, stored);
    for (let stalls = 0; isReading;) {
      const { isReading: goesOn, ...next } = await ask(page, stored);
      const grows = next.items.length > known.items.length;
      stalls = grows ? 0 : stalls + 1;
      if (!grows && (next.error || stalls > MOST_STALLS)) return { ...known, error: next.error ?? lost };
      known = next;
      isReading = goesOn;
    }
    return known;
  }

  async function ask(page: Page, stored?: StoredVault) {
    const answer = await exchange.ask(
      page,
      { job: 'vault-sync', fields: { ...(stored && { stored }) } },
      timeoutMs,
    );
    const reason = 'lost' in answer && answer.lost === 'wrong account' ? WRONG_ACCOUNT : lost;
    const result = 'lost' in answer ? { error: reason } : answer.result;
    const told = snapshotShape.safeParse(result ?? {}).data;
    return {
      albums: [],
      items: [],
      error: null,
      isReading: false,
      ...told,
      syncedAt: told?.syncedAt ?? clock.now(),
    };
  }

  /** Fansly's pages go on loading for a while after they have loaded. One that never ends is read as it is. */
  async function open(page: Page, path: string, pauseMs: number) {
    try {
      await page.load(site.webOrigin + path, { timeoutMs: LOAD_TIMEOUT_MS });
    } catch (error) {
      if (!(error instanceof PlatformError && error.code === 'TIMEOUT')) throw error;
    }
    await waitForLoad(page);
    await sleep(pauseMs);
  }

  /** True with the page's next finished load, false when there is none or it fails. */
  function waitForLoad(page: Page): Promise<boolean> {
    return new Promise((resolve) => {
      const releases = [
        page.on('load-finished', () => settle(true)),
        page.on('load-failed', () => settle(false)),
        page.on('closed', () => settle(false)),
      ];
      const timer = clock.after(LOAD_TIMEOUT_MS, () => settle(false));
      const settle = (loaded: boolean) => {
        timer.cancel();
        for (const release of releases) release();
        resolve(loaded);
      };
    });
  }

  return { syncVaultForPartition };
}

/** The album "All" holds the media of all others, so counts are never added up. */
function expectedItemCount(albums: readonly Record<string, unknown>[]): number {
  const countOf = ({ count }: Record<string, unknown>) => Math.max(0, Number(count) || 0);
  const nameOf = ({ name, id }: Record<string, unknown>) => text.parse(name || id).toLowerCase();
  const all = albums.find((album) => nameOf(album) === 'all' && countOf(album) > 0);
  return all ? countOf(all) : Math.max(0, ...albums.map(countOf));
}

const requestShape = z.object({
  partition: text,
  stored: z
    .object({ newestIds: z.array(z.string()), count: z.number() })
    .optional()
    .catch(undefined),
});

export function answerVaultRequests(
  channels: WindowChannels,
  options: VaultOptions & { platform: Pick<Platform, 'pages'>; isFanslyUrl: IsFanslyUrl },
): void {
  const { platform, isFanslyUrl } = options;
  const { syncVaultForPartition } = createVaultSync(options);

  channels.answer('fansly:sync-vault', requestShape, ({ partition, stored }) => {
    if (!isFanslyPartition(partition)) throw new Error('Invalid Fansly partition');
    const livePage = platform
      .pages()
      .find(
        (page) => page.kind === 'embedded' && page.partition?.name === partition && isFanslyUrl(page.url),
      );
    return syncVaultForPartition({ partition, livePage: livePage ?? null, stored });
  });
}

const summary = ({ albums, items, error }: VaultSnapshot) =>
  `albums=${albums.length} items=${items.length} error=${error ?? 'none'}`;
