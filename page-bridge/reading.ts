/** All that this page reads from Fansly on request, and what it shows of it beside the fans' names. */
import { createSpendBadges, type SpendBadges } from './badges/badges.ts';
import { createFindFanNames } from './chat/fan-names.ts';
import type { ChatIdentities } from './chat/identities.ts';
import type { OpenChat } from './chat/open-chat.ts';
import type { PageContext } from './context.ts';
import type { Gateway } from './gateway/gateway.ts';
import type { BridgeJobs } from './relay.ts';
import { createAgentInbox } from './scans/agent-inbox.ts';
import { createFanslyClock } from './delivery/fansly-clock.ts';
import { createReadFanEarningsPages } from './scans/earnings-pages.ts';
import { createFanEarnings, createReadFanBooks } from './scans/fan-earnings.ts';
import { createPpvHistory } from './scans/ppv-history.ts';
import { createPpvScan } from './scans/ppv-scan.ts';
import { createSaleSearch } from './scans/sale-search.ts';
import { describeFan } from './scans/scanned-fan.ts';
import { createReadThumbnail } from './scans/thumbnails.ts';
import { createSessionCheck } from './scans/session-check.ts';
import { createVault, type Vault } from './vault/vault.ts';

/**
 * Picked from `BridgeJobs`, so a job's signature is written once and a change there shows up here
 * as a type error.
 */
type ReadingJobs = Pick<
  BridgeJobs,
  | 'checkSession'
  | 'syncVaultLibraryNow'
  | 'loadFanslyFanEarnings'
  | 'searchSale'
  | 'nameFans'
  | 'scanFanslyRevenueLab'
  | 'scanFanslyOndiConversations'
>;

export interface Reading {
  vault: Vault;
  badges: SpendBadges;
  jobs: ReadingJobs;
}

/**
 * These are made elsewhere and handed in, so that reading shares one gateway, one set of
 * identities and one open chat with whoever made them.
 */
interface ReadingNeeds {
  gateway: Gateway;
  identities: ChatIdentities;
  openChat: OpenChat;
}

export function createReading(context: PageContext, needs: ReadingNeeds): Reading {
  // Every reader built from this gets the same Fansly clock, so what one learns about the time
  // holds for the others.
  const common = { ...context, ...needs, fanslyClock: createFanslyClock(context) };
  const vault = createVault(common);
  // One instance serves both the fan earnings and the badges. A second one would share nothing
  // that the first keeps.
  const readFanEarningsPages = createReadFanEarningsPages(common);
  // Also made once, for the fan earnings and for the scan of the chats. It has to exist before
  // `earnings`, which carries it to both users of the fan's books.
  const loadFanslyPurchasedPpvs = createPpvHistory({
    ...common,
    readThumbnail: createReadThumbnail(context),
  });
  const earnings = { ...common, readFanEarningsPages, loadFanslyPurchasedPpvs };
  const findFanNames = createFindFanNames(common);
  return {
    vault,
    badges: createSpendBadges({ ...common, readFanEarningsPages }),
    jobs: {
      checkSession: createSessionCheck(common),
      syncVaultLibraryNow: vault.reportVault,
      loadFanslyFanEarnings: createFanEarnings(earnings),
      searchSale: createSaleSearch({ ...common, readFanBooks: createReadFanBooks(earnings) }),
      // There is no failed result here: an error in the search for names rejects the promise and
      // is left to the caller.
      nameFans: async (accountIds) => ({ ok: true, fans: (await findFanNames(accountIds)).map(describeFan) }),
      scanFanslyRevenueLab: createPpvScan({ ...common, loadFanslyPurchasedPpvs }),
      ...createAgentInbox(common),
    },
  };
}
