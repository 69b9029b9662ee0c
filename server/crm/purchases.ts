/*
 * Takes in reported income events and hands them to the event intake. The report handler settles
 * whose event it is, from the creator's row and the fan's known records, before it registers the
 * event and queues a cloud sync for that agency. The other handler refuses every request with 403.
 */
import type { RequestHandler } from 'express';
import type { Clock } from '../base/clock.ts';
import { refuse } from '../base/errors.ts';
import type { FreshState, WorkspaceSync } from '../base/ports.ts';
import { type JsonObject, isRecord, toNullableInt, toText } from '../base/values.ts';
import { FAN_HANDLE_KEY } from '../store/crm-tables.ts';
import type { Reader, Writer } from '../store/database.ts';
import { createEventIntake } from './events.ts';

/** Purchases and tips that the desktop shell has seen. Nobody else may report money. */
export function createPurchaseRoutes(deps: {
  db: Writer;
  clock: Clock;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
}) {
  const { db, workspaceSync } = deps;
  const intake = createEventIntake(deps);

  const report: RequestHandler = (request, response) => {
    const body = isRecord(request.body) ? request.body : {};
    const creatorId = toNullableInt(body.creatorId);
    // The agency is read from the creator's row, never from the body, so an event can't be booked
    // to an agency that the creator doesn't belong to.
    const agencyId = db.value<number>('SELECT agency_id FROM creators WHERE id = ?', [creatorId]);
    if (creatorId === null || agencyId === undefined) refuse(404, 'Creator not found');
    const fan = isRecord(body.fan) ? body.fan : {};
    const amountCents = toNullableInt(body.amountCents);
    if (!toText(fan.platformFanId) || amountCents === null) {
      refuse(400, 'Verified fan identity and amount are required');
    }
    const { creator: _, ...event } = body;
    // The checked values come after the spread and so replace whatever the body holds under the
    // same names.
    const result = intake.registerEvent(
      { ...event, creatorId, amountCents, fan: withKnownIdentity(db, creatorId, fan) },
      agencyId,
    );
    workspaceSync.queueAgencyCloudSync(agencyId);
    response.json(result);
  };

  const refuseFromWindow: RequestHandler = () =>
    refuse(403, "Economic events are accepted only from Dovra's verified platform pipeline.", {
      code: 'trusted_ingest_required',
    });

  return { report, refuseFromWindow } satisfies Record<string, RequestHandler>;
}

/** A buyer named only by handle is the one fan who is known under an account id and has that handle. */
function withKnownIdentity(db: Reader, creatorId: number, fan: JsonObject): JsonObject {
  const handle = toText(fan.handle).replace(/^@/, '').trim().toLowerCase();
  if (!handle || !toText(fan.platformFanId).startsWith('handle:')) return fan;
  // Two rows are enough to tell a single match from an ambiguous one.
  const namesakes = db.all<{ platform_fan_id: string }>(
    `SELECT platform_fan_id FROM fans
     WHERE creator_id = ? AND ${FAN_HANDLE_KEY} = ? AND platform_fan_id NOT LIKE 'handle:%' LIMIT 2`,
    [creatorId, handle],
  );
  // With no match or with two, the fan stays under the handle, as choosing between two people
  // would be a guess.
  return namesakes.length === 1 ? { ...fan, platformFanId: namesakes[0]!.platform_fan_id } : fan;
}
