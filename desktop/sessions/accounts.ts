/**
 * Whose account each Fansly session is signed in to. Somebody may sign in to another account than the creator's: from
 * such a session nothing is taken in, and nothing is sent there. What passes between the app and Fansly asks here, each
 * way in one place:
 *   the script in the pages       holds back all its messages and requests (page-bridge/account-gate.ts)
 *   fansly/exchange.ts            has no job done there
 *   `ofOwnAccounts`               what the shell reads along in the pages' network has no creator
 *   `fromOwnAccounts`             no report reaches the service
 *   sync-engine/creator-sync.ts   reads nothing
 */
import type { Clock } from '../../shared/clock.ts';
import { type FanslyAccount, findFanslyAuthToken } from '../../shared/fansly/account.ts';
import { fanslyHandleIn, isSameHandle } from '../../shared/fansly/handles.ts';
import { creatorIdFromPartition, interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { LookUpAccount } from '../fansly/account-lookup.ts';
import { tellPage } from '../fansly/page-channels.ts';
import type { Platform } from '../platform/platform.ts';
import type { ServiceClient } from '../service/client.ts';
import type { CreatorDirectory, SyncCreatorEntry } from '../service/creators.ts';
import type { ApiHeaders } from './keeper.ts';
import { createSignIns } from './sign-ins.ts';
import { soon } from './soon.ts';

export const WRONG_ACCOUNT = 'fansly_wrong_account';
/** Fansly may be out of reach, or tell nothing for a while. */
const RETRY_MS = 60_000;
const MOST_LOOKUPS = 20;

/** The account that a creator's session is signed in to, and isn't hers. */
export interface OthersAccount {
  /** Without its "@"; empty when Fansly doesn't tell. */
  username: string;
  /** Of the agency's creators the one whose account it is. */
  owner: SyncCreatorEntry | null;
}

export interface SessionAccounts {
  /** Whether the session is signed in to another account than its creator's. Fansly may have to be asked first. */
  isOthers(session: string): boolean | Promise<boolean>;
  /** Does the work unless it is: at once, or when Fansly has told. */
  whenOwn(session: string, work: () => void): void;
  /** The session is signed in with that token; empty when nobody is. */
  heardToken(session: string, token: string): void;
  /** The id of the account that the session is signed in to, as far as anybody has told; else empty. */
  accountIn(session: string): Promise<string>;
  /** A creator has been linked. */
  judgeAgain(): void;
  /** The next workspace hears of each session anew. */
  leaveWorkspace(): void;
  ofOwnAccounts(creators: CreatorDirectory): CreatorDirectory;
  fromOwnAccounts(service: ServiceClient): ServiceClient;
}

interface AccountOptions {
  platform: Pick<Platform, 'on' | 'pages' | 'partition'>;
  site: FanslySite;
  creators: Pick<CreatorDirectory, 'getCreators' | 'refreshCreators'>;
  lookUpAccount: LookUpAccount;
  service: Pick<ServiceClient, 'post'>;
  /** Hears of each change; null when the creator's session is her own again. */
  onJudged: (creator: SyncCreatorEntry, account: OthersAccount | null) => void;
  /** The headers with which the session's own pages sign their requests. */
  apiHeaders: (session: string) => ApiHeaders | undefined;
  clock: Pick<Clock, 'millis' | 'after'>;
  log: (message: string) => void;
}

/** `facts` is what it was judged by. */
interface Judgement {
  facts: string;
  isOthers: boolean | Promise<boolean>;
  until: number;
}

export function createSessionAccounts(options: AccountOptions): SessionAccounts {
  const { platform, site, creators, lookUpAccount, service, onJudged, clock, log } = options;
  const signIns = createSignIns({ ...options, onLearned: (session) => void isOthers(session) });
  const judgements = new Map<string, Judgement>();
  /** What was told last. */
  const told = new Map<string, boolean>();

  const creatorOf = (session: string) =>
    creators.getCreators().find((creator) => interactivePartitionForCreator(creator) === session);

  function isOthers(session: string): boolean | Promise<boolean> {
    // Who is only now being linked has no account yet.
    if (!creatorIdFromPartition(session)) return false;
    const accountId = signIns.accountIn(session);
    return typeof accountId === 'string'
      ? isNotHers(session, accountId)
      : accountId.then((told) => isNotHers(session, told));
  }

  function isNotHers(session: string, accountId: string): boolean | Promise<boolean> {
    if (!accountId) return false;
    const creator = creatorOf(session);
    if (creator) return judge(session, creator, accountId);
    return creators.refreshCreators().then(
      () => {
        const found = creatorOf(session);
        return found ? judge(session, found, accountId) : false;
      },
      () => false,
    );
  }

  function judge(session: string, creator: SyncCreatorEntry, accountId: string) {
    const facts = [accountId, creator.account_id, creator.handle].join();
    const known = judgements.get(session);
    const isSame = known?.facts === facts;
    if (isSame && clock.millis() < known.until) return known.isOthers;
    const judgement: Judgement = { facts, isOthers: false, until: Infinity };
    judgements.set(session, judgement);
    const settle = (isOthers: boolean) => {
      judgement.isOthers = isOthers;
      if (judgements.get(session) === judgement) tell(session, creator, accountId, isOthers);
      return isOthers;
    };
    if (creator.account_id) return settle(creator.account_id !== accountId);
    const judging = judgeByName(creator, accountId).then(settle, (error: Error) => {
      log(`Could not learn whose account creator ${creator.id} is signed in to: ${error.message}`);
      judgement.until = clock.millis() + RETRY_MS;
      return settle(isKnownOwner(creator, accountId));
    });
    // Nobody waits for another try.
    judgement.isOthers = isSame
      ? known.isOthers
      : soon(judging, clock, () => (judgement.isOthers = isKnownOwner(creator, accountId)));
    return judgement.isOthers;
  }

  /** Who was linked before accounts were kept has the one that bears her name. */
  async function judgeByName(creator: SyncCreatorEntry, accountId: string): Promise<boolean> {
    const username = fanslyHandleIn(creator.handle ?? '');
    const named = username ? await lookUpAccount({ username }) : null;
    if (named?.id === accountId) {
      await keepAccount(creator, named);
      return false;
    }
    const account = await describe(creator, accountId);
    if (account.owner) return true;
    // She may have another name by now, or one that an earlier build took from her page's text: that of a fan, say.
    if (!named && !account.username) return false;
    const isKept = await keepAccount(creator, { id: accountId, username: account.username }, named);
    return named !== null && !isKept;
  }

  /** Where another account bears her name, the service only agrees if that is a fan's. */
  async function keepAccount(
    creator: SyncCreatorEntry,
    { id, username }: FanslyAccount,
    namesake: FanslyAccount | null = null,
  ): Promise<boolean> {
    const body = { accountId: id, handle: username, ...(namesake && { namesake }) };
    const answer = await service
      .post(`/api/internal/creators/${creator.id}/account`, body)
      .catch(() => ({ ok: false }));
    return answer.ok;
  }

  const isKnownOwner = (creator: SyncCreatorEntry, accountId: string) =>
    colleagues(creator).some(({ account_id }) => account_id === accountId);

  const colleagues = ({ id, agency_id }: SyncCreatorEntry) =>
    creators.getCreators().filter((other) => other.agency_id === agency_id && other.id !== id);

  async function describe(creator: SyncCreatorEntry, accountId: string): Promise<OthersAccount> {
    const username = (await lookUpAccount({ id: accountId }).catch(() => null))?.username ?? '';
    const others = colleagues(creator);
    const owner = others.find(({ account_id, handle }) =>
      account_id ? account_id === accountId : isSameHandle(handle, username),
    );
    if (owner || username)
      return { username: username || fanslyHandleIn(owner?.handle ?? ''), owner: owner ?? null };
    // Fansly may tell of accounts by their names alone.
    for (const other of others.filter(({ account_id }) => !account_id).slice(0, MOST_LOOKUPS)) {
      const named = fanslyHandleIn(other.handle ?? '');
      const account = named ? await lookUpAccount({ username: named }).catch(() => null) : null;
      if (account?.id === accountId) return { username: account.username, owner: other };
    }
    return { username: '', owner: null };
  }

  function tell(session: string, creator: SyncCreatorEntry, accountId: string, isOthers: boolean) {
    if ((told.get(session) ?? false) === isOthers) return;
    told.set(session, isOthers);
    tellPages(session, isOthers);
    if (!isOthers) return onJudged(creator, null);
    log(`The session of creator ${creator.id} is signed in to another account`);
    void describe(creator, accountId).then((account) => told.get(session) && onJudged(creator, account));
  }

  function tellPages(session: string, isOthers: boolean) {
    for (const page of platform.pages()) {
      if (page.partition?.name === session) tellPage(page, 'dovra-fansly-account', { isOthers });
    }
  }

  function heardToken(session: string, token: string) {
    if (!signIns.heardToken(session, token)) return;
    if (token) return void isOthers(session);
    judgements.delete(session);
    const creator = creatorOf(session);
    if (creator) tell(session, creator, '', false);
  }

  function whenOwn(session: string, work: () => void) {
    const others = isOthers(session);
    if (others === false) work();
    else if (others !== true) void others.then((isOthers) => isOthers || work());
  }

  return {
    isOthers,
    whenOwn,
    heardToken,
    async accountIn(session) {
      const stored = await platform.partition(session).readLocalStorage(site.webOrigin);
      const token = findFanslyAuthToken(Object.values(stored));
      if (token) heardToken(session, token);
      return signIns.accountIn(session);
    },
    judgeAgain() {
      judgements.clear();
      for (const session of signIns.sessions()) void isOthers(session);
    },
    leaveWorkspace() {
      judgements.clear();
      told.clear();
    },
    ofOwnAccounts: (directory) => ({
      ...directory,
      forCreatorOf: (session, work) => whenOwn(session, () => directory.forCreatorOf(session, work)),
    }),
    fromOwnAccounts: (client) => ({
      ...client,
      async post(path, body, session) {
        const refused = session !== undefined && (await isOthers(session));
        return refused
          ? { ok: false, status: 403, body: { error: WRONG_ACCOUNT } }
          : client.post(path, body, session);
      },
    }),
  };
}
