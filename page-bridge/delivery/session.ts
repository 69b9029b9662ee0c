import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { FanslyRateLimitError } from '../gateway/rate-limit.ts';

/** Empty when Fansly answers the creator's session, else the reason why nothing can be sent. Never fails. */
export type FindSessionProblem = () => Promise<string>;

type SessionNeeds = Pick<PageContext, 'site'> & {
  gateway: Pick<Gateway, 'fetchFanslyResponse' | 'isCoolingDown'>;
};

export function createSessionProbe({ site, gateway }: SessionNeeds): FindSessionProblem {
  return async () => {
    const address = `${site.apiOrigin}/api/v1/messaging/groups?limit=1&offset=0&ngsw-bypass=true`;
    try {
      await gateway.fetchFanslyResponse(address);
      return '';
    } catch (error) {
      if (error instanceof FanslyRateLimitError) return error.message;
      // A sign-in that Fansly merely wants to rest isn't lost.
      return gateway.isCoolingDown() ? 'fansly_rate_limited' : 'fansly_session_not_authenticated';
    }
  };
}
