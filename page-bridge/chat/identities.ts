/**
 * Who the fan of each chat is: one value, kept by the message group that it was read from. A wrong answer here would show
 * or sell to the wrong person. So Fansly's word stands against any link on the page, what was seen of one chat never
 * passes to another, and of two names for the same account the better one stays.
 */
import { isRealName } from '../../shared/fansly/fan-name.ts';
import type { PageContext } from '../context.ts';
import type { Gateway, RequestOptions, RequestPriority } from '../gateway/gateway.ts';
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import { comparable } from '../dom/texts.ts';
import { joinRunning } from '../join-running.ts';
import {
  groupIdOf,
  MESSAGING_GROUPS_PATH,
  messagingPayloadAccounts,
  messagingPayloadGroups,
  messagingPayloadRows,
  normalizeMessagingIdentity,
  type FanIdentity,
  type SeenFan,
} from './messaging-groups.ts';

const FAN_SPEND_TAG_IDENTITY_REFRESH_MS = 120_000;
const GROUPS_AT_ONCE = 100;
/** Reading so many takes 75 s. It is begun anew once an hour at most: by then others may have come and gone at the top. */
const MOST_GROUPS = 5_000;
const OLDER_GROUPS_MS = 60 * 60_000;

export interface ChatIdentities {
  get(groupId: string): FanIdentity | undefined;
  /** Every identity known, for looking one up by its account or name. */
  all(): Iterable<FanIdentity>;
  /** Takes in whom a link on the page shows for a group, and answers who the group's fan is then. */
  remember(seen: SeenFan): FanIdentity | undefined;
  /** Whether this is the name of a fan with whom another chat is held. While the page changes chats it shows both. */
  isNameOfAnother(groupId: string, name: string): boolean;
  /** Whether the account is the creator's own, who is never the fan. */
  isCreator(accountId: string): boolean;
  /** Whether the account surely isn't the creator's. */
  isSomebodyElse(accountId: string): boolean;
  /** Keeps what an answer of the messaging groups tells, and answers of how many groups. */
  rememberMessagingIdentities(answer: unknown): number;
  /** Reads the newest groups again, at most every two minutes unless forced. Never fails. */
  refreshMessagingIdentities(options?: { force?: boolean }): Promise<number>;
  /** Reads the newest groups now, and answers their fans. Never fails. */
  readNewest(): Promise<FanIdentity[]>;
  /** Reads the next groups behind those read so far. False when there are no more, or Fansly refuses. */
  readOlder(): Promise<boolean>;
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
  /** When a group was last looked for: one that isn't among the newest would be asked for all the time. */
  const lookedFor = new Map<string, number>();
  const remembered: (() => void)[] = [];
  const identified: (() => void)[] = [];
  let rememberedAt = 0;
  let creatorsAccount = '';
  let newestGroups: string[] = [];
  /** How far the groups behind the newest have been read. */
  let older = { since: -Infinity, offset: GROUPS_AT_ONCE };

  /** The fan whom Fansly itself named. What is sold goes to them. */
  const partnerOf = (groupId: string) => {
    const identity = identities.get(groupId);
    return identity && !identity.source ? identity : undefined;
  };
  const others = (groupId: string) =>
    [...identities.values()].filter((identity) => identity.groupId !== groupId);

  function remember(seen: SeenFan) {
    const { groupId, accountId } = seen;
    const known = identities.get(groupId);
    if (known?.accountId === accountId) identities.set(groupId, withBetterNames(known, seen));
    else if (!partnerOf(groupId) && !others(groupId).some((other) => other.accountId === accountId))
      identities.set(groupId, seen);
    return identities.get(groupId);
  }

  /** In a chat of two, who isn't the fan is the creator. What a link to her was taken for goes. */
  function learnCreator(answer: unknown, fans: readonly FanIdentity[]) {
    const accounts = new Map(fans.map(({ groupId, accountId }) => [groupId, accountId]));
    for (const group of messagingPayloadGroups(answer)) {
      const fan = accounts.get(groupIdOf(group));
      const sender = firstText(recordOf(group.lastMessage).senderId);
      if (fan && sender && sender !== fan) creatorsAccount = sender;
    }
    for (const { groupId, accountId, source } of identities.values())
      if (source && accountId === creatorsAccount) identities.delete(groupId);
  }

