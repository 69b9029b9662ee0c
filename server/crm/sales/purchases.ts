import type { Request, RequestHandler, Response } from 'express';
import { refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { type JsonObject, parseJsonArray, recordOf, toNullableInt, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { EventIntake } from './events.ts';
import { knownBuyer } from './known-buyer.ts';
import { isKnownSale } from './purchases-twin.ts';
import { readToldTips } from './told-tips.ts';

/** Purchases and tips that the desktop shell has seen. Nobody else may report money. */
export function createPurchaseRoutes(deps: {
  db: Reader;
  intake: EventIntake;
  workspaceSync: WorkspaceSync;
}) {
  const { db, intake } = deps;

  return { report, reportToldTips, tellKnownSales, refuseFromWindow } satisfies Record<
    string,
    RequestHandler
  >;

  function readCreator(body: JsonObject): { creatorId: number; agencyId: number } {
    const creatorId = toNullableInt(body.creatorId);
    const agencyId = db.value<number>('SELECT agency_id FROM creators WHERE id = ?', [creatorId]);
    if (creatorId === null || agencyId === undefined) refuse(404, 'Creator not found');
    return { creatorId, agencyId };
  }

  function report(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = readCreator(body);
    const fan = recordOf(body.fan);
    if (!toText(fan.platformFanId) || toNullableInt(body.amountCents) === null) {
      refuse(400, 'Verified fan identity and amount are required');
    }
    const result = intake.registerEvent(
      {
        ...body,
        creator: undefined,
        creatorId,
        fan: knownBuyer(db, creatorId, fan, body),
      },
      agencyId,
    );
    // The shell's call names no agency, so the save that follows every other change doesn't follow this one.
    deps.workspaceSync.queueDesktopStateSync(agencyId);
    response.json(result);
  }

  /** All that Fansly's ledger tells of a fan's tips, whether they are booked or not. */
  function reportToldTips(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = readCreator(body);
    const fan = recordOf(body.fan);
    if (!/^\d+$/.test(toText(fan.platformFanId))) refuse(400, 'Verified fan identity is required');
    const changes = intake.registerToldTips({ creatorId, fan, tips: readToldTips(body.tips) }, agencyId);
    if (changes > 0) deps.workspaceSync.queueDesktopStateSync(agencyId);
    response.json({ ok: true, changes });
  }

  /** Which of the sales that Fansly lists are booked. */
  function tellKnownSales(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId } = readCreator(body);
    const hashes = parseJsonArray(body.hashes).map(toText).filter(Boolean).slice(0, 500);
    response.json({ known: hashes.filter((sourceHash) => isKnownSale(db, creatorId, sourceHash)) });
  }

  function refuseFromWindow(): void {
    refuse(403, "Economic events are accepted only from Dovra's verified platform pipeline.", {
      code: 'trusted_ingest_required',
    });
  }
}
