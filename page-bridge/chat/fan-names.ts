/** What fans are called of whom only the account is known, as that of a medium's buyer is. */
import type { ChatIdentities } from './identities.ts';
import type { FanIdentity } from './messaging-groups.ts';
import { readPublicAccounts, type AccountNeeds } from './public-accounts.ts';

/** Leaves out whom Fansly doesn't know. Fails when Fansly doesn't say. */
export type FindFanNames = (accountIds: readonly string[]) => Promise<FanIdentity[]>;

interface NameNeeds extends AccountNeeds {
  identities: Pick<ChatIdentities, 'all' | 'readNewest'>;
}

export const createFindFanNames =
  (needs: NameNeeds): FindFanNames =>
  async (accountIds) => {
    const missing = new Set(accountIds);
    const found: FanIdentity[] = [];
    const take = (fans: Iterable<FanIdentity>) => {
      for (const fan of fans) {
        if (!fan.source && (fan.handle || fan.displayName) && missing.delete(fan.accountId)) found.push(fan);
      }
    };
    take(needs.identities.all());
    // A chat tells more of its fan than the public account does.
    if (missing.size > 0) take(await needs.identities.readNewest());
    if (missing.size > 0) take(await readPublicAccounts(needs, { ids: [...missing].join(',') }));
    return found;
  };
