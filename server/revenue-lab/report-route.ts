import type { RequestHandler } from 'express';
import { signedIn } from '../auth/context.ts';
import { type AccessScope, requestedScope } from '../auth/scope.ts';
import type { Clock } from '../base/clock.ts';
import { queryText } from '../base/list-page.ts';
import { inSlices } from '../base/slices.ts';
import { toNumber } from '../base/values.ts';
import type { Store } from '../store/database.ts';
import { buildReport } from './report.ts';
import { readPeriod } from './rows.ts';

/** The report of a scope and a number of days up to now. */
export function createReportRoute(deps: {
  db: Pick<Store, 'freeze'>;
  clock: Clock;
  scope: AccessScope;
}): RequestHandler {
  return async (request, response) => {
    const scope = requestedScope(deps.scope, request);
    const days = Math.min(365, Math.max(7, Math.trunc(toNumber(queryText(request.query.days), 30))));
    const now = deps.clock.millis();
    const agencyId = signedIn(request).agency.id;
    // A year of a big agency takes a while. Others get their turn meanwhile, and what they change stays out of it.
    const db = deps.db.freeze();
    try {
      const rows = await inSlices(readPeriod(db, agencyId, scope, now - days * 86_400_000));
      response.json(await inSlices(buildReport(rows, days, now)));
    } finally {
      db.close();
    }
  };
}
