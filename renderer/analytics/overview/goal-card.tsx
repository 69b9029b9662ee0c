import { Button } from '@mantine/core';
import { useState, type FormEvent } from 'react';
import type { RevenueGoalProgress } from '../../../shared/dashboard.ts';
import { formatDayLabel } from '../../shell/calendar.ts';
import { act, messageOf } from '../../shell/data/service.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { isOwner } from '../../shell/state/session.ts';
import { useAppWindow, useAuth, useToday } from '../../shell/window-context.tsx';
import { IconTrash } from '../../shell/ui/icons.ts';
import { DateField } from '../../shell/ui/fields.tsx';
import { Question } from '../../shell/ui/modal.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import styles from './goal-card.module.css';
import { goalForm, targetCents, type GoalForm } from './goal-form.ts';
import { useScopeName, headline, summary, timeLeft } from './goal-texts.ts';

interface RevenueGoalCardProps {
  goal: RevenueGoalProgress | null;
  scope: string;
  /** Gets the saved goal, or null once it is removed. */
  onChange: (goal: RevenueGoalProgress | null) => void;
}

/** The scope's revenue goal as a filling glass, and the form that sets it. */
export function RevenueGoalCard(props: RevenueGoalCardProps) {
  const { goal, scope } = props;
  // Another goal or scope starts with a form of its own.
  const key = [scope, goal?.id, goal?.start_day, goal?.target_day, goal?.target_cents].join();
  return <GoalCard key={key} {...props} />;
}

function GoalCard({ goal, scope, onChange }: RevenueGoalCardProps) {
  const { say, language } = useTexts();
  const { service } = useAppWindow();
  const mayChange = isOwner(useAuth().agency);
  const [editing, setEditing] = useState(false);
  const [leaving, setLeaving] = useState(false);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const today = useToday();
  const [typed, setForm] = useState<Partial<GoalForm>>({});
  // What nobody has touched goes on with the day.
  const form = { ...goalForm(goal, today), ...typed };
  const scopeName = useScopeName(goal, scope);

  async function save(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    const cents = targetCents(form.target);
    if (Number.isNaN(cents)) {
      setError(say('Enter a valid target amount.', 'Skriv in ett giltigt målvärde.'));
      return;
    }
    const isValid = event.currentTarget.checkValidity();
    if (!isValid || !form.startDay || !form.targetDay || form.targetDay < form.startDay) {
      setError(
        say('The target date must be after the start date.', 'Måldatumet måste vara efter startdatumet.'),
      );
      return;
    }
    setSaving(true);
    setError('');
    try {
      const { startDay, targetDay } = form;
      const body = { creatorId: scope, targetCents: cents, startDay, targetDay, currency: 'USD' };
      const answer = await act<{ goal: RevenueGoalProgress }>(
        service,
        '/api/revenue-goals',
        { method: 'POST', body },
        'Unable to save goal',
      );
      setEditing(false);
      onChange(answer.goal);
    } catch (failure) {
      setError(messageOf(failure, say('Could not save goal.', 'Kunde inte spara målet.')));
    }
    setSaving(false);
  }

  async function remove() {
    const options = { method: 'DELETE', body: { creatorId: scope } } as const;
    await act(service, '/api/revenue-goals', options, 'Unable to remove goal');
    onChange(null);
  }

  return (
    <Panel className={styles.card}>
      <div className={styles.text}>
        <small className={styles.eyebrow}>{say('REVENUE GOAL', 'INTÄKTSMÅL')}</small>
        <h2>{headline(goal, mayChange, say)}</h2>
        <p>{summary(goal, scopeName, mayChange, say)}</p>
        {goal && (
          <p className={styles.notes}>
            <span>
              {say('Target date', 'Måldatum')} {formatDayLabel(goal.target_day, language)}
            </span>
            <span>{timeLeft(goal, say)}</span>
          </p>
        )}
      </div>
      <Glass goal={goal} />
      {editing && mayChange ? (
        <form className={styles.form} onSubmit={(event) => void save(event)} noValidate>
          <label className={styles.target}>
            {say('Target amount', 'Målbelopp')}
            <span>
              $
              <input
                inputMode="decimal"
                placeholder="5000"
                autoFocus
                value={form.target}
                onChange={(event) => setForm({ ...typed, target: event.target.value })}
              />
            </span>
          </label>
          <DateField
            label={say('Start date', 'Från datum')}
            value={form.startDay}
            onChange={(startDay) => setForm({ ...typed, startDay })}
          />
          <DateField
            label={say('Reach by', 'Uppnå senast')}
            min={form.startDay}
            value={form.targetDay}
            onChange={(targetDay) => setForm({ ...typed, targetDay })}
          />
          {error && <Failure>{error}</Failure>}
          <div className={styles.actions}>
            <Button size="xs" variant="default" disabled={saving} onClick={() => setEditing(false)}>
              {say('Cancel', 'Avbryt')}
            </Button>
            <WorkButton size="xs" type="submit" busy={saving}>
              {saving ? say('Saving...', 'Sparar...') : say('Save goal', 'Spara mål')}
            </WorkButton>
          </div>
        </form>
      ) : (
        <div className={styles.state}>
          {goal && (
            <dl>
              <dt>{say('Synced', 'Synkat')}</dt>
              <dd>{formatCents(goal.current_cents, goal.currency)}</dd>
              <dt>{say('Goal', 'Mål')}</dt>
              <dd>{formatCents(goal.target_cents, goal.currency)}</dd>
            </dl>
          )}
          {mayChange && (
            <div className={styles.actions}>
              <Button size="xs" variant={goal ? 'default' : 'filled'} onClick={() => setEditing(true)}>
                {goal ? say('Edit goal', 'Ändra mål') : say('Create goal', 'Skapa mål')}
              </Button>
              {goal && (
                <Button
                  size="xs"
                  variant="subtle"
                  color="danger"
                  title={say('Remove goal', 'Ta bort mål')}
                  aria-label={say('Remove goal', 'Ta bort mål')}
                  onClick={() => setLeaving(true)}
                >
                  <IconTrash size={15} aria-hidden="true" />
                </Button>
              )}
            </div>
          )}
        </div>
      )}
      {goal && leaving && (
        <Question
          title={say('Remove this revenue goal?', 'Ta bort det här intäktsmålet?')}
          answer={say('Remove goal', 'Ta bort mål')}
          onAnswer={remove}
          onClose={() => setLeaving(false)}
        >
          <b>{formatCents(goal.target_cents, goal.currency)}</b> · {scopeName} ·{' '}
          {formatDayLabel(goal.target_day, language)}
        </Question>
      )}
    </Panel>
  );
}

const Failure = ({ children }: { children: string }) => (
  <p className={styles.error} role="alert">
    {children}
  </p>
);

function Glass({ goal }: { goal: RevenueGoalProgress | null }) {
  const { say } = useTexts();
  const fill = Math.min(100, Math.max(0, goal?.progress_percent ?? 0));
  return (
    <div className={styles.glass} role="img" aria-label={goal ? `${fill}%` : say('set goal', 'sätt mål')}>
      <i style={{ height: `${fill}%` }} />
      <strong>{goal ? `${fill}%` : '?'}</strong>
      <small>{goal ? say('complete', 'uppnått') : say('set goal', 'sätt mål')}</small>
    </div>
  );
}
