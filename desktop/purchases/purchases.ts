/**
 * Sales as they happen. They are told by the script in each Fansly page (toasts, the balance), by what Fansly sends to
 * those pages (capture/), and by the window, which hears of what the service has booked. Hidden pages keep watch for
 * creators who have no page in the window (purchase-monitor.ts). All of it meets in alerts.ts.
 */
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import { UNKNOWN_BUYER } from '../../shared/fansly/purchase-text.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import { creatorIdFromWebContents, desktopSize, type HiddenViews } from '../browser-view-lifecycle.ts';
import { tellPage, type PageChannels } from '../fansly/page-channels.ts';
import type { DoPageWork } from '../fansly/page-work.ts';
import type { SearchSale } from '../fansly/sale-search.ts';
import type { SessionHealth } from '../fansly/session-health.ts';
import type { SiteClock } from '../fansly/site-clock.ts';
import type { Page, Platform } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { ServiceClient } from '../service/client.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { BackgroundSync } from '../sync-engine/background-sync.ts';
import { nothing, type WindowChannels } from '../window/channels.ts';
import type { MainWindow } from '../window/main-window.ts';
import { type MaySeeCreator, onlySeen } from '../window/may-see.ts';
import { createPurchaseAlerts, FROM_WINDOW } from './alerts.ts';
import type { ReadIncome } from './capture/income-rises.ts';
import { createNetworkInterceptor, type NetworkInterceptor } from './capture/network-interceptor.ts';
import { createMissedSales } from './missed-sales.ts';
import { createNameBuyers } from './nameless-buyers.ts';
import { createPurchaseMonitor, type PurchaseMonitor } from './purchase-monitor.ts';
import { type ToldSale, toldSalesFile } from './told-sales.ts';
import { createUnprovenSales } from './unproven-sales.ts';
import { createWindowPages, WINDOW_PAGES_MS } from './window-pages.ts';

const MAX_BODY_BYTES = 2_500_000;
const SYNC_DELAY_MS = 1_000;
/** Nobody waits longer for a service that doesn't answer. */
const LAST_BOOKINGS_MS = 2_000;

interface PurchaseOptions {
  platform: Platform;
  env: NodeJS.ProcessEnv;
  site: FanslySite;
  channels: WindowChannels;
  pageChannels: Pick<PageChannels, 'listen'>;
  mainWindow: MainWindow;
  views: Pick<HiddenViews, 'openHiddenView' | 'disposeHiddenView'>;
  sessionHealth: SessionHealth;
  service: ServiceClient;
  creators: CreatorDirectory;
  maySeeCreator: MaySeeCreator;
  doPageWork: DoPageWork;
  searchSale: SearchSale;
  siteClock: SiteClock;
  userDataPath: string;
  sync: Pick<BackgroundSync, 'ingestNetworkRevenue' | 'triggerBackgroundSync'>;
  readIncome: ReadIncome;
  /** Whether creators are watched in hidden pages too. */
  keepsWatch: boolean;
  clock: Clock;
  log: WriteRuntimeLog;
}

export interface PurchaseWatch {
  start(): void;
  /** Ends the watch. What was seen is booked. */
  stop(): Promise<void>;
}

