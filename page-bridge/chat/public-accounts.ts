/** What Fansly tells everybody of an account. It knows those too who have never written. */
import { firstText, recordsOf } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import { readEnvelope } from '../gateway/envelope.ts';
import type { Gateway } from '../gateway/gateway.ts';
import type { FanIdentity } from './messaging-groups.ts';

export interface AccountNeeds extends Pick<PageContext, 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch'>;
}

/** They come without a chat. Fails when Fansly doesn't say. */
export async function readPublicAccounts(
  { site, gateway }: AccountNeeds,
  by: { usernames: string } | { ids: string },
): Promise<FanIdentity[]> {
  const query = new URLSearchParams({ ...by, 'ngsw-bypass': 'true' });
  const response = await gateway.dovraFanslyFetch(`${site.apiOrigin}/api/v1/account?${query}`, {
    credentials: 'omit',
  });
  return recordsOf(await readEnvelope(response)).map(({ id, username, displayName }) => ({
    accountId: firstText(id),
    groupId: '',
    handle: firstText(username),
    displayName: firstText(displayName, username),
    avatarUrl: '',
    verified: true,
  }));
}
