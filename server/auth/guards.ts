import { timingSafeEqual } from 'node:crypto';
import type { Request, RequestHandler } from 'express';
import {
  creatorIdFromPartition,
  interactivePartitionForCreator,
  SESSION_HEADER,
} from '../../shared/fansly/partitions.ts';
import { refuse } from '../base/errors.ts';
import type { Reader } from '../store/database.ts';
import { type SessionValidator, isOwner, signedIn } from './context.ts';
import type { Sessions } from './sessions.ts';
import { readSessionToken } from './tokens.ts';

export type ActiveAgencyId = (request: Request) => number | null;

/** The id of the session's agency when that agency still exists, else null. */
export const createActiveAgencyId =
  (db: Reader): ActiveAgencyId =>
  (request) => {
    const id = request.auth?.agency.id ?? 0;
    return id > 0 ? (db.value<number>('SELECT id FROM agencies WHERE id = ?', [id]) ?? null) : null;
  };

/** Signs every request in, or leaves it without `auth`. It refuses none: that is the guards' part. */
export const loadAuth =
  (sessions: Sessions, validate: SessionValidator): RequestHandler =>
  async (request, _response, next) => {
    const token = readSessionToken(request);
    request.cloudAuthValidation = await validate(token, sessions.sessionAuthFromToken(token));
    request.auth = request.cloudAuthValidation.auth;
    next();
  };

export function createGuards(deps: { db: Reader; activeAgencyId: ActiveAgencyId; internalApiToken: string }) {
  const requireAuth: RequestHandler = (request, _response, next) => {
    const { unavailable, code, error } = request.cloudAuthValidation;
    if (!request.auth && unavailable) {
      refuse(503, error ?? 'Dovra Cloud is temporarily unavailable. Your session has not been removed.', {
        code: code ?? 'cloud_auth_unavailable',
      });
    }
    signedIn(request);
    if (deps.activeAgencyId(request) === null) {
      refuse(401, 'Session agency is missing or removed. Please sign in again.');
    }
    next();
  };

  const requireOwner: RequestHandler = (request, _response, next) => {
    if (!isOwner(signedIn(request))) refuse(403, 'Workspace owner access is required');
    next();
  };

  /** Whether the request comes from the desktop shell, which holds the token of this run. */
  const isInternal = (request: Request): boolean =>
    sameSecret(
      (request.get('x-dovra-internal-token') || request.get('x-internal-token') || '').trim(),
      deps.internalApiToken,
    );

  /**
   * Lets only the desktop shell in. What it has read in a creator's Fansly session counts for that very creator: after a
   * change of agency, another one may go by the same id.
   */
  const requireInternal: RequestHandler = (request, _response, next) => {
    if (!isInternal(request)) refuse(401, 'Invalid internal token');
    const session = request.get(SESSION_HEADER);
    if (session && !isCreatorsSession(deps.db, session)) refuse(404, 'Creator not found');
    next();
  };

  return { requireAuth, requireOwner, requireInternal, isInternal };
}

function isCreatorsSession(db: Reader, session: string): boolean {
  const creator = db.get<{ id: number; agency_session_namespace: string | null }>(
    `SELECT c.id, a.session_namespace AS agency_session_namespace
     FROM creators c JOIN agencies a ON a.id = c.agency_id WHERE c.id = ?`,
    [creatorIdFromPartition(session)],
  );
  return creator !== undefined && interactivePartitionForCreator(creator) === session;
}

function sameSecret(offered: string, expected: string): boolean {
  const [a, b] = [Buffer.from(offered), Buffer.from(expected)];
  return a.length > 0 && a.length === b.length && timingSafeEqual(a, b);
}
