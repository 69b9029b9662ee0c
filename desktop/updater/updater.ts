/**
 * Keeps the one state of the app's updates, which the window shows. Checks run by themselves; to download and to
 * install is the user's decision. No failure here ever disturbs the rest of the app.
 */
import { every, type Clock, type Timer } from '../../shared/clock.ts';
import type { UpdateState } from '../../shared/desktop-bridge.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { Installation } from './installation.ts';
import { isNewer, type Release, type ReleaseFeed } from './release-feed.ts';

const firstCheckDelay = 1_500;
const checkInterval = 10 * 60_000;
const minimumGap = 60_000;
const checkTimeout = 30_000;

interface UpdaterOptions {
  clock: Clock;
  log: WriteRuntimeLog;
  appVersion: string;
  packaged: boolean;
  channel: string | null;
  /** False: nothing is asked of the feed. */
  enabled: boolean;
  feed: ReleaseFeed;
  installation: Installation;
  publish: (state: UpdateState) => void;
  /** Ends the app, and starts it again. */
  restart: () => void;
}

export type Updater = ReturnType<typeof createUpdater>;

export function createUpdater(options: UpdaterOptions) {
  const { clock, log, appVersion, packaged, channel, enabled, feed, installation, publish, restart } =
    options;
  const ending = new AbortController();
  const timers: Timer[] = [];
  let release: Release | null = null;
  let running: Promise<UpdateState> | null = null;
  let state: UpdateState = {
    status: packaged ? 'idle' : 'development',
    currentVersion: appVersion,
    availableVersion: null,
    percent: 0,
    error: null,
    channel: null,
    lastCheckedAt: null,
  };

  function publishUpdateState(patch: Partial<UpdateState>) {
    state = { ...state, ...patch };
    publish(state);
    return state;
  }

  function fail(error: unknown) {
    const { message } = error as Error;
    console.warn(`[dovra-update] ${message}`);
    log('update', message);
    return publishUpdateState({ status: 'error', error: message });
  }

  /** One check or download at a time; who asks for another gets the state that the first one ends in. */
  function alone(work: () => Promise<UpdateState>): Promise<UpdateState> {
    running ??= work()
      .catch(fail)
      .finally(() => (running = null));
    return running;
  }

  async function checkForUpdates(): Promise<UpdateState> {
    const lastCheckedAt = clock.millis();
    if (!packaged) return publishUpdateState({ status: 'development', lastCheckedAt });
    if (!channel) return publishUpdateState({ status: 'unsupported', channel, lastCheckedAt });
    if (state.status === 'downloading' || state.status === 'installing') return state;
    return alone(async () => {
      const downloaded = state.status === 'downloaded' ? state.availableVersion : null;
      publishUpdateState({ status: 'checking', channel, error: null, lastCheckedAt });
      if (!enabled) throw new Error('Updates are switched off on this computer');
      const found = await feed.newest(
        channel,
        AbortSignal.any([ending.signal, AbortSignal.timeout(checkTimeout)]),
      );
      if (!isNewer(found.version, appVersion)) {
        release = null;
        return publishUpdateState({ status: 'up-to-date', availableVersion: null, percent: 0 });
      }
      if (found.version === downloaded) return publishUpdateState({ status: 'downloaded' });
      release = found;
      return publishUpdateState({ status: 'available', availableVersion: found.version, percent: 0 });
    });
  }

  function checkForUpdatesWhenDue({ force = false } = {}) {
    if (['checking', 'available', 'downloading', 'downloaded', 'installing'].includes(state.status)) return;
    if (!force && state.lastCheckedAt !== null && clock.millis() - state.lastCheckedAt < minimumGap) return;
    void checkForUpdates();
  }

  async function downloadUpdate(): Promise<UpdateState> {
    const wanted = release;
    if (state.status !== 'available' || !wanted) return state;
    return alone(async () => {
      publishUpdateState({ status: 'downloading', percent: 0, error: null });
      try {
        const archive = await installation.prepare();
        await feed.download(wanted, archive, showProgress, ending.signal);
        await installation.unpack();
      } catch (error) {
        await installation.discard().catch(() => undefined);
        throw error;
      }
      return publishUpdateState({ status: 'downloaded', availableVersion: wanted.version, percent: 100 });
    });
  }

  function showProgress(exact: number) {
    const percent = Math.round(exact);
    if (percent !== state.percent) publishUpdateState({ percent });
  }

  function installUpdate(): { ok: boolean; state: UpdateState } {
    if (state.status !== 'downloaded') return { ok: false, state };
    publishUpdateState({ status: 'installing', error: null });
    // The answer has to leave before the window that waits for it goes.
    setImmediate(restart);
    return { ok: true, state };
  }

  return {
    getState: () => state,
    checkForUpdates,
    checkForUpdatesWhenDue,
    downloadUpdate,
    installUpdate,
    /** Begins to look for updates by itself. */
    configureAutoUpdates() {
      publishUpdateState({ channel });
      if (!packaged || !channel || !enabled) return;
      // The app that the last update has replaced.
      void installation.discard().catch((error: Error) => log('update', error.message));
      timers.push(clock.after(firstCheckDelay, () => checkForUpdatesWhenDue({ force: true })));
      timers.push(every(clock, checkInterval, () => checkForUpdatesWhenDue()));
    },
    stop() {
      for (const timer of timers) timer.cancel();
      ending.abort(new Error('The app has ended'));
    },
    /** The last thing that happens, when the user has asked for the update and all else has ended. */
    async finishInstallation(): Promise<void> {
      if (state.status !== 'installing') return;
      await installation
        .replace()
        .catch((error: Error) => log('update', `The app stays as it was: ${error.message}`));
    },
  };
}

/** The feed's part for a machine. */
export function getUpdateChannel(system: NodeJS.Platform, processor: string): string | null {
  if (system === 'win32') return 'win';
  if (system === 'darwin') return processor === 'arm64' ? 'mac-arm64' : 'mac-x64';
  return null;
}
