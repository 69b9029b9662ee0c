import { creatorWhere, type Scope, scopeParams } from '../auth/scope.ts';
import type { Reader } from '../store/database.ts';

export interface ScopeCreator {
  id: number;
  display_name: string | null;
  handle: string | null;
  avatar_url: string | null;
  followers_count: number;
  lifetime_revenue_cents: number;
  updated_at: string;
}

/** The creators whose figures count in a scope: neither the placeholder nor paused ones. Newest change first. */
export const scopeCreators = (db: Reader, scope: Scope, agencyId: number): ScopeCreator[] =>
  db.all<ScopeCreator>(
    `SELECT id, display_name, handle, avatar_url, followers_count, lifetime_revenue_cents, updated_at
     FROM creators WHERE ${creatorWhere(scope, 'id')} ORDER BY updated_at DESC, id`,
    scopeParams(scope, agencyId),
  );

/** The creators' ids as the one parameter that `json_each` takes. */
export const idList = (creators: { id: number }[]): string => JSON.stringify(creators.map(({ id }) => id));
