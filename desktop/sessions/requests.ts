/**
 * What the window may do with Fansly partitions:
 *   fansly:clear-partition     empties one, its sign-in included
 *   fansly:partition-session   tells whether one is signed in
 *   fansly:migrate-partition   carries a new sign-in to its creator's partition
 */
import { z } from 'zod';
import type { FanslyAccount } from '../../shared/fansly/account.ts';
import type { PartitionSession, SessionMigration } from '../../shared/desktop-bridge.ts';
import { isFanslyPartition, isLinkPartition } from '../../shared/fansly/partitions.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import { clearFanslyPartitionStorage } from '../fansly-storage.ts';
import type { LookUpAccount } from '../fansly/account-lookup.ts';
import type { Platform } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { ServiceClient } from '../service/client.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { WindowChannels } from '../window/channels.ts';
import type { SessionAccounts } from './accounts.ts';
import { getFanslyCookies, isFanslyAuthCookie, type CopyFanslySession } from './copy.ts';

interface RequestOptions {
  platform: Pick<Platform, 'partition'>;
  site: FanslySite;
  service: ServiceClient;
  creators: Pick<CreatorDirectory, 'refreshCreators'>;
  accounts: Pick<SessionAccounts, 'accountIn' | 'heardToken' | 'isOthers' | 'judgeAgain'>;
  lookUpAccount: LookUpAccount;
  copyFanslySession: CopyFanslySession;
  log: WriteRuntimeLog;
}

const name = z.string().trim();
const migration = z.object({ from: name, to: name, creatorId: z.number().nullable() });

export function answerPartitionRequests(channels: WindowChannels, options: RequestOptions): void {
  const { platform, site, service, creators, accounts, copyFanslySession, log } = options;
  /** By id. The window asks again and again while somebody signs in. */
  const known = new Map<string, FanslyAccount>();

  channels.answer('fansly:clear-partition', name, async (partition) => {
    await clearFanslyPartitionStorage(openFansly(partition), { preserveSignIn: false });
    accounts.heardToken(partition, '');
    return { ok: true };
  });
  channels.answer('fansly:partition-session', name, inspect);
  channels.answer('fansly:migrate-partition', migration, migrate);

  function openFansly(partition: string) {
    if (!isFanslyPartition(partition)) throw new Error('Invalid Fansly partition');
    return platform.partition(partition);
  }

  async function inspect(partition: string): Promise<PartitionSession> {
    const cookies = await getFanslyCookies(openFansly(partition), site);
    // The same cookie for another path counts once.
    const distinct = [
      ...new Map(cookies.map((cookie) => [`${cookie.name}\n${cookie.domain}`, cookie])).values(),
    ];
    const signedIn = distinct.filter(isFanslyAuthCookie);
    const account = signedIn.length ? await readAccount(partition) : null;
    return {
      ok: true,
      cookieCount: distinct.length,
      hasAuthSession: signedIn.length > 0,
      authCookieNames: signedIn.map((cookie) => cookie.name),
      ...(account && { account }),
    };
  }

  async function migrate({ from, to, creatorId }: z.infer<typeof migration>): Promise<SessionMigration> {
    if (!isFanslyPartition(from) || !isFanslyPartition(to)) {
      throw new Error('Invalid Fansly partition migration');
    }
    if (!Number.isSafeInteger(creatorId) || Number(creatorId) <= 0 || !to.endsWith(`-creator-${creatorId}`)) {
      throw new Error('Creator does not match the destination Fansly partition');
    }
    const account = await readAccount(from);
    if (account) {
      const kept = { accountId: account.id, handle: account.username };
      await tellService(`/api/internal/creators/${creatorId}/account`, kept);
    }
    const copy = await copyFanslySession(from, to);
    if (!copy.ok) throw new Error('Fansly session could not be verified after migration');

    const connection = await tellService(`/api/internal/creators/${creatorId}/connection`, {
      source: 'desktop-webview',
    });
    if (account) {
      await creators.refreshCreators().catch(() => undefined);
      accounts.judgeAgain();
      // From now on the new sign-in counts there.
      await accounts.accountIn(to);
      await accounts.isOthers(to);
    }
    if (from !== to && isLinkPartition(from)) await clearLinkSession(from);
    return { ...copy, connection };
  }

  async function tellService(path: string, what: object) {
    const { ok, status, body } = await service.post(path, what);
    if (ok) return body;
    const { error } = body;
    throw new Error(
      typeof error === 'string' && error ? error : `Could not verify creator connection (HTTP ${status})`,
    );
  }

  async function readAccount(partition: string): Promise<FanslyAccount | null> {
    const id = await accounts.accountIn(partition);
    if (!id || known.has(id)) return known.get(id) ?? null;
    const username = (await options.lookUpAccount({ id }).catch(() => null))?.username ?? '';
    const account = { id, username };
    if (username) known.set(id, account);
    return account;
  }

  async function clearLinkSession(partition: string) {
    try {
      await clearFanslyPartitionStorage(openFansly(partition), { preserveSignIn: false });
    } catch (error) {
      log('storage', `Could not clear migrated link session ${partition}: ${(error as Error).message}`);
    }
  }
}
