import type { Request } from 'express';
import { refuse } from '../base/errors.ts';
import { toNullableInt, toNumber } from '../base/values.ts';
import type { Reader } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';
import { type AuthContext, isOwner } from './context.ts';

/** The creators one query may see: all of the agency's, or the one with this id (decimal text). */
export type Scope = string;

export type AccessScope = ReturnType<typeof createAccessScope>;

/** Which creators a signed-in member may see and work on: owners every one, others those assigned to them. */
export function createAccessScope(db: Reader) {
  function assignedCreatorIds(auth: AuthContext): number[] | null {
    if (isOwner(auth)) return null;
    return db
      .all<{ id: number }>(
        `SELECT c.id FROM creator_employee_assignments a
         JOIN creators c ON c.id = a.creator_id
         WHERE a.user_id = ? AND c.agency_id = ? AND COALESCE(c.status, 'active') <> 'inactive'
         ORDER BY c.id`,
        [auth.user.id, auth.agency.id],
      )
      .map(({ id }) => id);
  }

  const canAccessCreator = (auth: AuthContext | null, creatorId: number): boolean =>
    auth !== null && (assignedCreatorIds(auth)?.includes(creatorId) ?? true);

  const canOperateCreator = (auth: AuthContext | null, creatorId: number): boolean =>
    canAccessCreator(auth, creatorId) &&
    db.value('SELECT 1 FROM creators WHERE id = ? AND agency_id = ?', [creatorId, auth!.agency.id]) === 1;

  /** The same without the hidden placeholder, which has nothing to sell: no copy of the workspace would hold it. */
  const canSellForCreator = (auth: AuthContext | null, creatorId: number): boolean =>
    canOperateCreator(auth, creatorId) &&
    db.value('SELECT platform_creator_id FROM creators WHERE id = ?', [creatorId]) !== PLACEHOLDER_CREATOR_ID;

  /** The scope for a requested creator id or `all`; null when the member may see no such creator. */
  function scopedCreatorId(request: { auth: AuthContext | null }, requested: unknown = 'all'): Scope | null {
    const { auth } = request;
    if (!auth) return null;
    const wanted = requested === undefined || requested === null || requested === '' ? 'all' : requested;
    if (isOwner(auth) && wanted === 'all') return 'all';
    // Whoever may not see all gets the first creator of their own, until they name one.
    const id =
      isOwner(auth) || toNumber(wanted) !== 0
        ? toNullableInt(wanted)
        : (assignedCreatorIds(auth)?.[0] ?? null);
    return id !== null && canOperateCreator(auth, id) ? String(id) : null;
  }

  return { assignedCreatorIds, canAccessCreator, canOperateCreator, canSellForCreator, scopedCreatorId };
}

/** The creators that a list request may show, by its `creatorId`. */
export const requestedScope = (access: AccessScope, request: Request): Scope =>
  access.scopedCreatorId(request, request.query.creatorId) ??
  refuse(403, 'No creator is assigned to this account');

/**
 * The condition that keeps rows of a creator's table in scope: creators of the agency that are neither paused nor
 * the placeholder, or the one creator of the scope. The query binds `scopeParams`.
 */
export function creatorWhere(scope: Scope, column = 'creator_id'): string {
  const creators = `SELECT id FROM creators WHERE agency_id = @agencyId
     AND platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}' AND COALESCE(status, 'active') <> 'inactive'`;
  // An equation, unlike a list of one, lets a creator's index also give the order.
  return scope === 'all' ? `${column} IN (${creators})` : `${column} = (${creators} AND id = @creatorId)`;
}

/** What a query with `creatorWhere` binds. */
export const scopeParams = (scope: Scope, agencyId: number) => ({
  agencyId,
  creatorId: scope === 'all' ? null : Number(scope),
});
