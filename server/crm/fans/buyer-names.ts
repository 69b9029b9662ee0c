import type { Request, RequestHandler, Response } from 'express';
import type { Clock } from '../../base/clock.ts';
import type { FreshState, WorkspaceSync } from '../../base/ports.ts';
import { parseJsonArray, recordOf, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import { requireReportedCreator } from '../creators/creators-access.ts';
import { upsertFan } from './fans.ts';

/** A sale is booked with its buyer's account alone. The desktop shell finds out afterwards what they are called. */
export function createBuyerNameRoutes(deps: {
  db: Writer;
  clock: Clock;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
}) {
  const { db, clock } = deps;

  return { listNameless, report } satisfies Record<string, RequestHandler>;

  /** Those who have spent most come first. The "+" keeps SQLite from going through all fans by their spend. */
  function namelessAccounts(creatorId: number): string[] {
    return db
      .all<{ id: string }>(
        `SELECT platform_fan_id AS id FROM fans
         WHERE creator_id = ? AND platform = 'fansly' AND handle IS NULL AND display_name IS NULL
           AND platform_fan_id NOT GLOB '*[^0-9]*'
         ORDER BY +total_spend_cents DESC`,
        [creatorId],
      )
      .map(({ id }) => id);
  }

  function listNameless(request: Request, response: Response): void {
    const { creatorId } = requireReportedCreator(db, recordOf(request.body));
    response.json({ accountIds: namelessAccounts(creatorId) });
  }

  /** Makes no fan, and changes no name that is known by now. */
  function report(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = requireReportedCreator(db, body);
    const nameless = new Set(namelessAccounts(creatorId));
    const profiles = parseJsonArray(body.fans)
      .map(recordOf)
      .filter(({ platformFanId }) => nameless.has(toText(platformFanId)));
    const fans = db.transaction(() =>
      profiles.map(({ platformFanId, handle, displayName, avatarUrl }) =>
        upsertFan(db, { platformFanId, handle, displayName, avatarUrl }, creatorId, clock.now()),
      ),
    );
    if (fans.length > 0) {
      deps.freshState.emitState({ agencyId, creatorId });
      deps.workspaceSync.queueDesktopStateSync(agencyId);
    }
    response.json({ ok: true });
  }
}
