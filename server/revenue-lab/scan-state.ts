/*
 * Records scan progress sent by the desktop shell, one row per creator. A request is matched to a
 * creator, its values are brought into range, and the database merges them with what is stored.
 */
import type { RequestHandler } from 'express';
import { type Clock, readInstant } from '../base/clock.ts';
import { refuse } from '../base/errors.ts';
import { recordOf, toNullableInt, toNumber } from '../base/values.ts';
import type { Writer } from '../store/database.ts';

/**
 * How far the desktop shell has read a creator's purchase history on Fansly. Progress never goes back, so that a late
 * or repeated report does no harm.
 */
export function createScanStateRoute(deps: {
  db: Pick<Writer, 'get' | 'run'>;
  clock: Clock;
}): RequestHandler {
  const { db, clock } = deps;
  return (request, response) => {
    const body = recordOf(request.body);
    // An unreadable id becomes null, which matches no row and so ends in the 404.
    const creator = db.get<{ id: number; agency_id: number }>(
      'SELECT id, agency_id FROM creators WHERE id = ?',
      [toNullableInt(body.creatorId)],
    );
    if (!creator) refuse(404, 'Creator not found');
    const state = {
      creatorId: creator.id,
      nextGroupOffset: wholeCount(body.nextGroupOffset),
      groupsScanned: wholeCount(body.groupsScanned),
      historyComplete: body.historyComplete === true,
      scannedAt: readInstant(body.scannedAt, clock.now()),
    };
    // The larger value wins for each progress column, so a stored 300 survives a report of 100.
    // Only the time is overwritten by whichever report came last.
    db.run(
      `INSERT INTO revenue_lab_scans (creator_id, next_group_offset, groups_scanned, history_complete, last_scanned_at)
       VALUES (@creatorId, @nextGroupOffset, @groupsScanned, @historyComplete, @scannedAt)
       ON CONFLICT (creator_id) DO UPDATE SET
         next_group_offset = MAX(next_group_offset, excluded.next_group_offset),
         groups_scanned = MAX(groups_scanned, excluded.groups_scanned),
         history_complete = MAX(history_complete, excluded.history_complete),
         last_scanned_at = excluded.last_scanned_at`,
      state,
    );
    response.json({ ok: true, agencyId: creator.agency_id, ...state });
  };
}

/**
 * Cuts fractions and negatives: 12.9 becomes 12 and -5 becomes 0.
 */
const wholeCount = (value: unknown): number => Math.max(0, Math.trunc(toNumber(value)));
