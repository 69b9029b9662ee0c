import type { RevenueGoalProgress } from '../../../shared/dashboard.ts';
import { readTypedCents } from '../../shell/typed-amount.ts';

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

/** The typed amount in cents; NaN when it is no amount. */
export const targetCents = (text: string): number => readTypedCents(text) || NaN;
