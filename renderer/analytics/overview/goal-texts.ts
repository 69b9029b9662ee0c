import type { RevenueGoalProgress } from '../../../shared/dashboard.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';

type Say = Texts['say'];

export function useScopeName(goal: RevenueGoalProgress | null, scope: string): string {
  const { say } = useTexts();
  if (scope === 'all') return say('All models', 'Alla modeller');
  return goal?.creator_name || say('Selected model', 'Vald modell');
}

export function headline(goal: RevenueGoalProgress | null, mayChange: boolean, say: Say): string {
  if (!goal && !mayChange) return say('No revenue goal yet.', 'Inget intäktsmål ännu.');
  if (!goal) return say('Give revenue a clear target.', 'Ge intäkten ett tydligt mål.');
  return goal.is_complete
    ? say('Goal reached.', 'Målet är nått.')
    : say('On your way to the goal.', 'På väg mot ditt mål.');
}

export function summary(
  goal: RevenueGoalProgress | null,
  scopeName: string,
  mayChange: boolean,
  say: Say,
): string {
  if (!goal) {
    const name = scopeName.toLowerCase();
    if (!mayChange) {
      return say(
        `The owner of the workspace can set one for ${name}.`,
        `Arbetsytans ägare kan sätta ett för ${name}.`,
      );
    }
    return say(
      `Set a date and amount for ${name}. Dovra fills it automatically as revenue syncs.`,
      `Sätt ett datum och ett belopp för ${name}. Dovra fyller på automatiskt när intäkten synkar.`,
    );
  }
  const target = formatCents(goal.target_cents, goal.currency);
  const remaining = formatCents(goal.remaining_cents, goal.currency);
  return goal.is_complete
    ? say(`You reached ${target} for ${scopeName}.`, `Du har nått ${target} för ${scopeName}.`)
    : say(`${remaining} left of ${target}.`, `${remaining} kvar till ${target}.`);
}

export function timeLeft({ is_complete, days_remaining }: RevenueGoalProgress, say: Say): string {
  if (is_complete) return say('Complete', 'Klart');
  return days_remaining === 0
    ? say('Final day', 'Sista dagen')
    : say(`${days_remaining} days left`, `${days_remaining} dagar kvar`);
}
