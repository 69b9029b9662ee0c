/**
 * Sees to it that a page of each creator hears of their sales, whatever the window shows. Where the window has none at
 * work, a hidden one stands on the creator's notifications. The page itself detects nothing for the monitor: the script
 * in it and the network capture do.
 */
import { every, type Clock, type Timer } from '../../shared/clock.ts';
import type { HealthSource, PurchaseMonitorStatus } from '../../shared/desktop-bridge.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import { createIsFanslyUrl, type FanslySite } from '../../shared/fansly/site.ts';
import { LOAD_ABORTED, type HiddenPage } from '../platform/platform.ts';
import { notesOfStates } from '../runtime/log.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import { showsSignIn } from './sign-in-page.ts';
import { ANSWER_MS, type WindowPages } from './window-pages.ts';

const REFRESH_INTERVAL_MS = 30_000;
const RELOAD_DELAY_MS = 5_000;
/** A load that takes longer has got stuck. */
const LOAD_MS = 60_000;

export interface PurchaseMonitor {
  /** Watches every creator, and those who are added later within 30 seconds. */
  start(): void;
  /** For good. Done when all pages are closed. */
  stop(): Promise<void>;
  /** Brings the pages in line with the list of creators. */
  reconcile(): Promise<void>;
  getStatus(): PurchaseMonitorStatus[];
}

interface MonitorOptions {
  site: FanslySite;
  /** Answers the creators as the service lists them now, or else as it did last. */
  refreshCreators: () => Promise<readonly SyncCreatorEntry[]>;
  windowPages: WindowPages;
  /** A blank page in the creator's session, with the script in it. */
  openPage: (creator: SyncCreatorEntry) => Promise<HiddenPage>;
  closePage: (page: HiddenPage) => Promise<void>;
  onSessionState: (state: {
    creatorId: number;
    status: 'login_required';
    reason: 'fansly_login_surface';
    source: HealthSource;
    url: string;
  }) => void;
  clock: Clock;
  log: (message: string) => void;
}

interface Monitor {
  creatorId: number;
  page: HiddenPage;
  openedAt: number;
  connectedAt: string;
  lastError: string;
  reload: Timer | null;
  isInspecting: boolean;
  /** The page was led to a sign-in or to another site's page. It stays there, also when Fansly would be there again. */
  isAstray: boolean;
}

