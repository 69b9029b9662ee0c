/*
 * Shows in one bar whether the agent works for this creator, with a log that can be folded out.
 * Two sources meet here: the desk state, as loaded from the service, and the runner's own status,
 * which may be undefined. First it is settled whether the agent is used at all; if not, the phase
 * turns to unused and the connection, engine and delivery facts become dashes. The helpers
 * engineOf and modeWord are exported, so other views word the same state alike.
 */
import { Button } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { AgentRuntime, AgentSettings, CycleDiagnostics } from '../../shared/agent.ts';
import { localTime } from '../shell/format.ts';
import { type Texts, useTexts } from '../shell/texts/texts.tsx';
import { IconChevronDown, IconChevronUp } from '../shell/ui/icons.ts';
import type { Desk } from './desk/desk.ts';
import { type DeskState, isUsed, settingsOf } from './desk/state.ts';
import styles from './live-status.module.css';
import type { OndiRuntimeStatus, Phase } from './runner/runtime-status.ts';
import { describeOndiRuntimeError, formatRelativeAge } from './texts.ts';

/**
 * The tone ends up in data-tone on the panel, where the styles can pick it up. The key unused is
 * no phase of the runner; it stands in when the agent is not used. Being a Record, the table must
 * get an entry for each new Phase before it compiles.
 */
const phases: Record<Phase | 'unused', [english: string, swedish: string, tone: string]> = {
  starting: ['Starting Ondi…', 'Startar Ondi…', 'neutral'],
  checking: ['Checking Fansly now', 'Kontrollerar Fansly nu', 'good'],
  evaluating: ['Evaluating reply queue', 'Analyserar svarskön', 'good'],
  sending: ['Sending a verified reply', 'Skickar ett verifierat svar', 'good'],
  idle: ['Ondi is active', 'Ondi är aktiv', 'good'],
  degraded: ['Ondi is retrying', 'Ondi försöker igen', 'warn'],
  error: ['Ondi needs attention', 'Ondi behöver åtgärd', 'bad'],
  unused: ['Ondi is off here', 'Ondi är av här', 'calm'],
};

/**
 * The code in lastError that means the creator is not served. It counts as a state and not as a
 * failure, so the log leaves it out of the latest error.
 */
const notUsed = 'ondi_creator_not_allowed';

/**
 * Fields of both sources, all optional, since engineOf may return either one or an empty object.
 * Readers have to supply their own fallback.
 */
type EngineState = Partial<AgentRuntime['state'] & CycleDiagnostics['engine']>;

/** The engine as the service last told it, or as the runner heard of it before. */
export const engineOf = (
  { runtime }: Pick<DeskState, 'runtime'>,
  status: OndiRuntimeStatus | undefined,
): EngineState => runtime?.state ?? status?.diagnostics.engine ?? {};

/**
 * Paused wins over the mode, so a paused agent in auto reads Paused. Whatever is neither shadow
 * nor auto reads as Approval.
 */
export function modeWord({ paused, mode }: AgentSettings, say: Texts['say']): string {
  if (paused) return say('Paused', 'Pausad');
  if (mode === 'shadow') return say('Shadow', 'Skuggläge');
  return mode === 'auto' ? 'Auto' : say('Approval', 'Godkänn');
}

interface LiveStatusProps {
  desk: Desk;
  status: OndiRuntimeStatus | undefined;
  now: number;
  openDiagnostics: () => void;
}

