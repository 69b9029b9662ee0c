/*
 * Stores and deletes revenue goals through two Express handlers, and measures how far a goal has
 * come. A goal belongs to an agency and either to one creator or, with a null creator id, to the
 * agency as a whole. Saving checks the input first, then changes the goal and writes the audit
 * entry in one transaction, and only afterwards measures progress and announces the change. The
 * progress function is also used on its own by the dashboard, and picks its goal with the same
 * lookup as saving does.
 */
import type { Request, Response } from 'express';
import { daysBetween, isDay } from '../../shared/calendar.ts';
import type { RevenueGoalProgress } from '../../shared/dashboard.ts';
import type { Audit } from '../auth/audit.ts';
import { signedIn } from '../auth/context.ts';
import type { Scope } from '../auth/scope.ts';
import type { Clock } from '../base/clock.ts';
import { refuse } from '../base/errors.ts';
import type { FreshState } from '../base/ports.ts';
import { recordOf, toNullableInt, toNumber, toText } from '../base/values.ts';
import { workspaceCalendar } from '../store/calendars.ts';
import type { Reader, Writer } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';
import { idList, scopeCreators } from './scope-creators.ts';

/** Saving and removing the revenue target of the agency or of one creator. The dashboard carries its progress. */
export function createRevenueGoalRoutes(deps: {
  db: Writer;
  clock: Clock;
  audit: Audit;
  /**
   * Told of a change only after the transaction is done, so whoever reads in response finds the
   * new state.
   */
  freshState: FreshState;
}) {
  const { db, clock } = deps;

  return { save, remove };

  function save(request: Request, response: Response): void {
    const agencyId = signedIn(request).agency.id;
    // Refuses bad input before the transaction begins, so nothing has been written by then.
    const goal = readGoal(request, db, agencyId);
    // Lookup, write and audit entry belong together: a goal is not stored without its audit entry.
    db.transaction(() => {
      // The same row that revenueGoalForScope would show, so an update always changes the visible
      // goal.
      const existing = newestGoal(db, agencyId, goal.creatorId);
      const values = { ...goal, agencyId, now: clock.now() };
      if (existing) {
        // The creator and created_at stay as they are, since the row was found by that very
        // creator.
        db.run(
          `UPDATE revenue_goals SET target_cents = @targetCents, currency = @currency, start_day = @startDay,
             target_day = @targetDay, updated_at = @now WHERE id = @id`,
          { ...values, id: existing.id },
        );
      } else {
        db.run(
          `INSERT INTO revenue_goals
             (agency_id, creator_id, target_cents, currency, start_day, target_day, created_at, updated_at)
           VALUES (@agencyId, @creatorId, @targetCents, @currency, @startDay, @targetDay, @now, @now)`,
          values,
        );
      }
      const { creatorId, targetCents, startDay, targetDay } = goal;
      deps.audit(request, 'revenue_goal.upsert', { creatorId, targetCents, startDay, targetDay });
    });
    // Turns the creator id back into a scope: 7 becomes '7' and null becomes 'all', which has to
    // come out of toNullableInt as null to find the agency's goal.
    const progress = revenueGoalForScope(db, clock, String(goal.creatorId ?? 'all'), agencyId);
    deps.freshState.emitState({ agencyId, creatorId: goal.creatorId });
    response.json({ ok: true, goal: progress });
  }

  function remove(request: Request, response: Response): void {
    const agencyId = signedIn(request).agency.id;
    const creatorId = requestedCreator(recordOf(request.body).creatorId);
    const deleted = db.transaction(() => {
      // IS is needed because = never matches NULL, and the agency's own goal has a NULL creator.
      // This deletes all matching rows, not just the newest. With none, deleted is 0 and the
      // request still succeeds.
      const { changes } = db.run('DELETE FROM revenue_goals WHERE agency_id = ? AND creator_id IS ?', [
        agencyId,
        creatorId,
      ]);
      deps.audit(request, 'revenue_goal.deleted', { creatorId });
      return changes;
    });
    deps.freshState.emitState({ agencyId, creatorId });
    response.json({ ok: true, deleted });
  }
}

/** The goal's creator, null for the whole agency. Anything else than an id is refused, so that it never means "all". */
function requestedCreator(value: unknown): number | null {
  if (value === undefined || value === null || value === '' || value === 'all') return null;
  return toNullableInt(value) ?? refuse(400, 'Invalid creator');
}

