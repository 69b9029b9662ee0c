/*
 * Changes the agent's settings for one creator and reaches its running engine. Edits gather in
 * `settingsEdits` until `saveSettings` sends them merged over the stored settings; mode, reply
 * window and script order take that same path and then reload the desk. Pause and retry have
 * requests of their own and refresh the runtime afterwards.
 */
import type { AgentSettings } from '../../../shared/agent.ts';
import type { DeskCore } from './core.ts';
import { movedSequence, remainingEdits, settingsOf } from './state.ts';

/** How the agent works for the creator, and its emergency stop. */
export function playbookActions({ get, set, say, run, ask, load, loadRuntime }: DeskCore) {
  /** Saves the playbook as it stands on screen. What is typed meanwhile stays. */
  const saveSettings = async (change: Partial<AgentSettings> = {}) => {
    if (!get().isLoaded) return;
    set(({ settingsEdits }) => ({ settingsEdits: { ...settingsEdits, ...change } }));
    // Kept to tell later edits from saved ones. If 30 is sent as `replyMaxAgeMinutes` and 45 is
    // typed before the answer, 45 differs from the snapshot and stays an unsaved edit.
    const edits = get().settingsEdits;
    await run('settings', 'Settings could not be saved', async () => {
      const { settings } = await ask<{ settings: AgentSettings }>(
        '/api/agent/settings',
        'PUT',
        settingsOf(get()),
        'Settings could not be saved',
      );
      set((now) => ({
        settings,
        settingsEdits: remainingEdits(now.settingsEdits, edits),
        success: say('Ondi is updated and ready.', 'Ondi är uppdaterad och redo.'),
      }));
    });
  };

  const setPaused = (paused: boolean) =>
    run('pause', 'Ondi pause could not be changed', async () => {
      const { settings } = await ask<{ settings: AgentSettings }>(
        '/api/agent/runtime/pause',
        'POST',
        { paused },
        'Ondi pause could not be changed',
      );
      // Unsaved edits are left alone: pausing neither stores nor drops them.
      set({
        settings,
        success: paused
          ? say('Ondi is paused.', 'Ondi är pausad.')
          : say('Ondi is running again.', 'Ondi är igång igen.'),
      });
      await loadRuntime();
    });

  return {
    edit: (change: Partial<AgentSettings>) =>
      set(({ settingsEdits }) => ({ settingsEdits: { ...settingsEdits, ...change } })),
    saveSettings,
    setPaused,
    async setMode(mode: 'approval' | 'auto') {
      await saveSettings({ mode });
      await load(true);
    },
    async setReplyWindow(replyMaxAgeMinutes: number) {
      await saveSettings({ replyMaxAgeMinutes });
      await load();
    },
    async moveScript(scriptId: number, delta: -1 | 1) {
      // With scripts 1, 2, 3, moving 3 by -1 gives 1, 3, 2. Moving 1 by -1 gives undefined, and
      // nothing is saved.
      const ppvSequence = movedSequence(get(), scriptId, delta);
      if (!ppvSequence) return;
      await saveSettings({ ppvSequence });
      await load();
    },
    retryEngine: () =>
      run('runtime-retry', 'Ondi retry could not be started', async () => {
        await ask('/api/agent/runtime/retry', 'POST', {}, 'Ondi retry could not be started');
        await loadRuntime();
        set({ success: say('Ondi is retrying now.', 'Ondi försöker igen nu.') });
      }),
  };
}
