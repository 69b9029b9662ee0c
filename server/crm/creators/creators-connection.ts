/*
 * Gives the desktop shell the creators whose income it should sync, and records when it reports
 * that a creator's session works. Neither route looks at a signed-in agency; the creator's own row
 * supplies it. The agency's placeholder creator is left out of both.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { recordOf, toNullableInt, toText } from '../../base/values.ts';
import { workspaceCalendar } from '../../store/calendars.ts';
import type { Writer } from '../../store/database.ts';
import { toldPeriodsOf } from '../revenue/told-days.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import type { CreatorRow } from '../../store/rows.ts';

/** What the desktop shell asks and tells across agencies: whose income to sync, and whose Fansly session works. */
export function createCreatorConnectionRoutes(deps: { db: Writer; clock: Clock; freshState: FreshState }) {
  const { db, clock } = deps;

  return { syncList, confirm } satisfies Record<string, RequestHandler>;

  function syncList(_request: Request, response: Response): void {
    // Missing visibility counts as visible. Sorting by `julianday` compares moments rather than
    // text, and the id settles ties.
    const creators = db.all<{ id: number; agency_id: number }>(
      `SELECT c.id, c.agency_id, c.platform, c.platform_creator_id, c.handle, c.account_id, c.display_name,
         c.connection_status, c.connection_source, c.is_visible, a.session_namespace AS agency_session_namespace
       FROM creators c JOIN agencies a ON a.id = c.agency_id
       WHERE c.platform = 'fansly' AND c.platform_creator_id <> ?
         AND COALESCE(c.status, 'active') <> 'inactive' AND COALESCE(c.is_visible, 1) = 1
       ORDER BY julianday(c.updated_at) DESC, c.id DESC`,
      [PLACEHOLDER_CREATOR_ID],
    );
    // Each creator carries her agency's time zone and the periods already told, both looked up per
    // creator.
    response.json({
      creators: creators.map((creator) => ({
        ...creator,
        time_zone: workspaceCalendar(db, creator.agency_id).timeZone,
        told_periods: toldPeriodsOf(db, creator.id),
      })),
    });
  }

  function confirm(request: Request, response: Response): void {
    const source = toText(recordOf(request.body).source) || 'desktop-webview';
    // Read once, so both columns and the answer carry the same instant.
    const lastSyncAt = clock.now();
    // The conditions and the write are one statement: when no row qualifies, nothing is changed,
    // nothing is returned and the request ends in a 404. No separate check could go stale in
    // between.
    const creator =
      db.get<CreatorRow>(
        `UPDATE creators SET connection_status = 'connected', connection_source = @source,
           last_sync_at = @lastSyncAt, updated_at = @lastSyncAt
         WHERE id = @id AND platform = 'fansly' AND platform_creator_id <> @placeholder AND status = 'active'
         RETURNING *`,
        {
          id: toNullableInt(request.params.id),
          source: source.trim().slice(0, 40),
          lastSyncAt,
          placeholder: PLACEHOLDER_CREATOR_ID,
        },
      ) ?? refuse(404, 'Active creator not found');
    deps.freshState.emitState({ agencyId: creator.agency_id, creatorId: creator.id, isRealtime: true });
    response.json({ ok: true, creatorId: creator.id, connectionStatus: 'connected', lastSyncAt });
  }
}
