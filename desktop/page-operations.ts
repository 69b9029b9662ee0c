/**
 * What the window can have done in the creators' Fansly pages, and what each operation stands on:
 *   fansly:fan-earnings, fansly:revenue-lab-scan      reads, whose purchases are recorded
 *   fansly:sync-vault                                 reads the creator's media
 *   fansly:stage-composer, fansly:probe-stage         a message in the open chat's composer
 *   fansly:ondi-sync, fansly:ondi-send                the sales agent's reads and sends
 *   fansly:session-health                             whose sign-in has ended
 */
import { z } from 'zod';
import { readPilotHandle } from '../shared/agent-pilot.ts';
import type { Clock } from '../shared/clock.ts';
import type { FanslySite, IsFanslyUrl } from '../shared/fansly/site.ts';
import { answerAgentRequests } from './agent/relay.ts';
import { createPageExchange, type PageExchange } from './fansly/exchange.ts';
import { answerFanEarnings, createImportFanBooks } from './fansly/fan-earnings.ts';
import { createFindFanslyPage, type FindFanslyPage } from './fansly/find-page.ts';
import { answerNativeClicks } from './fansly/native-click.ts';
import { tellPagesOfOwnMessages } from './fansly/own-messages.ts';
import { createSearchSale, type SearchSale } from './fansly/sale-search.ts';
import { tellFanslyTime, type SiteClock } from './fansly/site-clock.ts';
import { createPageChannels, type PageChannels } from './fansly/page-channels.ts';
import { createPageWork, type DoPageWork } from './fansly/page-work.ts';
import type { HiddenViews } from './browser-view-lifecycle.ts';
import { createLedgerTipsReport, createPurchaseImport } from './fansly/purchase-import.ts';
import { answerPurchaseScans } from './fansly/purchase-scan.ts';
import { createSessionHealth, type SessionHealth } from './fansly/session-health.ts';
import { answerStaging } from './fansly/staging.ts';
import type { Platform } from './platform/platform.ts';
import type { WriteRuntimeLog } from './runtime/log.ts';
import type { ServiceClient } from './service/client.ts';
import type { CreatorDirectory } from './service/creators.ts';
import type { SessionAccounts } from './sessions/accounts.ts';
import type { BackgroundSync } from './sync-engine/background-sync.ts';
import { answerVaultRequests } from './vault-sync.ts';
import type { WindowChannels } from './window/channels.ts';
import { text } from './window/fields.ts';
import type { MainWindow } from './window/main-window.ts';
import type { MaySeeCreator } from './window/may-see.ts';

/**
 * Handed on whole to staging, the vault and the site clock, so a field that is not read in this
 * module may still be needed by one of them.
 */
interface OperationOptions {
  platform: Platform;
  env: NodeJS.ProcessEnv;
  site: FanslySite;
  isFanslyUrl: IsFanslyUrl;
  channels: WindowChannels;
  mainWindow: MainWindow;
  views: HiddenViews;
  accounts: SessionAccounts;
  service: ServiceClient;
  creators: CreatorDirectory;
  maySeeCreator: MaySeeCreator;
  sync: BackgroundSync;
  clock: Clock;
  log: WriteRuntimeLog;
}

/**
 * The tools built during the wiring, handed back so that the rest of the app works with the same
 * instances as the answers registered here.
 */
export interface PageOperations {
  pageChannels: PageChannels;
  exchange: PageExchange;
  doPageWork: DoPageWork;
  findFanslyPage: FindFanslyPage;
  sessionHealth: SessionHealth;
  searchSale: SearchSale;
  siteClock: SiteClock;
}

/**
 * Builds the shared tools first and then registers the answers that use them. Registering is a
 * side effect: each call makes a new set of tools and registers everything again.
 */
export function answerPageOperations(options: OperationOptions): PageOperations {
  const { platform, env, isFanslyUrl, channels, mainWindow, service, creators, sync, clock, log } = options;

  // These build on each other: the exchange talks through the page channels, and page work goes
  // through the exchange.
  const pageChannels = createPageChannels({ messages: platform.messages, isFanslyUrl, log });
  const exchange = createPageExchange(pageChannels, options.accounts, clock);
  const findFanslyPage = createFindFanslyPage(platform, isFanslyUrl);
  const doPageWork = createPageWork(exchange);
  // Fan earnings, sale searches and purchase scans all record through this one function, so a
  // purchase is booked the same way whichever of them finds it.
  const persistPurchase = createPurchaseImport(service);
  const sessionHealth = createSessionHealth({
    channels,
    creators,
    mainWindow,
    desktop: platform.desktop,
    maySeeCreator: options.maySeeCreator,
    // Looks only in a page that can be found by the creator's id. Without one the answer is false,
    // as it is for any result whose ok is not exactly true, so a failed check never passes for an
    // accepted session.
    async isAccepted(creatorId) {
      const page = findFanslyPage('', String(creatorId));
      return page !== null && (await doPageWork(page, 'session-check', {})).ok === true;
    },
    // The reason travels with the sync, which sets it apart from syncs started for other causes.
    recover: (creatorId) => sync.syncCreatorById(creatorId, { reason: 'session-recovery' }),
    clock,
    log,
  });

  // The session is taken from the page that speaks and not from its message, so a page can report
  // a token only for its own partition.
  pageChannels.answer('fansly:account', z.object({ token: text }), async ({ token }, page) => {
    const session = page.partition?.name ?? '';
    // The token is passed on before the question below, so that the answer can take it into
    // account.
    options.accounts.heardToken(session, token);
    return { isOthers: await options.accounts.isOthers(session) };
  });
  answerNativeClicks(pageChannels);
  // Shared by the fan earnings answer and the sale search, which therefore book a fan's purchases
  // and tips alike.
  const importFanBooks = createImportFanBooks(persistPurchase, createLedgerTipsReport(service));
  answerFanEarnings(channels, { findFanslyPage, doPageWork, importFanBooks, clock });
  answerPurchaseScans(channels, {
    findFanslyPage,
    doPageWork,
    persistPurchase,
    service,
    triggerBackgroundSync: sync.triggerBackgroundSync,
    clock,
  });
  tellPagesOfOwnMessages(platform, options.site);
  const siteClock = tellFanslyTime(options);
  answerStaging(channels, { ...options, findFanslyPage, doPageWork });
  // The log has to come after the spread: it replaces the two-argument log among the options with
  // one that takes just a message and files it under 'vault'.
  answerVaultRequests(channels, { ...options, exchange, log: (message) => log('vault', message) });
  // The pilot handle is read once, here, so a later change to the environment has no effect on
  // these answers. They share the session health built above, which is why that has to exist
  // first.
  answerAgentRequests(channels, {
    creators,
    pilotHandle: readPilotHandle(env),
    findFanslyPage,
    doPageWork,
    sessionHealth,
    service,
    clock,
    log,
  });
  // Unlike the calls above, this one is given no channels: the search is handed back for the app's
  // own code to call.
  const searchSale = createSearchSale(doPageWork, importFanBooks);
  return { pageChannels, exchange, doPageWork, findFanslyPage, sessionHealth, searchSale, siteClock };
}
