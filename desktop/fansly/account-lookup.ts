/*
 * Looks up one account by id or by name through Fansly's web interface, without the cookies of any
 * session. `createAccountLookup` binds the site, the fetch function and the clock; each call then
 * has its own time limit, reads the reply leniently and picks the entry that was asked for.
 */
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import { isSameHandle } from '../../shared/fansly/handles.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';

const LOOKUP_TIMEOUT_MS = 8_000;

/**
 * A count that is missing, negative or no number becomes 0, so it doesn't cost the whole account.
 */
const account = z.object({
  id: z.string(),
  /** Without its "@". */
  username: z.string(),
  followCount: z.coerce.number().nonnegative().catch(0),
});
/**
 * Entries stay unchecked here, so that one malformed entry doesn't spoil the others.
 */
const answer = z.object({ response: z.array(z.unknown()).catch([]) });

export type PublicAccount = z.infer<typeof account>;

/** Fansly has answered, but tells nothing. */
export class AccountRefusal extends Error {
  override name = 'AccountRefusal';
}

/** What Fansly tells everybody of an account. Null when there is none. Fails when Fansly doesn't say. */
export type LookUpAccount = (by: { id: string } | { username: string }) => Promise<PublicAccount | null>;

export function createAccountLookup(options: {
  site: FanslySite;
  http: typeof fetch;
  clock: Pick<Clock, 'after'>;
}): LookUpAccount {
  const { site, http, clock } = options;

  return async (by) => {
    const giveUp = new AbortController();
    // The limit covers reading the body too, since the timer is cancelled only at the very end.
    const timer = clock.after(LOOKUP_TIMEOUT_MS, () => giveUp.abort());
    try {
      const query = 'id' in by ? `ids=${by.id}` : `usernames=${encodeURIComponent(by.username)}`;
      const response = await http(`${site.apiOrigin}/api/v1/account?${query}`, {
        headers: { Accept: 'application/json' },
        credentials: 'omit',
        signal: giveUp.signal,
      });
      if (!response.ok) throw new AccountRefusal(`fansly_account_${response.status}`);
      // An entry that doesn't fit has no `data`; the empty list in its place makes `flatMap` drop
      // it.
      const found = answer
        .parse(await response.json())
        .response.flatMap((entry) => account.safeParse(entry).data ?? []);
      // The reply is matched against the question instead of trusting its first entry.
      const isWanted = ({ id, username }: PublicAccount) =>
        'id' in by ? id === by.id : isSameHandle(username, by.username);
      return found.find(isWanted) ?? null;
    } finally {
      timer.cancel();
    }
  };
}
