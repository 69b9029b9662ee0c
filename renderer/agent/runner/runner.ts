import { type Clock, every } from '../../../shared/clock.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import { messageOf } from '../../shell/data/service.ts';
import type { Texts } from '../../shell/texts/texts.tsx';
import type { CheckCreator } from './creator-check.ts';
import { nextCheck, ondiCycleIntervalMs, type RuntimeStatuses } from './runtime-status.ts';

const afterPurchaseMs = 1500;

export interface RunnerDeps {
  bridge: DesktopBridge;
  clock: Clock;
  texts: () => Texts;
  statuses: RuntimeStatuses;
  check: CheckCreator;
  /** Calls back whenever the user turns to the window, until the function returned is called. */
  onFocus(listener: () => void): () => void;
}

/**
 * Works through the creators every half minute, and at once where something was sold. Runs never overlap: whatever
 * asks for one during another is dropped.
 */
export function createOndiBackgroundRunner(deps: RunnerDeps) {
  const { bridge, clock, statuses } = deps;
  let isRunning = false;

  /** Starts the rounds for these creators and answers how to stop them. */
  return function start(creatorIds: readonly number[]): () => void {
    if (!creatorIds.length || !bridge.syncOndi || !bridge.sendOndiAction) return () => undefined;
    let stopped = false;
    const run = async (targets: readonly number[], isFast: boolean) => {
      if (stopped || isRunning) return;
      isRunning = true;
      try {
        await runRound(targets, isFast, () => stopped);
      } catch (error) {
        failAll(targets, error);
      } finally {
        isRunning = false;
      }
    };
    const runAll = () => void run(creatorIds, false);

    let lastFocusRun = -Infinity;
    const timer = every(clock, ondiCycleIntervalMs, runAll);
    const stopFocus = deps.onFocus(() => {
      if (clock.steady() - lastFocusRun < ondiCycleIntervalMs) return;
      lastFocusRun = clock.steady();
      runAll();
    });
    const stopAlerts = bridge.onPurchaseAlert?.(({ creatorId }) => {
      const id = Number(creatorId);
      if (creatorIds.includes(id)) clock.after(afterPurchaseMs, () => void run([id], true));
    });
    runAll();
    return () => {
      stopped = true;
      timer.cancel();
      stopFocus();
      stopAlerts?.();
    };
  };

  async function runRound(targets: readonly number[], isFast: boolean, isStopped: () => boolean) {
    const startedAt = clock.now();
    for (const creatorId of targets) {
      statuses.updateOndiRuntimeStatus(creatorId, {
        phase: 'checking',
        lastCycleStartedAt: startedAt,
        lastError: '',
        nextCheckAt: null,
      });
    }
    const outcomes = [];
    for (const creatorId of targets) {
      if (isStopped()) break;
      outcomes.push(await deps.check(creatorId, { readsInbox: !isFast }));
    }
    // While the agent works by itself, the shell keeps the computer awake.
    if (outcomes.includes('unattended')) await bridge.setOndiBackgroundRuntime?.(true);
    else if (!isFast && outcomes.length === targets.length && !outcomes.includes('failed')) {
      await bridge.setOndiBackgroundRuntime?.(false);
    }
  }

  function failAll(targets: readonly number[], error: unknown) {
    const { say } = deps.texts();
    const lastError = messageOf(error, 'Ondi cycle failed');
    const text = messageOf(error, say('unknown error', 'okänt fel'));
    for (const creatorId of targets) {
      statuses.updateOndiRuntimeStatus(
        creatorId,
        { phase: 'error', lastError, lastCycleCompletedAt: clock.now(), nextCheckAt: nextCheck(clock) },
        {
          level: 'error',
          message: say(`Ondi background check stopped: ${text}`, `Ondis bakgrundskontroll avbröts: ${text}`),
        },
      );
    }
  }
}
