/**
 * Reads along what Fansly tells its own pages, in every page that the shell shows or hides: income statistics, lists of
 * notifications and sales, and the socket. It makes no request of its own.
 */
import type { Clock, Timer } from '../../../shared/clock.ts';
import type { PurchaseSignal } from '../../../shared/fansly/purchase-text.ts';
import { beginsWithNewest, isFanslyRevenueUrl } from '../../../shared/fansly/revenue-address.ts';
import type { FanslySite } from '../../../shared/fansly/site.ts';
import { creatorIdFromWebContents } from '../../browser-view-lifecycle.ts';
import { tellPage } from '../../fansly/page-channels.ts';
import type { SiteClock } from '../../fansly/site-clock.ts';
import type { CreatorDirectory } from '../../service/creators.ts';
import type { NetworkObserver, ObservedResponse, Page, Platform, Release } from '../../platform/platform.ts';
import { isNumbered } from '../purchase-alert.ts';
import { isFanslyNotificationCreatePayload } from '../purchase-signal.ts';
import { createSalesAddresses } from './addresses.ts';
import { createIncomeRises, type IncomeRise, type ReadIncome } from './income-rises.ts';
import { createPurchaseNews } from './purchase-news.ts';

const REVENUE_DEBOUNCE_MS = 2_000;
const ACTIVE_REPORT_MS = 60_000;

export interface CapturedPurchase extends PurchaseSignal {
  creatorId: number;
  sourceUrl: string;
  transport: 'notification-api' | 'websocket';
  /** What tells of each sale once. A notification is the same on the socket and in the list. */
  source: string;
}

export interface PastSales {
  page: Page;
  url: string;
  past: CapturedPurchase[];
  last: string;
  lastAt: number;
}

interface InterceptorOptions {
  platform: Pick<Platform, 'on' | 'pages'>;
  site: FanslySite;
  /** Larger answers and messages are left out. */
  maxBytes: number;
  readIncome: ReadIncome;
  /** Does nothing for a page of another workspace. */
  forCreatorOf: CreatorDirectory['forCreatorOf'];
  onRevenueCaptured: (answer: { creatorId: number; payload: unknown; sourceUrl: string }) => void;
  onRevenueIncrease: (rise: IncomeRise & { creatorId: number; sourceUrl: string }) => void;
  onPurchaseCaptured: (purchase: CapturedPurchase) => void;
  /** What a list tells of the time before the watch, and where it goes on. */
  onPastSales: (list: PastSales) => void;
  onTransportState: (state: { creatorId: number; state: 'connected' | 'active' }) => void;
  siteClock: SiteClock;
  clock: Clock;
}

export interface NetworkInterceptor {
  /** Reads along in every page there is, and in those that come. */
  start(): void;
  /** For good. What it knows belongs to one workspace, and the next one may number its creators alike. */
  stop(): void;
}

