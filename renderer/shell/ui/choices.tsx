/*
 * Shows alternatives as toggle buttons and uses them for the language and the theme. Options are
 * tuples of value, label and an optional name. Data goes round in a circle: the current value
 * comes in from the texts or the preferences, a press sends the new one to a preferences setter,
 * and the buttons keep nothing between renders.
 */
import { IconMoon, IconSun } from './icons.ts';
import type { ReactNode } from 'react';
import type { Theme } from '../state/preferences.ts';
import { useTexts, type Language } from '../texts/texts.tsx';
import { usePreferences, useAppWindow } from '../window-context.tsx';
import styles from './choices.module.css';

/**
 * Numbers are allowed as well as strings; values are compared with ===, so 1 and '1' would be
 * different options.
 */
interface ChoicesProps<Value extends string | number> {
  label: string;
  value: Value;
  /** An option that only shows an icon has a name of its own. */
  options: readonly (readonly [value: Value, label: ReactNode, name?: string])[];
  onChange: (value: Value) => void;
}

/** A few alternatives side by side. */
export const Choices = <Value extends string | number>(props: ChoicesProps<Value>) => (
  <div className={styles.choices} role="group" aria-label={props.label}>
    {props.options.map(([value, label, name]) => (
      <button
        key={value}
        type="button"
        aria-label={name}
        title={name}
        aria-pressed={value === props.value}
        onClick={() => props.onChange(value)}
      >
        {label}
      </button>
    ))}
  </div>
);

export function LanguageToggle() {
  const { language, say } = useTexts();
  const { preferences } = useAppWindow();
  return (
    <Choices<Language>
      label={say('Language', 'Språk')}
      value={language}
      options={[
        ['sv', 'SV'],
        ['en', 'EN'],
      ]}
      onChange={(language) => preferences.setLanguage(language)}
    />
  );
}

/**
 * Both labels are bare icons, so the third entry gives each button its accessible name and its
 * tooltip.
 */
export function ThemeToggle() {
  const { say } = useTexts();
  const { preferences } = useAppWindow();
  const { theme } = usePreferences();
  return (
    <Choices<Theme>
      label={say('Color theme', 'Färgtema')}
      value={theme}
      options={[
        ['light', <IconSun size={15} />, say('Light mode', 'Ljust läge')],
        ['dark', <IconMoon size={15} />, say('Dark mode', 'Mörkt läge')],
      ]}
      onChange={(theme) => preferences.setTheme(theme)}
    />
  );
}