  function rememberMessagingIdentities(answer: unknown) {
    const accounts = messagingPayloadAccounts(answer);
    const found = messagingPayloadRows(answer)
      .filter(groupIdOf)
      .map((row) => normalizeMessagingIdentity(groupIdOf(row), row, accounts))
      .filter(({ verified }) => verified);
    learnCreator(answer, found);
    for (const identity of found) {
      const known = identities.get(identity.groupId);
      const isSame = known?.accountId === identity.accountId;
      identities.set(identity.groupId, isSame ? withBetterNames(identity, known) : identity);
    }
    if (found.length > 0) {
      rememberedAt = clock.millis();
      for (const listener of remembered) listener();
    }
    return found.length;
  }

  /** The newest come first. */
  async function readGroups(priority?: RequestPriority, offset = 0): Promise<unknown> {
    const response = await gateway.dovraFanslyFetch(
      `${site.apiOrigin}${MESSAGING_GROUPS_PATH}?limit=${GROUPS_AT_ONCE}&offset=${offset}&ngsw-bypass=true`,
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
      const answer = await readGroups();
      newestGroups = messagingPayloadRows(answer).map(groupIdOf);
      return rememberMessagingIdentities(answer);
    } catch {
      return 0;
    }
  });

  async function readNewest() {
    await refresh();
    return newestGroups.flatMap((groupId) => identities.get(groupId) ?? []);
  }

  const readOlder = joinRunning(async () => {
    const now = clock.millis();
    if (now - older.since > OLDER_GROUPS_MS) older = { since: now, offset: GROUPS_AT_ONCE };
    if (older.offset >= MOST_GROUPS) return false;
    try {
      const answer = await readGroups('idle', older.offset);
      const isLast = messagingPayloadRows(answer).length < GROUPS_AT_ONCE;
      older.offset = isLast ? MOST_GROUPS : older.offset + GROUPS_AT_ONCE;
      return rememberMessagingIdentities(answer) > 0;
    } catch {
      return false;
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
    if (!groupId || partnerOf(groupId) || isRecent) return;
    if (!gateway.isReadyForOwnWork()) return;
    lookedFor.set(groupId, now);
    void identify(groupId);
  }

  async function fetchMessagingPartnerAccountId(groupId: string, { priority }: RequestOptions = {}) {
    try {
      if (groupId && !partnerOf(groupId)) rememberMessagingIdentities(await readGroups(priority));
    } catch {
      // Nobody is known then.
    }
    return partnerOf(groupId)?.accountId ?? '';
  }

  return {
    get: (groupId) => identities.get(groupId),
    all: () => identities.values(),
    remember,
    isNameOfAnother: (groupId, name) =>
      comparable(name) !== '' &&
      others(groupId).some(({ handle, displayName }) =>
        [handle, displayName].map(comparable).includes(comparable(name)),
      ),
    isCreator: (accountId) => accountId === creatorsAccount,
    isSomebodyElse: (accountId) =>
      accountId !== '' && creatorsAccount !== '' && accountId !== creatorsAccount,
    rememberMessagingIdentities,
    refreshMessagingIdentities,
    readNewest,
    readOlder,
    scheduleMessagingIdentity,
    fetchMessagingPartnerAccountId,
    onRemembered: (listener) => void remembered.push(listener),
    onIdentified: (listener) => void identified.push(listener),
  };
}

/** The first one, with what only the other knows. A handle is no name as long as there is a real one. */
function withBetterNames(identity: FanIdentity, other: FanIdentity): FanIdentity {
  const handle = identity.handle || other.handle;
  const [displayName = identity.displayName || other.displayName] = [identity, other]
    // Each beside its own handle: an earlier one is no name either.
    .filter((one) => isRealName(one.displayName, one.handle || handle))
    .map((one) => one.displayName);
  return { ...identity, handle, displayName, avatarUrl: identity.avatarUrl || other.avatarUrl };
}
