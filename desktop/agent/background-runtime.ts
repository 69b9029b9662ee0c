import type { BackgroundRuntime } from '../../shared/desktop-bridge.ts';
import type { Desktop, SleepBlocker } from '../platform/platform.ts';
import { notesOfStates, type WriteRuntimeLog } from '../runtime/log.ts';
import { z } from 'zod';
import type { WindowChannels } from '../window/channels.ts';

interface RuntimeOptions {
  desktop: Pick<Desktop, 'preventSleep' | 'setOpenAtLogin'>;
  system: NodeJS.Platform;
  packaged: boolean;
  log: WriteRuntimeLog;
}

/** While the agent answers unattended, the computer stays awake and opens the app again after a restart. */
export function createBackgroundRuntime(channels: WindowChannels, options: RuntimeOptions) {
  const { desktop, system, packaged, log } = options;
  const note = notesOfStates((message) => log('ondi-runtime', message));
  let blocker: SleepBlocker | null = null;

  channels.answer('ondi:background-runtime', z.unknown(), (enabled) =>
    setOndiBackgroundRuntime(enabled === true),
  );

  async function setOndiBackgroundRuntime(enabled: boolean): Promise<BackgroundRuntime> {
    if (enabled && !blocker?.active) {
      blocker = desktop.preventSleep();
      note('auto', 'Auto is active; idle system sleep is blocked while Dovra remains running');
    } else if (!enabled && blocker) {
      stop();
      note('auto', 'Auto is inactive; idle system sleep protection released');
    }
    if (packaged && (system === 'darwin' || system === 'win32')) {
      await desktop
        .setOpenAtLogin(enabled, { hidden: enabled && system === 'darwin' })
        .catch((error: Error) => note('login', `Could not update login startup: ${error.message}`));
    }
    return { ok: true, enabled, blockingIdleSleep: blocker?.active ?? false };
  }

  function stop() {
    blocker?.release();
    blocker = null;
  }

  return { stop };
}