export function createNetworkInterceptor(options: InterceptorOptions): NetworkInterceptor {
  const { platform, site, maxBytes, readIncome, clock } = options;
  const addresses = createSalesAddresses(site);
  const rises = createIncomeRises(readIncome, clock);
  const news = createPurchaseNews(clock, options.siteClock);
  const attached = new Map<Page, Release>();
  const waitingIncome = new Map<string, Timer>();
  const connected = new Set<number>();
  const activeAt = new Map<number, number>();
  let following: Release | undefined;

  function attach(page: Page) {
    const creatorId = creatorIdFromWebContents(page);
    // What can't be told apart belongs to nobody.
    if (creatorId === 0 || attached.has(page)) return;
    news.watch(creatorId);
    attached.set(page, page.observeNetwork(observer(page, creatorId)));
    page.on('closed', () => attached.delete(page));
  }

  const observer = (page: Page, creatorId: number): NetworkObserver => ({
    maxBytes,
    wants: (response) =>
      response.status < 400 &&
      isJson(response) &&
      (isFanslyRevenueUrl(response.url) || addresses.isPurchases(response.url)),
    response(response, body) {
      const payload: unknown = JSON.parse(body);
      options.forCreatorOf(sessionOf(page), () => {
        if (isFanslyRevenueUrl(response.url)) scheduleIncome(creatorId, response, payload);
        if (!addresses.isPurchases(response.url)) return;
        const listed = news.inAnswer(creatorId, response.url, payload);
        passOn(page, listed.news, response.url, 'notification-api');
        const past = listed.past.map((sale) => ({
          ...sale,
          creatorId,
          sourceUrl: response.url,
          transport: 'notification-api' as const,
          source: 'past',
        }));
        options.onPastSales({ ...listed, page, url: response.url, past });
      });
    },
    socketOpened({ url }) {
      if (!addresses.isSocket(url) || connected.has(creatorId)) return;
      connected.add(creatorId);
      options.onTransportState({ creatorId, state: 'connected' });
    },
    socketMessage({ url }, text) {
      if (!addresses.isSocket(url)) return;
      reportActive(creatorId);
      options.forCreatorOf(sessionOf(page), () => {
        const signals = news.inMessage(creatorId, url, text);
        passOn(page, signals, url, 'websocket');
        // The list of notifications has the price that this message lacks.
        if (signals.length === 0 && isFanslyNotificationCreatePayload(text)) {
          tellPage(page, 'dovra:purchase-probe', {});
        }
      });
    },
    failed: ({ message }) => console.warn(`Network interceptor read failed: ${message}`),
  });

  function passOn(
    page: Page,
    signals: readonly PurchaseSignal[],
    sourceUrl: string,
    transport: CapturedPurchase['transport'],
  ) {
    const creatorId = creatorIdFromWebContents(page);
    for (const signal of signals) {
      const record = signal.chatGroupId ? 'notifications' : transport;
      const source = isNumbered(signal) ? record : `sentences ${page.id}`;
      options.onPurchaseCaptured({ ...signal, creatorId, sourceUrl, transport, source });
    }
  }

  /** Pages ask for the same statistic several times in a row. The last answer counts. */
  function scheduleIncome(creatorId: number, { url, resourceType }: ObservedResponse, payload: unknown) {
    // What the sync reads back tells of no new sale.
    if (!beginsWithNewest(url, clock.millis())) {
      options.onRevenueCaptured({ creatorId, payload, sourceUrl: url });
      return;
    }
    const { origin, pathname } = new URL(url);
    const key = [creatorId, resourceType.toUpperCase(), origin + pathname].join(':');
    waitingIncome.get(key)?.cancel();
    waitingIncome.set(
      key,
      clock.after(REVENUE_DEBOUNCE_MS, () => {
        waitingIncome.delete(key);
        const { isNew, rise } = rises.read(key, url, payload);
        if (rise) options.onRevenueIncrease({ ...rise, creatorId, sourceUrl: url });
        if (isNew) options.onRevenueCaptured({ creatorId, payload, sourceUrl: url });
      }),
    );
  }

  function reportActive(creatorId: number) {
    const now = clock.millis();
    if (now - (activeAt.get(creatorId) ?? -Infinity) <= ACTIVE_REPORT_MS) return;
    activeAt.set(creatorId, now);
    options.onTransportState({ creatorId, state: 'active' });
  }

  return {
    start() {
      following ??= platform.on('page-created', ({ page }) => attach(page));
      platform.pages().forEach(attach);
    },
    stop() {
      following?.();
      following = undefined;
      for (const release of attached.values()) release();
      for (const timer of waitingIncome.values()) timer.cancel();
      attached.clear();
      waitingIncome.clear();
    },
  };
}

const sessionOf = ({ partition }: Page): string => partition?.name ?? '';

const isJson = ({ mimeType, contentType }: ObservedResponse): boolean =>
  [mimeType, contentType].some((type) =>
    /(^|[;\s])(application\/json|application\/[\w.-]+\+json|text\/json)(;|$)/i.test(type),
  );
