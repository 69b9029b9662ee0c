/**
 * Who the fan of each message group is, as far as this page has seen. A wrong answer here would show or sell to the
 * wrong person, so only accounts that Fansly itself named are kept.
 */
import type { PageContext } from '../context.ts';
import type { Gateway, RequestOptions, RequestPriority } from '../gateway/gateway.ts';
import { joinRunning } from '../join-running.ts';
import {
  groupIdOf,
  MESSAGING_GROUPS_PATH,
  messagingPayloadAccounts,
  messagingPayloadRows,
  normalizeMessagingIdentity,
  type FanIdentity,
} from './messaging-groups.ts';

const FAN_SPEND_TAG_IDENTITY_REFRESH_MS = 120_000;

export interface ChatIdentities {
  get(groupId: string): FanIdentity | undefined;
  /** Every identity known, for looking one up by its account or name. */
  all(): Iterable<FanIdentity>;
  /** Keeps a verified identity in place of the group's last one. */
  remember(identity: FanIdentity): void;
  /** Keeps what an answer of the messaging groups tells, and answers of how many groups. */
  rememberMessagingIdentities(answer: unknown): number;
  /** Reads the newest groups again, at most every two minutes unless forced. Never fails. */
  refreshMessagingIdentities(options?: { force?: boolean }): Promise<number>;
  /** Has Fansly say in the background who the fan of a group is, unless it has. */
  scheduleMessagingIdentity(groupId: string): void;
  /** The account of a group's fan, or empty text. Never fails. */
  fetchMessagingPartnerAccountId(groupId: string, options?: RequestOptions): Promise<string>;
  /** Hears that `rememberMessagingIdentities` has learnt something. */
  onRemembered(listener: () => void): void;
  /** Hears that the fan of a scheduled group is known. */
  onIdentified(listener: () => void): void;
}

interface IdentityNeeds extends Pick<PageContext, 'clock' | 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'readFanslyApiHeaders' | 'isReadyForOwnWork'>;
  isMessagesView: () => boolean;
}

export function createChatIdentities({
  clock,
  site,
  gateway,
  isMessagesView,
}: IdentityNeeds): ChatIdentities {
  const identities = new Map<string, FanIdentity>();
  /** The accounts that Fansly itself named. What is sold goes to them, whatever a link on the page says. */
  const partners = new Map<string, string>();
  /** When a group was last looked for: one that isn't among the newest would be asked for all the time. */
  const lookedFor = new Map<string, number>();
  const remembered: (() => void)[] = [];
  const identified: (() => void)[] = [];
  let rememberedAt = 0;

  function remember(identity: FanIdentity) {
    if (identity.verified) identities.set(identity.groupId, identity);
  }

  function rememberMessagingIdentities(answer: unknown) {
    const accounts = messagingPayloadAccounts(answer);
    const found = messagingPayloadRows(answer)
      .filter(groupIdOf)
      .map((row) => normalizeMessagingIdentity(groupIdOf(row), row, accounts))
      .filter(({ verified }) => verified);
    for (const identity of found) {
      remember(identity);
      partners.set(identity.groupId, identity.accountId);
    }
    if (found.length > 0) {
      rememberedAt = clock.millis();
      for (const listener of remembered) listener();
    }
    return found.length;
  }

  /** The newest 100 groups. */
  async function readGroups(priority?: RequestPriority): Promise<unknown> {
    const response = await gateway.dovraFanslyFetch(
      `${site.apiOrigin}${MESSAGING_GROUPS_PATH}?limit=100&offset=0&ngsw-bypass=true`,
      {
        credentials: 'include',
        cache: 'no-store',
        headers: gateway.readFanslyApiHeaders(),
        ...(priority !== undefined && { dovraPriority: priority }),
      },
    );
    if (!response.ok) throw new Error(`Fansly refused the groups (${response.status})`);
    return response.json();
  }

  const refresh = joinRunning(async () => {
    try {
      return rememberMessagingIdentities(await readGroups());
    } catch {
      return 0;
    }
  });

  async function refreshMessagingIdentities({ force = false } = {}) {
    if (!isMessagesView() || !gateway.isReadyForOwnWork()) return 0;
    const isFresh = clock.millis() - rememberedAt < FAN_SPEND_TAG_IDENTITY_REFRESH_MS;
    return isFresh && !force ? 0 : refresh();
  }

  async function identify(groupId: string) {
    try {
      rememberMessagingIdentities(await readGroups());
      if (identities.has(groupId)) for (const listener of identified) listener();
    } catch {
      // The next snapshot asks again.
      lookedFor.delete(groupId);
    }
  }

  function scheduleMessagingIdentity(groupId: string) {
    const now = clock.millis();
    const isRecent = now - (lookedFor.get(groupId) ?? 0) < FAN_SPEND_TAG_IDENTITY_REFRESH_MS;
    if (!groupId || partners.has(groupId) || isRecent) return;
    if (!gateway.isReadyForOwnWork()) return;
    lookedFor.set(groupId, now);
    void identify(groupId);
  }

  async function fetchMessagingPartnerAccountId(groupId: string, { priority }: RequestOptions = {}) {
    try {
      if (groupId && !partners.has(groupId)) rememberMessagingIdentities(await readGroups(priority));
    } catch {
      // Nobody is known then.
    }
    return partners.get(groupId) ?? '';
  }

  return {
    get: (groupId) => identities.get(groupId),
    all: () => identities.values(),
    remember,
    rememberMessagingIdentities,
    refreshMessagingIdentities,
    scheduleMessagingIdentity,
    fetchMessagingPartnerAccountId,
    onRemembered: (listener) => void remembered.push(listener),
    onIdentified: (listener) => void identified.push(listener),
  };
}
