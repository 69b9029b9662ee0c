/** What one fan has spent with the creator, as Fansly's ledger and the open chat prove it. */
import { buildFanslyFanEarningsContext, type FanEarningsContext } from '../../shared/fansly/fan-earnings.ts';
import { normalizeFanslyAccountId } from '../../shared/fansly/profile-links.ts';
import { createRecent } from '../../shared/recent.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { FanIdentity } from '../chat/messaging-groups.ts';
import type { OpenChat } from '../chat/open-chat.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { joinRunningFor } from '../join-running.ts';
import type { JobFields } from '../relay.ts';
import { earningsFailure, type ReadFanEarningsPages } from './earnings-pages.ts';
import type { LoadFanslyPurchasedPpvs } from './ppv-history.ts';

/**
 * Builds a fan's spending from two sources, the ledger and the bought messages of their chat, in
 * two ways. One serves requests from the shell: it keeps good answers for a short time, reads both
 * sources at once and turns failures into refusals with a reason. The other reads the ledger
 * first, then a short stretch of a chat that need not be open, and hands back the raw rows too;
 * its ledger failures go to the caller. In both, a chat that can't be read only leaves the
 * purchases empty.
 */
const FAN_EARNINGS_CACHE_MS = 30_000;
/** Each holds the pictures of all that its fan has bought. */
const REMEMBERED = 4;

type FanEarningsAnswer = FanEarningsContext | { ok: false; reason: string };

interface EarningsNeeds extends Pick<PageContext, 'clock'> {
  identities: Pick<ChatIdentities, 'all'>;
  gateway: Pick<Gateway, 'readFanslyApiHeaders' | 'hasAuthorization'>;
  openChat: OpenChat;
  readFanEarningsPages: ReadFanEarningsPages;
  loadFanslyPurchasedPpvs: LoadFanslyPurchasedPpvs;
}

/** All that somebody has paid, with what explains it in their chat. Fails when Fansly can't be asked. */
export type ReadFanBooks = (
  fan: Pick<FanIdentity, 'accountId' | 'groupId' | 'handle' | 'displayName' | 'avatarUrl'>,
) => Promise<{ context: FanEarningsAnswer; rows: unknown[] }>;

/** How far back a chat is read whose fan nobody looks at. */
const CHAT_PAGES = 2;

/**
 * Keeps nothing between calls and doesn't check the authorization itself. Only the chat reading is
 * caught.
 */
export const createReadFanBooks =
  ({ clock, gateway, readFanEarningsPages, loadFanslyPurchasedPpvs }: EarningsNeeds): ReadFanBooks =>
  async ({ accountId: platformFanId, groupId, handle, displayName, avatarUrl }) => {
    const headers = gateway.readFanslyApiHeaders();
    const earnings = await readFanEarningsPages(platformFanId, headers);
    // Without allowInactiveGroup the history would come back empty for a chat that isn't open. Two
    // pages mean at most 200 messages, and thumbnails aren't fetched.
    const chat = { maxPages: CHAT_PAGES, allowInactiveGroup: true, hydrateThumbnails: false };
    // A fan without ledger rows has no payments to explain, so the chat isn't asked for.
    const ppvs =
      groupId && earnings.rows.length > 0
        ? await loadFanslyPurchasedPpvs(groupId, platformFanId, headers, chat).catch(() => [])
        : [];
    const mediaPurchases = ppvs.map((purchase) => ({ ...purchase, groupId }));
    const fan = { platformFanId, handle, displayName, avatarUrl };
    const fetchedAt = clock.now();
    const context = buildFanslyFanEarningsContext({ ...fan, ...earnings, mediaPurchases, fetchedAt });
    return { context, rows: earnings.rows };
  };

export function createFanEarnings(needs: EarningsNeeds): (fields: JobFields) => Promise<FanEarningsAnswer> {
  const { clock, gateway, identities, openChat, readFanEarningsPages, loadFanslyPurchasedPpvs } = needs;
  const cache = createRecent<string, { cachedAt: number; result: FanEarningsContext }>(REMEMBERED);

  /** The open chat, unless the fan is known to write in another: the user may have moved on meanwhile. */
  function chatWith(platformFanId: string): string {
    const openGroupId = openChat.resolveActiveGroupId();
    const chats = [...identities.all()].filter(({ accountId }) => accountId === platformFanId);
    // An empty string means no chat is read. If the fan is known in group A and B is open, the
    // result is empty; with A open it is A; a fan with no known chat gets whatever is open.
    return chats.length === 0 || chats.some(({ groupId }) => groupId === openGroupId) ? openGroupId : '';
  }

  async function read(platformFanId: string, { handle, displayName, avatarUrl }: JobFields) {
    if (!gateway.hasAuthorization()) return refusal('fansly_session_not_authenticated');
    const headers = gateway.readFanslyApiHeaders();
    // Settled before the first wait. The history compares it with the open chat again after its
    // pages are read, and gives nothing if the user has moved on.
    const groupId = chatWith(platformFanId);
    const [earnings, ppvs] = await Promise.all([
      readFanEarningsPages(platformFanId, headers),
      // The earnings stand without the messages that explain them.
      groupId ? loadFanslyPurchasedPpvs(groupId, platformFanId, headers).catch(() => []) : [],
    ]);
    const mediaPurchases = ppvs.map((purchase) => ({ ...purchase, groupId }));
    const fan = { platformFanId, handle, displayName, avatarUrl };
    const fetchedAt = clock.now();
    const result = buildFanslyFanEarningsContext({ ...fan, ...earnings, mediaPurchases, fetchedAt });
    // Refusals aren't kept, so the next request tries again at once.
    if (result.ok) cache.set(platformFanId, { cachedAt: clock.millis(), result });
    return result;
  }

  // Failures are caught inside the joined work, so whoever shares a running reading gets the
  // refusal as an answer and not as an error.
  const readOnce = joinRunningFor(async (platformFanId: string, fields: JobFields) => {
    try {
      return await read(platformFanId, fields);
    } catch (error) {
      return refusal(earningsFailure(error));
    }
  });

  return async (fields) => {
    const platformFanId = normalizeFanslyAccountId(fields.platformFanId);
    if (!platformFanId) return refusal('invalid_fan_identity');
    const known = cache.get(platformFanId);
    // An answer cached at 10,000 ms is still given at 39,999 and read anew at 40,000. A forced
    // request skips the cache, but its good answer replaces the kept one.
    const isFresh = known && clock.millis() - known.cachedAt < FAN_EARNINGS_CACHE_MS;
    return isFresh && !fields.force ? known.result : readOnce(platformFanId, fields);
  };
}

/**
 * The literal false lets the type checker tell a refusal from a context by ok alone.
 */
const refusal = (reason: string) => ({ ok: false as const, reason });
