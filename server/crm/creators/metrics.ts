/*
 * Two routes take in a follower count: one from a signed-in member, one from background sync. Both
 * read the body through the same helper, then pass a creator and its agency to one shared writer.
 * The writer confirms only that the two belong together, so each route has to settle access or
 * ownership first.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { recordOf, toNullableInt, toNumber } from '../../base/values.ts';
import { workspaceCalendar } from '../../store/calendars.ts';
import type { Writer } from '../../store/database.ts';
import { findCreator } from './creators.ts';

/** A creator's follower count, kept once a day. */
export function createMetricsRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  freshState: FreshState;
}) {
  const { db, clock } = deps;

  return { report, reportInternally } satisfies Record<string, RequestHandler>;

  /** The last count of a day wins. Nothing is stored without a count or for another agency's creator. */
  function upsertCreatorMetrics(creatorId: number | null, agencyId: number, followersCount: number) {
    // NaN fails `> 0` as well, so it is refused along with zero and negative counts.
    if (creatorId === null || !(followersCount > 0) || !findCreator(db, creatorId, agencyId)) {
      refuse(404, 'Creator not found');
    }
    const now = clock.now();
    // The day comes from the agency's calendar, not from the date part of `now`.
    const day = workspaceCalendar(db, agencyId).dayOf(clock.millis());
    // One transaction keeps the day's row and the creator's current count from disagreeing if a
    // write fails.
    db.transaction(() => {
      db.run(
        `INSERT INTO creator_metrics (creator_id, day, followers_count, captured_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (creator_id, day) DO UPDATE SET
           followers_count = excluded.followers_count, captured_at = excluded.captured_at`,
        [creatorId, day, followersCount, now],
      );
      db.run('UPDATE creators SET followers_count = ?, updated_at = ? WHERE id = ?', [
        followersCount,
        now,
        creatorId,
      ]);
    });
    // Emitted after the transaction, so a failed write announces nothing.
    deps.freshState.emitState({ agencyId, creatorId, isRealtime: true });
    return { ok: true, creatorId, followersCount, day };
  }

  function readUpload(raw: unknown) {
    const body = recordOf(raw);
    // A count of 0.4 rounds to 0 here, which neither route stores.
    return {
      creatorId: body.creatorId,
      agencyId: body.agencyId,
      followersCount: Math.round(toNumber(body.followersCount)),
    };
  }

  /** The count that the app window sees in the creator's page. */
  function report(request: Request, response: Response): void {
    const auth = signedIn(request);
    const { creatorId, followersCount } = readUpload(request.body);
    if (!creatorId) refuse(400, 'creatorId is required');
    const id = toNullableInt(creatorId);
    // An unreadable id and an inaccessible creator get the same answer, so the reply doesn't tell
    // them apart.
    if (id === null || !deps.scope.canAccessCreator(auth, id)) refuse(404, 'Creator not found');
    response.json(upsertCreatorMetrics(id, auth.agency.id, followersCount));
  }

  /** The count that the sync engine reads in the background, for a creator of any agency. */
  function reportInternally(request: Request, response: Response): void {
    const { creatorId, agencyId, followersCount } = readUpload(request.body);
    if (!creatorId || followersCount === 0) refuse(400, 'creatorId and followersCount are required');
    const id = toNullableInt(creatorId);
    // No member is signed in here, so the agency is taken from the creator's row. A null id
    // matches no row.
    const owner = db.value<number>('SELECT agency_id FROM creators WHERE id = ?', [id]);
    // `agencyId` is optional, but if sent it must agree: a creator of agency 3 sent with agency 4
    // is refused.
    if (owner === undefined || (agencyId && toNullableInt(agencyId) !== owner)) {
      refuse(404, 'Creator not found');
    }
    response.json(upsertCreatorMetrics(id, owner, followersCount));
  }
}
