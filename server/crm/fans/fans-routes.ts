/*
 * Takes a fan's profile from a request, stores it under a creator the member may work with,
 * announces the change and answers with the stored details. The creator is settled before anything
 * about the fan is written.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import type { FreshState } from '../../base/ports.ts';
import { recordOf } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import { requireNamedCreator } from '../creators/creators-access.ts';
import { fanDetails } from './fan-reads.ts';
import { upsertFan } from './fans.ts';

/** Stores the fan that a Fansly page shows and answers what is known of them. */
export function createFanRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  freshState: FreshState;
}) {
  const { db, clock } = deps;

  return { identify } satisfies Record<string, RequestHandler>;

  function identify(request: Request, response: Response): void {
    const agencyId = signedIn(request).agency.id;
    const body = recordOf(request.body);
    const creator = requireNamedCreator(deps, request, body);
    // One transaction keeps everything that upsertFan writes together. The announcement and the
    // answer come after it, so both refer to a fan that is already committed.
    const fan = db.transaction(() => upsertFan(db, body, creator.id, clock.now()));
    deps.freshState.emitState({ agencyId, fanId: fan.id, creatorId: creator.id });
    response.json(fanDetails(db, fan.id, agencyId));
  }
}
