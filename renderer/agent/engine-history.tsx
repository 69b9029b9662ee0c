/*
 * Shows the engine's last success, its current run of failures and the AI calls on record for one
 * creator. The figures come from the engine state that engineOf picks, while the count and the
 * list come straight from the runtime in the desk state. The runner's status can therefore already
 * supply figures while the list is still empty.
 */
import { localDateTime } from '../shell/format.ts';
import { useTexts } from '../shell/texts/texts.tsx';
import { Panel } from '../shell/ui/panel.tsx';
import type { DeskState } from './desk/state.ts';
import styles from './engine-history.module.css';
import { engineOf } from './live-status.tsx';
import type { OndiRuntimeStatus } from './runner/runtime-status.ts';
import { formatRelativeAge } from './texts.ts';

interface EngineHistoryProps {
  state: DeskState;
  status: OndiRuntimeStatus | undefined;
  /**
   * Epoch milliseconds, handed in by the parent so that the relative age follows the same clock as
   * the rest of the page.
   */
  now: number;
}

/** What the cloud's model was asked for, and how it went. */
export function EngineHistory({ state, status, now }: EngineHistoryProps) {
  const { say, language } = useTexts();
  const engine = engineOf(state, status);
  // Without a runtime this is an empty list, giving 0 and the empty text. A failed call shows its
  // errorCode, or generation_failed if that is empty; others show their latency.
  const generations = state.runtime?.generations ?? [];
  return (
    <Panel
      className={styles.history}
      title={say('Engine history', 'Motorhistorik')}
      subtitle={say('Persistent log — survives restart', 'Beständig logg — finns kvar efter omstart')}
    >
      <dl className={styles.figures}>
        <div>
          <dt>{say('Last successful generation', 'Senaste lyckade generering')}</dt>
          <dd>{engine.lastSuccessAt ? formatRelativeAge(engine.lastSuccessAt, now, say) : '—'}</dd>
        </div>
        <div>
          <dt>{say('Consecutive failures', 'Fel i följd')}</dt>
          <dd>{engine.consecutiveFailures ?? 0}</dd>
        </div>
        <div>
          <dt>{say('AI calls recorded', 'AI-anrop sparade')}</dt>
          <dd>{generations.length}</dd>
        </div>
      </dl>
      <ul>
        {generations.map(({ id, createdAt, status, errorCode, latencyMs }) => (
          <li key={id}>
            <time dateTime={createdAt}>{localDateTime(createdAt, language)}</time>
            <span data-failed={status === 'error'}>
              {status === 'error' ? errorCode || 'generation_failed' : `${latencyMs} ms`}
            </span>
          </li>
        ))}
      </ul>
      {!generations.length && <p>{say('No AI history yet.', 'Ingen AI-historik ännu.')}</p>}
    </Panel>
  );
}
