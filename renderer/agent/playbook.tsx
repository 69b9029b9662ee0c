/*
 * Draws the form with one creator's agent settings and ties it to the desk. What is typed goes to
 * `desk.edit`, and the fields show what the store then holds, so no draft text is kept in this
 * component; the button at the bottom calls `desk.saveSettings`. The reply window, the mode and
 * the PPV order don't wait for that button but call their own desk methods at once. The only local
 * state is whether the voice dialog is open.
 */
import { NativeSelect, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { AgentSettings } from '../../shared/agent.ts';
import { useTexts } from '../shell/texts/texts.tsx';
import { IconWaveSine } from '../shell/ui/icons.ts';
import { WorkButton } from '../shell/ui/work-button.tsx';
import { useHasCloud } from '../shell/window-context.tsx';
import { DefaultField } from './default-field.tsx';
import type { Desk } from './desk/desk.ts';
import { settingsOf, voiceOf } from './desk/state.ts';
import styles from './playbook.module.css';
import { ModeSwitch, PpvOrder, Readiness } from './playbook-parts.tsx';
import { linesOf } from './texts.ts';
import { VoiceDialog } from './voice-dialog.tsx';

/** The rules that the agent keeps to for this creator. */
export function Playbook({ desk }: { desk: Desk }) {
  const { say } = useTexts();
  const hasCloud = useHasCloud();
  // Without a selector this follows the whole desk state, so a change to any part of it renders
  // the playbook again.
  const state = useStore(desk.state);
  // The dialog is mounted only while this is true, so whatever state it keeps inside starts anew
  // at each opening.
  const [isVoiceOpen, setVoiceOpen] = useState(false);
  const settings = settingsOf(state);
  const voice = voiceOf(state);
  // `busy` is a string that tells which work is running, and '' means none; 'settings' is the one
  // that changes the save button's label. A state that isn't loaded yet counts as busy too. The
  // PPV arrows, the reply window and the save button heed this, whereas the text fields and the
  // mode switch don't.
  const isBusy = state.busy !== '' || !state.isLoaded;
  // `shadow` counts as automatic as well, the same split that ModeSwitch makes between its two
  // buttons. It only picks the wording of the footer.
  const isAutomatic = settings.mode !== 'approval';
  // Gives the props that bind an input to one setting: `text('tone')` shows the tone and, on a
  // choice of Soft, calls `desk.edit({ tone: 'soft' })`. A missing value becomes '', because React
  // would take undefined for an uncontrolled input. The edit is a string whatever the setting's
  // type, so use this for string settings only; the numeric ones below convert by themselves.
  const text = (name: keyof AgentSettings) => ({
    value: String(settings[name] ?? ''),
    // The event type asks for no more than `target.value`, which lets one handler serve inputs,
    // text areas and selects.
    onChange: (event: { target: { value: string } }) => desk.edit({ [name]: event.target.value }),
  });
  // The same for settings that are lists, with one entry per line: ['hej', 'tja'] is shown as two
  // lines. The names are spelled out since `join` needs an array.
  const lines = (name: 'pinnedVoiceExamples' | 'forbiddenVoicePhrases') => ({
    value: settings[name].join('\n'),
    // Runs at each keystroke, not when the field is left, so a change to how `linesOf` treats
    // blanks or empty lines is felt while somebody types.
    onChange: (event: { target: { value: string } }) => desk.edit({ [name]: linesOf(event.target.value) }),
  });
  // Some fields convert their value on the way. The daily limit is a number, and 0 is shown as an
  // empty field; an empty text turns into 0 again through `Number('')`. The reply window is in
  // minutes: its select works with strings, so '180' is handed to the desk as 180. The public age
  // keeps digits only and two at most: '18+' becomes '18' and '123' becomes '12'.
  return (
    <section className={styles.playbook} aria-busy={!state.isLoaded}>
      <header>
        <h2>{say('Ondi playbook', 'Ondis spelregler')}</h2>
        <p>
          {hasCloud
            ? say('Per creator · cloud saved', 'Per modell · sparas i molnet')
            : say('Per creator', 'Per modell')}
        </p>
      </header>
      <Readiness state={state} />
      <PpvOrder desk={desk} isBusy={isBusy} />
      <button type="button" className={styles.voice} onClick={() => setVoiceOpen(true)}>
        <IconWaveSine size={20} stroke={1.6} aria-hidden="true" />
        <strong>Creator Voice Engine</strong>
        <span>
          {say(
            `Profile v${voice.version} · ${voice.analyzedMessageCount} analyzed replies`,
            `Profil v${voice.version} · ${voice.analyzedMessageCount} analyserade svar`,
          )}
        </span>
      </button>
      <ModeSwitch desk={desk} mode={settings.mode} />

      <div className={styles.fields}>
        <TextInput type="time" label={say('Quiet from', 'Tyst tid från')} {...text('quietHoursStart')} />
        <TextInput type="time" label={say('Quiet until', 'Tyst tid till')} {...text('quietHoursEnd')} />
        <DefaultField
          label={say('Time zone', 'Tidszon')}
          fallback="Europe/Stockholm"
          value={settings.timezone}
          onType={(timezone) => desk.edit({ timezone })}
        />
        <DefaultField
          type="number"
          min={1}
          max={500}
          label={say('Daily delivery limit', 'Daglig leveransgräns')}
          fallback="120"
          value={String(settings.autoDailyLimit || '')}
          onType={(limit) => desk.edit({ autoDailyLimit: Number(limit) })}
        />
        <p className={styles.note}>
          {say(
            'Quiet hours and the limit are enforced by the server immediately before delivery.',
            'Tyst tid och gränsen kontrolleras på servern precis innan en leverans.',
          )}
        </p>
        <NativeSelect
          label={say('Reply to messages up to', 'Svara på meddelanden som är högst')}
          description={say(
            'The reply window saves instantly. Older chats are ignored in Auto too.',
            'Tidsgränsen sparas direkt. Äldre chattar ignoreras även i Auto.',
          )}
          inputWrapperOrder={['label', 'input', 'description']}
          disabled={isBusy}
          value={settings.replyMaxAgeMinutes}
          onChange={(event) => void desk.setReplyWindow(Number(event.target.value))}
          data={[
            { value: '60', label: say('1 hour old', '1 timme gamla') },
            { value: '180', label: say('3 hours old', '3 timmar gamla') },
            { value: '360', label: say('6 hours old', '6 timmar gamla') },
            { value: '720', label: say('12 hours old', '12 timmar gamla') },
            { value: '1440', label: say('1 day old', '1 dag gamla') },
          ]}
        />
        <NativeSelect
          label={say('Tone', 'Ton')}
          {...text('tone')}
          data={[
            { value: 'warm', label: say('Warm & playful', 'Varm & lekfull') },
            { value: 'confident', label: say('Confident', 'Självsäker') },
            { value: 'soft', label: say('Soft & intimate', 'Mjuk & nära') },
          ]}
        />
        <NativeSelect
          label={say('Reply length', 'Svarslängd')}
          {...text('replyLength')}
          data={[
            { value: 'short', label: say('Short', 'Kort') },
            { value: 'balanced', label: say('Balanced', 'Balanserad') },
            { value: 'rich', label: say('More personal', 'Mer personlig') },
          ]}
        />
        <TextInput
          inputMode="numeric"
          placeholder="18+"
          label={say('Public chat age', 'Ålder som får sägas i chatten')}
          value={settings.personaAge}
          onChange={(event) =>
            desk.edit({ personaAge: event.target.value.replaceAll(/\D/g, '').slice(0, 2) })
          }
        />
        <TextInput
          placeholder={say('e.g. Sweden', 't.ex. Sverige')}
          label={say('Public chat location', 'Plats som får sägas i chatten')}
          {...text('personaLocation')}
        />
        <p className={styles.note}>
          {say(
            'Ondi never invents identity facts. Empty fields go to manual review.',
            'Ondi hittar aldrig på identitetsuppgifter. Tomma fält går till manuell granskning.',
          )}
        </p>
      </div>

      <Textarea
        rows={9}
        label={say('Teach Ondi exactly how I write', 'Lär Ondi exakt hur jag skriver')}
        description={say(
          'Your examples have highest priority and are saved only for this creator.',
          'Dina egna exempel väger tyngst och sparas endast för vald modell.',
        )}
        placeholder={say(
          'Paste 10–30 real replies, one per line',
          'Klistra in 10–30 riktiga svar, ett per rad',
        )}
        {...lines('pinnedVoiceExamples')}
      />
      <Textarea
        rows={4}
        label={say('Phrases Ondi must never use', 'Fraser Ondi aldrig får använda')}
        placeholder={say(
          'One phrase per line, e.g. wording that feels AI-like',
          'En fras per rad, t.ex. ord som känns AI',
        )}
        {...lines('forbiddenVoicePhrases')}
      />
      <Textarea rows={3} label={say('Forbidden topics', 'Förbjudna ämnen')} {...text('forbiddenTopics')} />
      <Textarea rows={3} label={say('Sales rule', 'Försäljningsregel')} {...text('salesRule')} />

      <footer>
        <div>
          <strong>
            {isAutomatic
              ? say('Automation with guardrails', 'Automatik med bromsar')
              : say('Human in the loop', 'Människa i loopen')}
          </strong>
          <p>
            {isAutomatic
              ? say(
                  'Refusals, uncertainty, complaints and sensitive topics stop automatically.',
                  'Nej, osäkerhet, klagomål och känsliga ämnen stoppas automatiskt.',
                )
              : say(
                  'You review every message before it reaches the customer.',
                  'Du granskar varje meddelande innan det når kunden.',
                )}
          </p>
        </div>
        <WorkButton busy={isBusy} onClick={() => void desk.saveSettings()}>
          {state.busy === 'settings' ? say('Saving…', 'Sparar…') : say('Save playbook', 'Spara spelregler')}
        </WorkButton>
      </footer>
      {isVoiceOpen && <VoiceDialog desk={desk} onClose={() => setVoiceOpen(false)} />}
    </section>
  );
}
