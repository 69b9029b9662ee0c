import { Textarea } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import { localDateTime } from '../shell/format.ts';
import { useTexts } from '../shell/texts/texts.tsx';
import { IconAlertTriangle } from '../shell/ui/icons.ts';
import { WorkButton } from '../shell/ui/work-button.tsx';
import type { Desk } from './desk/desk.ts';
import { voiceOf } from './desk/state.ts';
import styles from './voice-dialog.module.css';

/** What the agent would answer in this voice. Nothing is saved or sent. */
export function VoicePreviewPanel({ desk }: { desk: Desk }) {
  const { say, language } = useTexts();
  const state = useStore(desk.state);
  const [message, setMessage] = useState('');
  const { lastAnalysisAt, updatedAt } = voiceOf(state);
  const updated = lastAnalysisAt || updatedAt;
  const { preview, busy } = state;
  const isWorking = busy === 'voice-preview';
  return (
    <div className={styles.preview}>
      <small>{say('LIVE PREVIEW', 'LIVE-FÖRHANDSVISNING')}</small>
      <p className={styles.soft}>
        {updated
          ? `${say('Last updated', 'Senast uppdaterad')}: ${localDateTime(updated, language)}`
          : say('Not analyzed yet', 'Inte analyserad ännu')}
      </p>
      <Textarea
        rows={3}
        aria-label={say('Example fan message', 'Exempel på fanmeddelande')}
        placeholder={say('Enter an example fan message…', 'Skriv ett exempel på vad ett fan säger…')}
        value={message}
        onChange={(event) => setMessage(event.target.value)}
      />
      <WorkButton variant="default" busy={isWorking} onClick={() => void desk.previewVoice(message)}>
        {isWorking ? say('Generating…', 'Genererar…') : say('Preview reply', 'Förhandsvisa svar')}
      </WorkButton>
      {preview && (
        <div className={styles.answer} role="status">
          <small>
            {preview.language} · {preview.tone} · {Math.round((preview.confidence ?? 0) * 100)}%
          </small>
          <p>{preview.message}</p>
          {preview.requiresHumanReview && (
            <span>
              <IconAlertTriangle size={14} aria-hidden="true" /> {say('Needs review', 'Kräver granskning')}
            </span>
          )}
        </div>
      )}
    </div>
  );
}
