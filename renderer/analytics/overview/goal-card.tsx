import { Button } from '@mantine/core';
import { useState, type FormEvent } from 'react';
import type { RevenueGoalProgress } from '../../../shared/dashboard.ts';
import { formatDayLabel, localDayKey } from '../../shell/calendar.ts';
import { act, messageOf } from '../../shell/data/service.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import { IconTrash } from '../icons.ts';
import { DateField } from '../parts/fields.tsx';
import { Panel } from '../parts/panel.tsx';
import styles from './goal-card.module.css';
import { goalForm, targetCents } from './goal-form.ts';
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
  const { service, environment } = useAppWindow();
  const [editing, setEditing] = useState(false);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const [form, setForm] = useState(() => goalForm(goal, localDayKey(new Date(environment.clock.millis()))));
  const scopeName = useScopeName(goal, scope);

  async function change(work: () => Promise<void>, fallback: string) {
    setSaving(true);
    setError('');
    try {
      await work();
    } catch (reason) {
      setError(messageOf(reason, fallback));
    }
    setSaving(false);
  }

  function save(event: FormEvent) {
    event.preventDefault();
    const cents = targetCents(form.target);
    if (Number.isNaN(cents)) {
      setError(say('Enter a valid target amount.', 'Skriv in ett giltigt målvärde.'));
      return;
    }
    if (!form.startDay || !form.targetDay || form.targetDay < form.startDay) {
      setError(
        say('The target date must be after the start date.', 'Måldatumet måste vara efter startdatumet.'),
      );
      return;
    }
    void change(
      async () => {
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
      },
      say('Could not save goal.', 'Kunde inte spara målet.'),
    );
  }

  function remove() {
    if (!window.confirm(say('Remove this revenue goal?', 'Ta bort det här intäktsmålet?'))) return;
    void change(
      async () => {
        const options = { method: 'DELETE', body: { creatorId: scope } } as const;
        await act(service, '/api/revenue-goals', options, 'Unable to remove goal');
        onChange(null);
      },
      say('Could not remove goal.', 'Kunde inte ta bort målet.'),
    );
  }

  return (
    <Panel className={styles.card}>
      <div className={styles.text}>
        <small className={styles.eyebrow}>{say('REVENUE GOAL', 'INTÄKTSMÅL')}</small>
        <h2>{headline(goal, say)}</h2>
        <p>{summary(goal, scopeName, say)}</p>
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
      {editing ? (
        <form className={styles.form} onSubmit={save} noValidate>
          <label className={styles.target}>
            {say('Target amount', 'Målbelopp')}
            <span>
              $
              <input
                inputMode="decimal"
                placeholder="5000"
                autoFocus
                value={form.target}
                onChange={(event) => setForm({ ...form, target: event.target.value })}
              />
            </span>
          </label>
          <DateField
            label={say('Start date', 'Från datum')}
            value={form.startDay}
            onChange={(startDay) => setForm({ ...form, startDay })}
          />
          <DateField
            label={say('Reach by', 'Uppnå senast')}
            min={form.startDay}
            value={form.targetDay}
            onChange={(targetDay) => setForm({ ...form, targetDay })}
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
          {error && <Failure>{error}</Failure>}
          <div className={styles.actions}>
            <Button size="xs" variant={goal ? 'default' : 'filled'} onClick={() => setEditing(true)}>
              {goal ? say('Edit goal', 'Ändra mål') : say('Create goal', 'Skapa mål')}
            </Button>
            {goal && (
              <Button
                size="xs"
                variant="subtle"
                color="danger"
                disabled={saving}
                title={say('Remove goal', 'Ta bort mål')}
                aria-label={say('Remove goal', 'Ta bort mål')}
                onClick={remove}
              >
                <IconTrash size={15} aria-hidden="true" />
              </Button>
            )}
          </div>
        </div>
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
