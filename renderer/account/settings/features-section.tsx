/*
 * Lets the user switch the device's features on and off one by one, or put them all back to their
 * defaults. Rows are drawn from featureKeys, with titles and texts from featureTexts. Both toggle
 * and restore go through change, which admits one action at a time and lets the outcome turn its
 * result into a success or an error message. The switches follow the stored preferences, not a
 * local copy.
 */
import { Switch } from '@mantine/core';
import '@mantine/core/styles/Switch.layer.css';
import { useState } from 'react';
import type { FeaturePreferences } from '../../../shared/desktop-bridge.ts';
import { DEFAULT_FEATURE_PREFERENCES, featureKeys } from '../../../shared/feature-preferences.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { useAppWindow, usePreferences } from '../../shell/window-context.tsx';
import { featureTexts } from './features.ts';
import { Row, Rows, Section } from './section.tsx';
import { useOutcome } from './use-outcome.ts';

export function FeaturesSection() {
  const { say } = useTexts();
  const { preferences } = useAppWindow();
  const { features } = usePreferences();
  // One flag for all switches and the restore button, since they share one message area and must
  // not overlap.
  const [busy, setBusy] = useState(false);
  // Separate from the outcome of the settings workspace, so these messages do not turn up in the
  // profile forms.
  const outcome = useOutcome();

  // The action returns the text to show on success; the fallback is handed to the outcome for a
  // failure.
  async function change(fallback: string, action: () => Promise<string>) {
    // This check is what holds back a second click on a switch, because aria-disabled only
    // announces the state and still lets onChange fire.
    if (busy) return;
    setBusy(true);
    await outcome.run(fallback, action);
    // Reached once run has resolved. Until then the switches and the button stay locked.
    setBusy(false);
  }

  const toggle = (key: keyof FeaturePreferences) =>
    change(say('The setting could not be saved.', 'Inställningen kunde inte sparas.'), async () => {
      await preferences.toggleFeature(key, !features[key]);
      return say('Control center updated.', 'Kontrollcentret uppdaterades.');
    });

  const restore = () =>
    change(
      say('Defaults could not be restored.', 'Standardinställningarna kunde inte återställas.'),
      async () => {
        // The second argument is the state wanted, not a request to flip, so a key already at its
        // default stays there. The keys go one after another: if one call rejects, the earlier
        // keys have been reset and the later ones are left as they were.
        for (const key of featureKeys) await preferences.toggleFeature(key, DEFAULT_FEATURE_PREFERENCES[key]);
        return say('Device defaults were restored.', 'Enhetens standardinställningar återställdes.');
      },
    );

  return (
    <Section
      caption={say('DOVRA CONTROL CENTER', 'DOVRA KONTROLLCENTER')}
      title={say('Your workspace, your way', 'Din arbetsyta, på ditt sätt')}
      text={say(
        'Choose which smart tools appear in the Fansly workspace. Every change applies instantly.',
        'Styr vilka smarta verktyg som syns i Fansly-arbetsytan. Alla ändringar gäller direkt.',
      )}
    >
      <Rows>
        {featureKeys.map((key) => {
          // The pair is spread into say, which takes the English text first and the Swedish
          // second.
          const title = say(...featureTexts[key].title);
          const isOn = features[key] !== false;
          return (
            <Row key={key} label={title} text={say(...featureTexts[key].text)}>
              <Switch
                checked={isOn}
                withThumbIndicator={false}
                // Not disabled: that would take the keyboard's focus away with every change.
                aria-disabled={busy || undefined}
                aria-label={`${title}: ${isOn ? say('on', 'på') : say('off', 'av')}`}
                onChange={() => void toggle(key)}
              />
            </Row>
          );
        })}
        <Row
          label={say('Local choices on this device', 'Lokala val på den här enheten')}
          text={say(
            'These controls do not change CRM data, Fansly data or purchases. Diagnostics are shared only when you explicitly enable the control above.',
            'Reglagen ändrar inte CRM-data, Fansly-data eller köp. Diagnostik delas endast när du själv aktiverar reglaget ovan.',
          )}
        />
      </Rows>
      <Notice tone="good">{outcome.success}</Notice>
      <Notice tone="bad">{outcome.error}</Notice>
      <div>
        <WorkButton variant="default" busy={busy} onClick={() => void restore()}>
          {say('Restore device defaults', 'Återställ enhetens standardval')}
        </WorkButton>
      </div>
    </Section>
  );
}
