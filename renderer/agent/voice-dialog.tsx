import { NativeSelect, Textarea } from '@mantine/core';
import { useStore } from 'zustand';
import type { StoredVoiceProfile, voiceLevels } from '../../shared/agent.ts';
import { useTexts } from '../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../shell/ui/modal.tsx';
import { WorkButton } from '../shell/ui/work-button.tsx';
import type { Desk } from './desk/desk.ts';
import { settingsOf, voiceOf } from './desk/state.ts';
import { ListField } from './list-field.tsx';
import { linesOf } from './texts.ts';
import styles from './voice-dialog.module.css';
import { VoicePreviewPanel } from './voice-preview.tsx';

const levels: Record<(typeof voiceLevels)[number], readonly [english: string, swedish: string]> = {
  slangLevel: ['Slang', 'Slang'],
  abbreviationLevel: ['Abbreviations', 'Förkortningar'],
  flirtLevel: ['Flirt', 'Flirt'],
  spiceLevel: ['Spice', 'Krydda'],
  emojiLevel: ['Emoji', 'Emoji'],
  grammarPerfection: ['Grammar perfection', 'Perfekt grammatik'],
  enthusiasmLevel: ['Enthusiasm', 'Energi'],
  teasingLevel: ['Teasing', 'Retfullhet'],
};

const commaList = (text: string) =>
  text
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);
const emojiList = (text: string) => text.match(/\p{Extended_Pictographic}\ufe0f?/gu) ?? [];
const languageList = (text: string) => commaList(text.toLowerCase());

/** How the creator writes: set by hand, learned from real replies, and tried out at once. */
export function VoiceDialog({ desk, onClose }: { desk: Desk; onClose: () => void }) {
  const { say } = useTexts();
  const state = useStore(desk.state);
  const voice = voiceOf(state);
  const isBusy = state.busy !== '' || !state.isLoaded;
  const threshold = Math.round((voice.autoSendThreshold || 0.86) * 100);
  const text = (name: keyof StoredVoiceProfile) => ({
    value: String(voice[name] ?? ''),
    onChange: (event: { target: { value: string } }) => desk.editVoice({ [name]: event.target.value }),
  });
  const list = (
    name: 'preferredPhrases' | 'avoidedPhrases' | 'preferredEmojis' | 'avoidedEmojis' | 'languages',
    parse = commaList,
    separator = ', ',
  ) => ({
    items: voice[name],
    parse,
    separator,
    onChange: (items: string[]) => desk.editVoice({ [name]: items }),
  });
  return (
    <DesktopModal
      width="full"
      title={say('Teach Ondi your real voice', 'Lär Ondi din riktiga röst')}
      onClose={onClose}
    >
      <p className={styles.soft}>
        <small>CREATOR VOICE ENGINE</small>
        {say(
          'A separate profile for this creator. Only relevant examples are retrieved for each chat.',
          'Separat profil för vald modell. Endast relevanta exempel används i varje chatt.',
        )}
      </p>
      <div className={styles.columns}>
        <div className={styles.sliders}>
          {(Object.keys(levels) as (keyof typeof levels)[]).map((name) => (
            <Slider
              key={name}
              label={say(...levels[name])}
              shown={String(Math.round(voice[name] || 0))}
              min={0}
              max={100}
              value={voice[name] || 0}
              onChange={(value) => desk.editVoice({ [name]: value })}
            />
          ))}
          <Slider
            label={say('Auto-send threshold', 'Gräns för Auto')}
            shown={`${threshold}%`}
            min={70}
            max={99}
            value={threshold}
            onChange={(value) => desk.editVoice({ autoSendThreshold: value / 100 })}
          />
          <p className={styles.soft}>
            {say(
              'Lower-confidence replies always require review.',
              'Lägre säkerhet går alltid till granskning.',
            )}
          </p>
        </div>

        <div className={styles.form}>
          <NativeSelect
            label={say('Message length', 'Meddelandelängd')}
            {...text('messageLength')}
            data={[
              { value: 'very_short', label: say('Very short', 'Mycket kort') },
              { value: 'short', label: say('Short', 'Kort') },
              { value: 'balanced', label: say('Balanced', 'Balanserad') },
              { value: 'rich', label: say('Richer', 'Utförligare') },
            ]}
          />
          <NativeSelect
            label={say('Capitalization', 'Versaler')}
            {...text('capitalizationStyle')}
            data={[
              { value: 'lowercase', label: 'lowercase' },
              { value: 'natural', label: say('Natural', 'Naturligt') },
              { value: 'sentence', label: 'Sentence case' },
              { value: 'expressive', label: say('Expressive', 'Uttrycksfullt') },
            ]}
          />
          <NativeSelect
            label={say('Punctuation', 'Skiljetecken')}
            {...text('punctuationStyle')}
            data={[
              { value: 'minimal', label: say('Minimal', 'Minimalt') },
              { value: 'light', label: say('Light', 'Lätt') },
              { value: 'natural', label: say('Natural', 'Naturligt') },
              { value: 'expressive', label: say('Expressive', 'Uttrycksfullt') },
            ]}
          />
          <ListField
            label={say('Languages', 'Språk')}
            placeholder="sv, en"
            {...list('languages', languageList)}
          />
          <Textarea rows={2} label={say('Tone description', 'Tonbeskrivning')} {...text('toneDescription')} />
          <Textarea
            rows={2}
            label={say('Custom instructions', 'Egna instruktioner')}
            {...text('customInstructions')}
          />
          <ListField label={say('Preferred phrases', 'Föredragna fraser')} {...list('preferredPhrases')} />
          <ListField label={say('Avoid phrases', 'Undvik fraser')} {...list('avoidedPhrases')} />
          <ListField
            label={say('Preferred emojis', 'Föredragna emojis')}
            {...list('preferredEmojis', emojiList, ' ')}
          />
          <ListField
            label={say('Avoid emojis', 'Undvik emojis')}
            {...list('avoidedEmojis', emojiList, ' ')}
          />
          <Textarea
            className={styles.wholeRow}
            rows={4}
            label={say('Example messages', 'Egna exempelmeddelanden')}
            placeholder={say('One real sent reply per line', 'Ett riktigt skickat svar per rad')}
            value={settingsOf(state).pinnedVoiceExamples.join('\n')}
            onChange={(event) => desk.edit({ pinnedVoiceExamples: linesOf(event.target.value) })}
          />
        </div>

        <VoicePreviewPanel desk={desk} />
      </div>
      <ModalActions>
        <WorkButton variant="default" busy={isBusy} onClick={() => void desk.learnVoice()}>
          {state.busy === 'voice-learn'
            ? say('Analyzing up to 500 replies…', 'Analyserar upp till 500 svar…')
            : say('Learn My Voice', 'Lär från mina meddelanden')}
        </WorkButton>
        <WorkButton busy={isBusy} onClick={() => void desk.saveVoice()}>
          {state.busy === 'voice-save'
            ? say('Saving…', 'Sparar…')
            : say('Save voice profile', 'Spara röstprofil')}
        </WorkButton>
      </ModalActions>
    </DesktopModal>
  );
}

interface SliderProps {
  label: string;
  shown: string;
  min: number;
  max: number;
  value: number;
  onChange: (value: number) => void;
}

function Slider({ label, shown, onChange, ...range }: SliderProps) {
  return (
    <label>
      {label} <output>{shown}</output>
      <input type="range" {...range} onChange={(event) => onChange(Number(event.target.value))} />
    </label>
  );
}
