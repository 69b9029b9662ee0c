import type { StoredVoiceProfile, VoicePreview } from '../../../shared/agent.ts';
import type { DeskCore } from './core.ts';
import { remainingEdits, settingsOf, voiceOf } from './state.ts';

/** The creator's voice: edited, learned and tried out. */
export function voiceActions({ get, set, say, run, ask, fetchWorkspace }: DeskCore) {
  return {
    editVoice: (change: Partial<StoredVoiceProfile>) =>
      set(({ voiceEdits }) => ({ voiceEdits: { ...voiceEdits, ...change } })),
    saveVoice: () =>
      run('voice-save', 'Voice profile could not be saved', async () => {
        if (!get().isLoaded) return;
        const edits = get().voiceEdits;
        const { profile } = await ask<{ profile: StoredVoiceProfile }>(
          '/api/agent/voice',
          'PUT',
          { profile: voiceOf(get()), examples: settingsOf(get()).pinnedVoiceExamples },
          'Voice profile could not be saved',
        );
        set((now) => ({
          voice: profile,
          voiceEdits: remainingEdits(now.voiceEdits, edits),
          success: say('Voice profile saved for this creator.', 'Röstprofilen är sparad för vald modell.'),
        }));
      }),
    learnVoice: () =>
      run('voice-learn', 'Ondi could not learn this voice', async () => {
        const { profile, analyzed } = await ask<{ profile: StoredVoiceProfile; analyzed: number }>(
          '/api/agent/voice/analyze',
          'POST',
          { limit: 500 },
          'Ondi could not learn this voice',
        );
        set({
          voice: profile,
          voiceEdits: {},
          success: say(
            `Ondi analyzed ${analyzed} real replies.`,
            `Ondi analyserade ${analyzed} riktiga svar.`,
          ),
        });
        await fetchWorkspace();
      }),
    previewVoice: (message: string) => {
      if (!message.trim()) return;
      set({ preview: null });
      return run('voice-preview', 'Voice preview failed', async () => {
        const { preview } = await ask<{ preview?: VoicePreview }>(
          '/api/agent/voice/preview',
          'POST',
          { message, profile: voiceOf(get()) },
          'Voice preview failed',
        );
        set({ preview: preview ?? null });
      });
    },
  };
}