export function createPurchaseMonitor(options: MonitorOptions): PurchaseMonitor {
  const { site, refreshCreators, windowPages, openPage, closePage, onSessionState, clock, log } = options;
  const note = notesOfStates(log);
  const isFanslyUrl = createIsFanslyUrl(site);
  const monitorUrl = `${site.webOrigin}/notifications`;
  const monitors = new Map<number, Monitor>();
  let creators: readonly SyncCreatorEntry[] = [];
  let schedule: Timer | null = null;
  let isStopped = false;
  let running: Promise<void> | null = null;
  let isWantedAgain = false;
  const findWindowPage = (creator: SyncCreatorEntry) =>
    windowPages.find(interactivePartitionForCreator(creator));

  async function reconcile(): Promise<void> {
    if (isStopped) return;
    if (running) {
      isWantedAgain = true;
      return running;
    }
    running = (async () => {
      do {
        isWantedAgain = false;
        await bringInLine().catch((error: Error) =>
          note('all', `Purchase monitor reconcile failed: ${error.message}`),
        );
      } while (isWantedAgain && !isStopped);
      running = null;
    })();
    return running;
  }

  async function bringInLine() {
    creators = (await refreshCreators()).filter(({ id }) => id > 0);
    const wanted = new Set(creators.map(({ id }) => id));
    for (const monitor of [...monitors.values()]) {
      if (!wanted.has(monitor.creatorId)) await disposeMonitor(monitor);
    }
    windowPages.inspect();
    for (const creator of creators) {
      if (isStopped) return;
      const monitor = monitors.get(creator.id);
      if (findWindowPage(creator)) await (monitor && disposeMonitor(monitor));
      else if (!monitor?.page.alive) await createMonitor(creator).catch(failed(creator));
      else if (monitor.isAstray) load(monitor);
      else void inspectMonitorSession(monitor);
    }
  }

  /** One creator whose page can't be opened leaves the others watched. */
  const failed =
    ({ id }: SyncCreatorEntry) =>
    ({ message }: Error) =>
      note(id, `Purchase monitor could not be opened creator ${id}: ${message}`);

  async function createMonitor(creator: SyncCreatorEntry) {
    const page = await openPage(creator);
    if (isStopped) return closePage(page);
    const monitor: Monitor = {
      creatorId: creator.id,
      page,
      openedAt: clock.millis(),
      connectedAt: '',
      lastError: '',
      reload: null,
      isInspecting: false,
      isAstray: false,
    };
    monitors.set(creator.id, monitor);
    page.on('load-finished', () => {
      monitor.connectedAt = clock.now();
      monitor.lastError = '';
      note(creator.id, `Purchase monitor connected creator ${creator.id} type=${page.kind}`);
      void inspectMonitorSession(monitor);
    });
    page.on('load-failed', ({ code, description, url }) => {
      if (code !== LOAD_ABORTED) scheduleReload(monitor, `${description || 'load_failed'} (${code}) ${url}`);
    });
    page.on('crashed', ({ reason }) => {
      note(creator.id, `Purchase monitor renderer ended creator ${creator.id}: ${reason || 'unknown'}`);
      // A page that can't live any longer than this would come and go without a pause.
      const isShortLived = clock.millis() - monitor.openedAt < RELOAD_DELAY_MS;
      void disposeMonitor(monitor).then(() => (isShortLived ? undefined : reconcile()));
    });
    page.on('closed', () => forget(monitor));
    load(monitor);
  }

  function load(monitor: Monitor) {
    monitor.page
      .load(monitorUrl, { timeoutMs: LOAD_MS })
      .catch((error: Error) => scheduleReload(monitor, error.message || 'monitor_load_failed'));
  }

  function scheduleReload(monitor: Monitor, reason: string) {
    if (isStopped || monitor.reload || !monitor.page.alive) return;
    monitor.lastError = reason;
    monitor.reload = clock.after(RELOAD_DELAY_MS, () => {
      monitor.reload = null;
      if (!isStopped && monitor.page.alive) load(monitor);
    });
  }

  async function inspectMonitorSession(monitor: Monitor) {
    const { page, creatorId } = monitor;
    if (!page.alive || monitor.isInspecting) return;
    monitor.isInspecting = true;
    const patience = clock.after(ANSWER_MS, () => {
      note(creatorId, `Purchase monitor hangs creator ${creatorId}`);
      void disposeMonitor(monitor).then(reconcile);
    });
    try {
      const asksForSignIn = await showsSignIn(page);
      // A Wi-Fi's page may come in Fansly's place. It asks for a login too, and says nothing of the creator's.
      const isOthersPage = /^http/.test(page.url) && !isFanslyUrl(page.url);
      monitor.isAstray = asksForSignIn || isOthersPage;
      if (!asksForSignIn || isOthersPage) return;
      onSessionState({
        creatorId,
        status: 'login_required',
        reason: 'fansly_login_surface',
        source: 'purchase_monitor',
        url: page.url,
      });
    } catch (error) {
      note(
        creatorId,
        `Purchase monitor session inspection failed creator ${creatorId}: ${(error as Error).message}`,
      );
    } finally {
      patience.cancel();
      monitor.isInspecting = false;
    }
  }

  function forget(monitor: Monitor) {
    monitor.reload?.cancel();
    if (monitors.get(monitor.creatorId) === monitor) monitors.delete(monitor.creatorId);
  }

  async function disposeMonitor(monitor: Monitor) {
    forget(monitor);
    await closePage(monitor.page).catch(() => undefined);
  }

  return {
    start() {
      if (isStopped || schedule) return;
      schedule = every(clock, REFRESH_INTERVAL_MS, () => void reconcile());
      void reconcile();
    },
    async stop() {
      isStopped = true;
      schedule?.cancel();
      await Promise.all([...monitors.values()].map(disposeMonitor));
    },
    reconcile,
    getStatus: () =>
      creators.flatMap((creator) => {
        const monitor = monitors.get(creator.id);
        const watching = monitor ?? findWindowPage(creator);
        if (!watching) return [];
        const { page, connectedAt } = watching;
        return {
          creatorId: creator.id,
          connected: connectedAt !== '' && page.alive,
          connectedAt,
          lastError: monitor?.lastError ?? '',
          rendererType: page.alive ? page.kind : '',
          url: page.alive ? page.url : '',
        };
      }),
  };
}
