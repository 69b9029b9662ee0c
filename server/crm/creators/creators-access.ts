import type { Request } from 'express';
import { isOwner, signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import { type JsonObject, isRecord, toNullableInt } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { CreatorRow } from '../../store/rows.ts';
import { findCreator, resolveCreator } from './creators.ts';

/**
 * The creator that a member's request body names, by record or by id. Only owners may send a record, and a member
 * works on no creator but the assigned ones; an owner who names none gets the agency's placeholder.
 */
export function requireNamedCreator(
  { db, scope, clock }: { db: Writer; scope: AccessScope; clock: Clock },
  request: Request,
  body: JsonObject,
): CreatorRow {
  const auth = signedIn(request);
  if (!isOwner(auth)) {
    if (isRecord(body.creator)) refuse(403, 'Workspace owner access is required to create a creator');
    const named = findCreator(db, body.creatorId, auth.agency.id);
    if (!named || !scope.canAccessCreator(auth, named.id)) refuse(404, 'Creator not found');
  }
  return resolveCreator(db, body, auth.agency.id, clock.now());
}

/** The creator that a report of the desktop shell's names. It names no agency. */
export function requireReportedCreator(
  db: Reader,
  body: JsonObject,
): { creatorId: number; agencyId: number } {
  const creatorId = toNullableInt(body.creatorId);
  const agencyId = db.value<number>('SELECT agency_id FROM creators WHERE id = ?', [creatorId]);
  if (creatorId === null || agencyId === undefined) refuse(404, 'Creator not found');
  return { creatorId, agencyId };
}
