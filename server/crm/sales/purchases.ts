import type { Request, RequestHandler, Response } from 'express';
import { refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { recordOf, toNullableInt, toNumber, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { EventIntake } from './events.ts';
import { knownBuyer } from './known-buyer.ts';

/** Purchases and tips that the desktop shell has seen. Nobody else may report money. */
export function createPurchaseRoutes(deps: {
  db: Reader;
  intake: EventIntake;
  workspaceSync: WorkspaceSync;
}) {
  const { db, intake } = deps;

  return { report, refuseFromWindow } satisfies Record<string, RequestHandler>;

  function report(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const creatorId = toNullableInt(body.creatorId);
    const agencyId = db.value<number>('SELECT agency_id FROM creators WHERE id = ?', [creatorId]);
    if (creatorId === null || agencyId === undefined) refuse(404, 'Creator not found');
    const fan = recordOf(body.fan);
    if (!toText(fan.platformFanId) || toNullableInt(body.amountCents) === null) {
      refuse(400, 'Verified fan identity and amount are required');
    }
    const result = intake.registerEvent(
      {
        ...body,
        creator: undefined,
        creatorId,
        fan: knownBuyer(db, creatorId, fan, toNumber(body.amountCents)),
      },
      agencyId,
    );
    // The shell's call names no agency, so the save that follows every other change doesn't follow this one.
    deps.workspaceSync.queueDesktopStateSync(agencyId);
    response.json(result);
  }

  function refuseFromWindow(): void {
    refuse(403, "Economic events are accepted only from Dovra's verified platform pipeline.", {
      code: 'trusted_ingest_required',
    });
  }
}
