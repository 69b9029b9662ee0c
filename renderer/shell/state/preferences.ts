/*
 * Holds the window's language, theme and feature switches in one store with two places behind it.
 * Language and theme are read from the window's memory at creation or just before, and written
 * back on changes. Features and the app's version come from the desktop bridge once `start` is
 * called; until then the features are the defaults.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DesktopBridge, FeaturePreferences } from '../../../shared/desktop-bridge.ts';
import {
  DEFAULT_FEATURE_PREFERENCES,
  featureKeys,
  sanitizeFeaturePreferences,
} from '../../../shared/feature-preferences.ts';
import type { MemoryStorage } from '../memory-storage.ts';
import { isLanguage, type Language } from '../texts/texts.tsx';

export type Theme = 'light' | 'dark';

export interface PreferencesState {
  language: Language;
  theme: Theme;
  features: FeaturePreferences;
  /** True once the desktop shell has answered or failed; at once without one. */
  featuresLoaded: boolean;
  /** Empty until the desktop shell has told it. */
  appVersion: string;
}

export interface Preferences {
  state: StoreApi<PreferencesState>;
  /** True when this window had no language of its own yet, so that the account's may decide. */
  startedWithoutLanguage: boolean;
  start(): void;
  setLanguage(language: Language): void;
  setTheme(theme: Theme): void;
  /** Shows the switch's new position at once; when it can't be stored, it goes back and the error passes on. */
  toggleFeature(key: keyof FeaturePreferences, value: boolean): Promise<FeaturePreferences>;
}

/**
 * `prefersLight` is asked just when the memory holds neither of the two known words.
 */
export function readStoredTheme(memory: MemoryStorage, prefersLight: () => boolean): Theme {
  const stored = memory.getItem('dovraTheme');
  if (stored === 'light' || stored === 'dark') return stored;
  return prefersLight() ? 'light' : 'dark';
}

export function createPreferences(memory: MemoryStorage, bridge: DesktopBridge, theme: Theme): Preferences {
  // A stored value that `isLanguage` refuses gives English, yet counts as a language the window
  // had: `startedWithoutLanguage` is true for null alone.
  const stored = memory.getItem('dovraLanguage');
  const state = createStore<PreferencesState>(() => ({
    language: isLanguage(stored) ? stored : 'en',
    theme,
    features: { ...DEFAULT_FEATURE_PREFERENCES },
    featuresLoaded: !bridge.getFeaturePreferences,
    appVersion: '',
  }));
  const remember = ({ language, theme }: PreferencesState) => {
    memory.setItem('dovraLanguage', language);
    memory.setItem('dovraTheme', theme);
  };
  // Writes the fallback language too, so the next window on this memory no longer starts without
  // one. `stored` has to be read before this line.
  remember(state.getState());
  state.subscribe(remember);

  return {
    state,
    startedWithoutLanguage: stored === null,
    start() {
      void bridge.getAppVersion?.().then(
        (version) => state.setState({ appVersion: String(version ?? '') }),
        () => undefined,
      );
      // A failed read also ends the loading, and the defaults stay in force.
      void bridge.getFeaturePreferences?.().then(
        (answer) => state.setState({ features: sanitizeFeaturePreferences(answer), featuresLoaded: true }),
        () => state.setState({ featuresLoaded: true }),
      );
    },
    setLanguage: (language) => state.setState({ language }),
    setTheme: (theme) => state.setState({ theme }),
    async toggleFeature(key, value) {
      // Taken before the switch moves, because this is the set that a failure puts back.
      const previous = state.getState().features;
      if (!featureKeys.includes(key)) return previous;
      state.setState({ features: { ...previous, [key]: value } });
      try {
        const answer = await bridge.setFeaturePreferences?.({ [key]: value });
        // The shell's answer replaces the whole set, so what it really stored wins over the
        // position shown in advance. Without an answer, the switch stays where the user put it.
        if (answer && typeof answer === 'object')
          state.setState({ features: sanitizeFeaturePreferences(answer) });
      } catch (error) {
        state.setState({ features: previous });
        throw error;
      }
      return state.getState().features;
    },
  };
}
