/*
 * Draws a group of buttons with the current value marked as pressed, and builds the language and
 * theme switches on it. The group keeps no state of its own: a press hands the option's value to
 * the caller, which stores it in the window's preferences, and the mark moves once the new value
 * comes back as a prop.
 */
import { IconMoon, IconSun } from './icons.ts';
import type { ReactNode } from 'react';
import type { Theme } from '../state/preferences.ts';
import { useTexts, type Language } from '../texts/texts.tsx';
import { usePreferences, useAppWindow } from '../window-context.tsx';
import styles from './choice.module.css';

interface Option<Value> {
  value: Value;
  label: ReactNode;
  /** For options that only show an icon. */
  name?: string;
}

/**
 * The value is also the React key, so no two options may share one. Pressing the option already
 * chosen calls onChange again.
 */
function Choice<Value extends string>(props: {
  label: string;
  value: Value;
  options: Option<Value>[];
  onChange: (value: Value) => void;
}) {
  return (
    <div className={styles.choice} role="group" aria-label={props.label}>
      {props.options.map(({ value, label, name }) => (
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
}

/**
 * The pressed button follows the language that the texts are drawn in.
 */
export function LanguageToggle() {
  const { language, say } = useTexts();
  const { preferences } = useAppWindow();
  return (
    <Choice<Language>
      label={say('Language', 'Språk')}
      value={language}
      options={[
        { value: 'sv', label: 'SV' },
        { value: 'en', label: 'EN' },
      ]}
      onChange={(language) => preferences.setLanguage(language)}
    />
  );
}

export function ThemeToggle() {
  const { say } = useTexts();
  const { preferences } = useAppWindow();
  const { theme } = usePreferences();
  return (
    <Choice<Theme>
      label={say('Color theme', 'Färgtema')}
      value={theme}
      options={[
        { value: 'light', label: <IconSun size={15} />, name: say('Light mode', 'Ljust läge') },
        { value: 'dark', label: <IconMoon size={15} />, name: say('Dark mode', 'Mörkt läge') },
      ]}
      onChange={(theme) => preferences.setTheme(theme)}
    />
  );
}