export function watchPurchases(options: PurchaseOptions): PurchaseWatch {
  const { platform, env, site, channels, pageChannels, mainWindow, views, creators, clock, log } = options;
  const { sessionHealth, sync, readIncome } = options;
  const maxBytes = Number(env.DOVRA_INTERCEPTOR_MAX_BODY_BYTES);
  const alerts = createPurchaseAlerts({
    ...options,
    desktop: platform.desktop,
    findBuyer,
    findNames,
    searchSale,
    toldSalesFile: toldSalesFile(options.userDataPath, log),
  });
  const { handlePurchaseAlert } = alerts;
  const nameBuyers = createNameBuyers(options);
  let capture: NetworkInterceptor | null = null;
  let monitor: PurchaseMonitor | null = null;
  const windowPages = createWindowPages({ platform, clock, onChange: () => void monitor?.reconcile() });

  channels.listen('dovra:purchase-detected', z.looseObject({}), (sale) =>
    handlePurchaseAlert(sale, FROM_WINDOW),
  );
  pageChannels.listen('dovra:purchase-detected', z.looseObject({}), (sale, page) => {
    // A page speaks for its own creator alone, whatever it says.
    const creatorId = creatorIdFromWebContents(page);
    // What it has looked up of a purchase is no toast.
    const reader = sale.transport === 'header-revenue' ? 'balance' : sale.transport ? 'buyers' : 'toasts';
    const take = () => handlePurchaseAlert({ ...sale, creatorId }, `${reader} ${page.id}`);
    // A creator who is only now signing in has no id yet.
    if (creatorId === 0) take();
    else creators.forCreatorOf(page.partition?.name ?? '', take);
  });
  channels.answer('notifications:purchase-health', nothing, async () => {
    const all = creators.getCreators().map(({ id }) => ({ creatorId: id }));
    const seen = new Set((await onlySeen(all, options.maySeeCreator)).map(({ creatorId }) => creatorId));
    return {
      ...alerts.health,
      monitoredCreators: seen.size,
      liveMonitors: monitor?.getStatus().filter(({ creatorId }) => seen.has(creatorId)) ?? [],
      appHidden: mainWindow.current?.state.visible === false,
    };
  });
  channels.listen('sync:authenticated', nothing, () => {
    if (!options.keepsWatch) return;
    const watch = (monitor ??= createMonitor());
    // Whom the window shows needs no hidden page. One that was stopped meanwhile stays so.
    clock.after(WINDOW_PAGES_MS, () => watch.start());
  });
  // The next agency's creators may go by the same ids, so nothing of this one may be reported any more.
  channels.listen('sync:signed-out', nothing, () => {
    void endWatch();
    start();
  });

  /** The one in the window while it is at work, or else all. Some hidden ones run another script, and don't answer. */
  function pagesOf(session: string): Page[] {
    const atWork = windowPages.find(session);
    return atWork ? [atWork.page] : platform.pages().filter(({ partition }) => partition?.name === session);
  }

  /** The one that hears of the creator's sales. A window's page that is out of order is better than none. */
  function watchingPage(session: string): Page | undefined {
    const pages = pagesOf(session);
    return (
      pages.find(({ kind, url }) => kind === 'hidden' && url.endsWith('/notifications')) ??
      pages.find(({ kind }) => kind === 'embedded')
    );
  }

  /** Any page of the creator can ask, also one that still loads. */
  function findBuyer(purchase: PurchaseAlert, session: string) {
    for (const page of pagesOf(session))
      tellPage(page, 'dovra:purchase-buyer', { ...purchase, amount: purchase.amountCents / 100 });
  }

  function findNames(session: string) {
    const page = watchingPage(session);
    if (page) void nameBuyers(page);
  }

  async function searchSale({ session, text, amountCents }: ToldSale, agoMs: number) {
    const page = watchingPage(session);
    if (!page) return null;
    // A purchase has a notification as well.
    tellPage(page, 'dovra:purchase-probe', {});
    return (await options.searchSale(page, { text, amountCents, agoMs }))?.isTold ?? null;
  }

  const createMonitor = () =>
    createPurchaseMonitor({
      site,
      refreshCreators: () => creators.refreshCreators().catch(() => creators.getCreators()),
      windowPages,
      openPage: (creator) =>
        views.openHiddenView({
          partition: interactivePartitionForCreator(creator),
          ...desktopSize,
          withoutMedia: true,
        }),
      closePage: views.disposeHiddenView,
      onSessionState: ({ creatorId, reason, source }) =>
        void sessionHealth.recordFanslyOperationResult(creatorId, { ok: false, reason }, source),
      clock,
      log: (message) => log('purchase-monitor', message),
    });

  function createCapture() {
    const hearPastSales = createMissedSales({
      service: options.service,
      forCreatorOf: creators.forCreatorOf,
      book: (sale) => alerts.bookPastSale({ ...sale }),
      clock,
    });
    const lookForUnproven = createUnprovenSales(options);
    return createNetworkInterceptor({
      platform,
      site,
      maxBytes: maxBytes > 0 ? maxBytes : MAX_BODY_BYTES,
      readIncome,
      forCreatorOf: creators.forCreatorOf,
      onRevenueCaptured({ creatorId, payload, sourceUrl }) {
        log('network', `Revenue response received for creator ${creatorId}`);
        sync.ingestNetworkRevenue(creatorId, payload, sourceUrl);
      },
      onRevenueIncrease({ creatorId, amountCents, previousTotalCents, totalCents, risenSince, sourceUrl }) {
        log('purchase-signal', `revenue-delta signal received for creator ${creatorId}`);
        const sale = {
          creatorId,
          amountCents,
          currency: 'USD',
          buyer: UNKNOWN_BUYER,
          kind: 'purchase',
          rawText: `Fansly revenue increased by $${(amountCents / 100).toFixed(2)}`,
          fingerprint: `fansly:revenue-delta:${creatorId}:${previousTotalCents}:${totalCents}`,
          transport: 'revenue-delta',
          risenSince,
        };
        handlePurchaseAlert(sale, new URL(sourceUrl).pathname);
      },
      onPurchaseCaptured(purchase) {
        log('purchase-signal', `${purchase.transport} signal received for creator ${purchase.creatorId}`);
        handlePurchaseAlert({ ...purchase }, purchase.source);
        sync.triggerBackgroundSync(SYNC_DELAY_MS);
      },
      onPastSales(list) {
        // A list comes every minute, and shows that Fansly answers.
        findNames(list.page.partition?.name ?? '');
        void hearPastSales(list).then(() => lookForUnproven(list.page).catch(() => undefined));
      },
      siteClock: options.siteClock,
      onTransportState: ({ creatorId, state }) =>
        log('purchase-transport', `websocket ${state} creator ${creatorId}`),
      clock,
    });
  }

  function start() {
    capture ??= createCapture();
    capture.start();
  }

  /** Done when all is booked that can be. */
  function endWatch(): Promise<void> {
    void monitor?.stop();
    capture?.stop();
    monitor = capture = null;
    return alerts.finish();
  }

  return {
    start,
    async stop() {
      const timeUp = new Promise<void>((resolve) => void clock.after(LAST_BOOKINGS_MS, resolve));
      await Promise.race([endWatch(), timeUp]);
    },
  };
}
