/*
 * Edits, saves, learns and previews the creator's voice profile. Changes wait in `voiceEdits` over
 * the stored `voice`, and both saving and previewing send the two merged. Learning replaces the
 * stored profile with what the service found in real replies, and keeps just those edits that such
 * replies can't supply.
 */
import type { StoredVoiceProfile, VoicePreview } from '../../../shared/agent.ts';
import type { DeskCore } from './core.ts';
import { remainingEdits, settingsOf, voiceOf } from './state.ts';

/** What real replies don't tell. */
const notLearned = ['avoidedPhrases', 'avoidedEmojis', 'customInstructions', 'autoSendThreshold'] as const;

/** The creator's voice: edited, learned and tried out. */
export function voiceActions({ get, set, say, run, ask, fetchWorkspace }: DeskCore) {
  return {
    editVoice: (change: Partial<StoredVoiceProfile>) =>
      set(({ voiceEdits }) => ({ voiceEdits: { ...voiceEdits, ...change } })),
    saveVoice: () =>
      run('voice-save', 'Voice profile could not be saved', async () => {
        if (!get().isLoaded) return;
        const edits = get().voiceEdits;
        // The pinned examples belong to the settings but are saved with the voice. That is why the
        // answer below also updates `settings` and clears this one edit, unless another list was
        // pinned meanwhile; other unsaved settings stay.
        const examples = settingsOf(get()).pinnedVoiceExamples;
        const { profile } = await ask<{ profile: StoredVoiceProfile }>(
          '/api/agent/voice',
          'PUT',
          { profile: voiceOf(get()), examples },
          'Voice profile could not be saved',
        );
        set((now) => ({
          voice: profile,
          voiceEdits: remainingEdits(now.voiceEdits, edits),
          settings: { ...now.settings, pinnedVoiceExamples: examples },
          settingsEdits: remainingEdits(now.settingsEdits, { pinnedVoiceExamples: examples }),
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
        // An unsaved `customInstructions` survives, while an edit to a learned field gives way to
        // the new profile. The test is `in` rather than truthiness, so a field that the user has
        // emptied counts as an edit too.
        set(({ voiceEdits }) => ({
          voice: profile,
          voiceEdits: Object.fromEntries(
            notLearned.flatMap((name) => (name in voiceEdits ? [[name, voiceEdits[name]]] : [])),
          ),
          success: say(
            `Ondi analyzed ${analyzed} real replies.`,
            `Ondi analyserade ${analyzed} riktiga svar.`,
          ),
        }));
        await fetchWorkspace();
      }),
    previewVoice: (message: string) => {
      if (!message.trim()) return;
      // Clears the last preview first, so that it can't be taken for the answer to the new
      // message.
      set({ preview: null });
      // The merged profile goes along, so a voice can be tried out before it is saved.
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
