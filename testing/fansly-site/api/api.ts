/** The site's API: finds the route and the caller, and puts each answer into the envelope. */
import type { Creator } from '../creator.ts';
import type { Faults } from '../faults.ts';
import type { LoggedRequest } from '../request-log.ts';
import type { World } from '../world.ts';
import { incomeRoutes } from './income.ts';
import { mediaRoutes } from './media.ts';
import { messagingRoutes } from './messaging.ts';
import { ApiError, type ApiRoute } from './route.ts';

/**
 * Routes that need a signed-in creator, keyed by method and path without `/api/v1`. Of two equal
 * keys, the later spread wins.
 */
const signedRoutes: Record<string, ApiRoute> = {
  ...messagingRoutes,
  ...mediaRoutes,
  ...incomeRoutes,
};

export interface ApiAnswer {
  status: number;
  body: unknown;
  headers?: Record<string, string>;
}

/**
 * Signing in and looking up accounts work without a token, so both are picked out before `signed`
 * asks for one. Signing in returns early because it builds its own envelope and sets a cookie.
 */
export function answerApi(world: World, faults: Faults, request: LoggedRequest): ApiAnswer {
  try {
    const route = `${request.method} ${request.path.replace(/^\/api\/v1/, '')}`;
    if (route === 'POST /login') return signIn(world, request);
    const response = route === 'GET /account' ? accounts(world, request) : signed(route);
    return { status: 200, body: { success: true, response } };
  } catch (error) {
    // Only a deliberate refusal becomes an answer; other errors go on to whoever called, so that a
    // bug can't pass for one.
    if (!(error instanceof ApiError)) throw error;
    return failure(error.status, error.code, error.message);
  }

  function signed(route: string) {
    const answer = signedRoutes[route];
    // Checked before the caller, so an unknown route gives 404 even without a token.
    if (!answer) throw new ApiError(404, 1, 'Not found');
    const creator = caller(world, request);
    if (!creator) throw new ApiError(401, 2, 'Not authorized');
    return answer({ world, faults, creator, query: request.query, body: request.body });
  }
}

/**
 * The code tells apart what shares a status: 401 comes with 2 for a missing session, but with 3
 * for a wrong password.
 */
export const failure = (status: number, code: number, details: string): ApiAnswer => ({
  status,
  body: { success: false, response: null, error: { code, details } },
});

/** The token is enough; a device that is named must be the right one. */
const caller = (world: World, { headers }: LoggedRequest): Creator | undefined =>
  world.creators.find(
    ({ token, deviceId, session }) =>
      session.alive &&
      headers.authorization === token &&
      [undefined, deviceId].includes(headers['x-bc'] as string),
  );

/**
 * An id or a username is enough to match, and usernames match in any case. Creators come before
 * fans, whatever the order asked for; unknown ones are left out without an error.
 */
function accounts({ fans, creators }: World, { query }: LoggedRequest) {
  const names = (query.usernames ?? '').toLowerCase().split(',');
  const ids = (query.ids ?? '').split(',');
  const known = [...creators.map(({ account }) => account), ...fans];
  return known
    .filter(({ id, username }) => ids.includes(id) || names.includes(username.toLowerCase()))
    .map(({ id, username, followCount }) => ({ id, username, followCount }));
}

function signIn(world: World, { body }: LoggedRequest): ApiAnswer {
  const creator = world.creators.find(
    ({ username, password }) => username === body?.username && password === body?.password,
  );
  if (!creator) return failure(401, 3, 'Wrong username or password');
  // Revives a session that has ended, while token and device id stay as they were.
  creator.session = { alive: true, revivedByHome: false };
  return {
    status: 200,
    headers: { 'set-cookie': sessionCookie(creator) },
    body: { success: true, response: { token: creator.token, deviceId: creator.deviceId } },
  };
}

/**
 * Lasts 30 days (2,592,000 seconds). `caller` doesn't read it: there the authorization header
 * decides.
 */
export const sessionCookie = ({ id }: Creator): string =>
  `f-s-session=${id}; Domain=fansly.com; Path=/; Max-Age=2592000; Secure; HttpOnly; SameSite=Lax`;