function readGoal(request: Request, db: Reader, agencyId: number) {
  const body = recordOf(request.body);
  // Rounded before the check, so 0.4 becomes 0 and is refused.
  const targetCents = Math.round(toNumber(body.targetCents));
  // Cut to ten characters, so a full timestamp is accepted and only its day kept.
  const startDay = toText(body.startDay).slice(0, 10);
  const targetDay = toText(body.targetDay).slice(0, 10);
  // Fixed places for year, month and day make text order the same as day order. The comparison of
  // the two days below and the SQL range in revenueGoalForScope depend on it.
  const hasForm = (day: string) => /^\d{4}-\d\d-\d\d$/.test(day);

  // Written as a negation so that NaN is refused too; a test for <= 0 would let it through.
  if (!(targetCents > 0)) refuse(400, 'A positive target amount is required');
  // A goal may start and end on the same day.
  if (!hasForm(startDay) || !hasForm(targetDay) || targetDay < startDay)
    refuse(400, 'Choose a valid start and target date');
  const creatorId = requestedCreator(body.creatorId);
  if (creatorId !== null) {
    // The agency is part of the condition, so an id from another agency counts as not found, and
    // so does the placeholder creator.
    const known = db.value(
      'SELECT 1 FROM creators WHERE id = ? AND agency_id = ? AND platform_creator_id <> ?',
      [creatorId, agencyId, PLACEHOLDER_CREATOR_ID],
    );
    if (!known) refuse(404, 'Creator not found');
  }
  return {
    creatorId,
    targetCents,
    startDay,
    targetDay,
    currency: toText(body.currency).toUpperCase().slice(0, 3) || 'USD',
  };
}

/**
 * A row as stored. A null creator_id marks the agency's goal, and both days are text.
 */
interface GoalRow {
  id: number;
  creator_id: number | null;
  target_cents: number;
  currency: string;
  start_day: string;
  target_day: string;
}

/**
 * IS compares numbers as usual and also matches null with null. The higher id decides between rows
 * updated at the same moment.
 */
const newestGoal = (db: Reader, agencyId: number, creatorId: number | null) =>
  db.get<GoalRow>(
    'SELECT * FROM revenue_goals WHERE agency_id = ? AND creator_id IS ? ORDER BY updated_at DESC, id DESC LIMIT 1',
    [agencyId, creatorId],
  );

/** How far a scope's goal is, or null without one. A creator's scope never falls back to the agency's goal. */
export function revenueGoalForScope(
  db: Reader,
  clock: Clock,
  scope: Scope,
  agencyId: number,
): RevenueGoalProgress | null {
  const creatorId = toNullableInt(scope);
  const goal = newestGoal(db, agencyId, creatorId);
  if (!goal) return null;

  const today = workspaceCalendar(db, agencyId).dayOf(clock.millis());
  const target = goal.target_cents;
  // Both ends are included, and the window stops at the target day or today, whichever comes
  // first. Revenue after the deadline therefore doesn't count, and a goal that starts in the
  // future has 0.
  const current = db.value<number>(
    `SELECT COALESCE(SUM(total_cents), 0) FROM daily_stats
     WHERE creator_id IN (SELECT value FROM json_each(@creators)) AND day >= @from AND day <= @to`,
    {
      creators: idList(scopeCreators(db, scope, agencyId)),
      from: goal.start_day,
      to: goal.target_day < today ? goal.target_day : today,
    },
  )!;
  const creator =
    goal.creator_id === null
      ? undefined
      : db.get<{ display_name: string | null; handle: string | null }>(
          'SELECT display_name, handle FROM creators WHERE id = ?',
          [goal.creator_id],
        );
  // The percentage has one decimal and is capped at 100: 10000 of 30000 cents gives 33.3.
  // Completion compares the cents themselves, so 9996 of 10000 rounds to 100 percent yet is not
  // complete. A goal expires the day after its target day, and only if it was not reached.
  return {
    id: goal.id,
    creator_id: goal.creator_id,
    creator_name: creator?.display_name ?? null,
    creator_handle: creator?.handle ?? null,
    target_cents: target,
    current_cents: current,
    remaining_cents: Math.max(0, target - current),
    progress_percent: target > 0 ? Math.min(100, Math.round((current / target) * 1000) / 10) : 0,
    is_complete: target > 0 && current >= target,
    is_expired: today > goal.target_day && current < target,
    days_remaining: isDay(goal.target_day) ? Math.max(0, daysBetween(today, goal.target_day)) : 0,
    currency: goal.currency || 'USD',
    start_day: goal.start_day,
    target_day: goal.target_day,
  };
}