/** Whether the agent is at work, and what keeps it from working. */
export function LiveStatus({ desk, status, now, openDiagnostics }: LiveStatusProps) {
  const { say } = useTexts();
  const state = useStore(desk.state);
  const [isLogOpen, setLogOpen] = useState(false);
  const settings = settingsOf(state);
  // The runner may hear of it first.
  const isWorking = isUsed(state) && status?.lastError !== notUsed;
  const engine = engineOf(state, status);
  // Backoff swaps Ready for the countdown, marks the engine fact as a warning and brings up the
  // retry button, as long as the agent is used.
  const isResting = engine.status === 'backoff';
  // With neither time known the empty string parses to NaN, which the next line turns into 0.
  const restsUntil = Date.parse(engine.backoffUntil ?? engine.retryAt ?? '');
  // Rounded up, so 41.2 seconds left reads 42 and 0 appears only once the time is reached.
  // Math.max stops a past time from going negative but lets NaN through, hence the fallback to 0
  // at the end.
  const countdown = Math.max(0, Math.ceil((restsUntil - now) / 1000)) || 0;
  const engineWord = isResting
    ? say(`Retry in ${countdown}s`, `Försök om ${countdown}s`)
    : say('Ready', 'Redo');
  // Until the runner reports a phase, a creator in use shows as starting.
  const [english, swedish, tone] = phases[isWorking ? (status?.phase ?? 'starting') : 'unused'];
  // Only an explicit false counts, so a status that has not arrived yet raises no warning.
  const isDisconnected = status?.sync.ok === false;
  // The runner's figures go before the loaded metrics. The ?? operator lets a count of 0 stand,
  // where || would skip on to the next source.
  const waiting = status?.diagnostics.latestInbound ?? status?.sync.needsReply ?? state.metrics.needsReply;
  const LogIcon = isLogOpen ? IconChevronUp : IconChevronDown;
  return (
    <section className={styles.panel} data-tone={tone}>
      <div className={styles.bar}>
        <div className={styles.phase} role="status">
          <small>{say('LIVE STATUS', 'LIVE-STATUS')}</small>
          <strong>
            <i aria-hidden="true" />
            {say(english, swedish)}
          </strong>
          <span>
            {(!isWorking && describeOndiRuntimeError(notUsed, say)) ||
              (status?.lastCycleCompletedAt
                ? `${say('Last checked', 'Senast kontrollerad')} ${formatRelativeAge(status.lastCycleCompletedAt, now, say)}`
                : say('The first check runs within seconds', 'Första kontrollen körs inom några sekunder'))}
          </span>
        </div>
        <dl className={styles.facts}>
          <Fact label="Fansly" warns={isWorking && isDisconnected}>
            {isWorking ? (isDisconnected ? say('Error', 'Fel') : say('Connected', 'Ansluten')) : '—'}
          </Fact>
          <Fact label={say('AI engine', 'AI-motor')} warns={isWorking && isResting}>
            {isWorking ? engineWord : '—'}
          </Fact>
          <Fact label={say('in reply queue', 'i svarskö')}>{waiting}</Fact>
          <Fact
            label={say('delivery', 'leverans')}
            warns={isWorking && (settings.paused || settings.mode === 'shadow')}
          >
            {isWorking ? modeWord(settings, say) : '—'}
          </Fact>
        </dl>
        <div className={styles.actions}>
          {isWorking && isResting && (
            <Button
              size="xs"
              disabled={state.busy === 'runtime-retry'}
              onClick={() => void desk.retryEngine()}
            >
              {say('Retry now', 'Försök nu')}
            </Button>
          )}
          <Button size="xs" variant="default" onClick={openDiagnostics}>
            {say('Open diagnostics', 'Öppna diagnostik')}
          </Button>
          <Button
            size="xs"
            variant="default"
            aria-expanded={isLogOpen}
            rightSection={<LogIcon size={14} />}
            onClick={() => setLogOpen(!isLogOpen)}
          >
            {say('Activity log', 'Aktivitetslogg')}
          </Button>
        </div>
      </div>
      {isLogOpen && <ActivityLog runtime={state.runtime} status={status} />}
    </section>
  );
}

/**
 * React leaves data-warns out when warns is undefined but writes the word false for false, so a
 * style has to test the value and not just whether the attribute is there.
 */
function Fact(props: { label: string; warns?: boolean; children: React.ReactNode }) {
  return (
    <div data-warns={props.warns}>
      <dt>{props.label}</dt>
      <dd>{props.children}</dd>
    </div>
  );
}

function ActivityLog({ runtime, status }: { runtime: AgentRuntime | null; status?: OndiRuntimeStatus }) {
  const { say, language } = useTexts();
  // Stored events come first and the runner's own follow, without sorting by time. The cut comes
  // after joining: with 25 stored events, only the first five of the runner's still fit. The
  // stored prefix keeps database ids apart from the runner's ids, since both serve as React keys.
  const entries = [
    ...(runtime?.events ?? []).map(({ id, level, message, createdAt }) => ({
      id: `stored:${id}`,
      level,
      message,
      at: createdAt,
    })),
    ...(status?.activity ?? []),
  ].slice(0, 30);
  return (
    <div className={styles.log}>
      {status?.lastError && status.lastError !== notUsed && (
        <p data-level="error">
          <strong>{say('Latest error', 'Senaste fel')}</strong>{' '}
          {describeOndiRuntimeError(status.lastError, say)}
        </p>
      )}
      {entries.map(({ id, level, message, at }) => (
        <p key={id} data-level={level}>
          <time dateTime={at}>{localTime(at, language, { seconds: true })}</time> {message}
        </p>
      ))}
      {!entries.length && (
        <p>
          {say(
            'Ondi is waiting for its first background check.',
            'Ondi väntar på första bakgrundskontrollen.',
          )}
        </p>
      )}
    </div>
  );
}
