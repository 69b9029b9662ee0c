import { MESSAGING_GROUPS_PATH } from '../chat/messaging-groups.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';

interface CheckNeeds extends Pick<PageContext, 'site'> {
  gateway: Pick<Gateway, 'fetchFanslyResponse' | 'hasAuthorization'>;
}

/** Whether Fansly takes the page's sign-in: a page can look signed in although it has ended. */
export const createSessionCheck =
  ({ site, gateway }: CheckNeeds) =>
  async () => {
    if (!gateway.hasAuthorization()) return { ok: false, reason: 'fansly_session_not_authenticated' };
    const query = 'limit=1&offset=0&ngsw-bypass=true';
    await gateway.fetchFanslyResponse(`${site.apiOrigin}${MESSAGING_GROUPS_PATH}?${query}`);
    return { ok: true };
  };
