import type { RevenueGoalProgress } from '../../../shared/dashboard.ts';

export interface GoalForm {
  target: string;
  startDay: string;
  targetDay: string;
}

/** A goal as it stands in the form; without one, this month up to today. */
export const goalForm = (goal: RevenueGoalProgress | null, today: string): GoalForm => ({
  target: goal?.target_cents ? (goal.target_cents / 100).toFixed(2) : '',
  startDay: goal?.start_day ?? `${today.slice(0, 7)}-01`,
  targetDay: goal?.target_day ?? today,
});

/** The typed amount in cents; a comma is as good as a point. NaN when it is no amount. */
export function targetCents(text: string): number {
  const cents = Math.round(Number(text.trim().replace(',', '.')) * 100);
  return cents > 0 && Number.isFinite(cents) ? cents : NaN;
}
