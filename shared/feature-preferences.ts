import type { FeaturePreferences } from './desktop-bridge.ts';

export const DEFAULT_FEATURE_PREFERENCES: Readonly<FeaturePreferences> = Object.freeze({
  fanEarningsPanel: true,
  chatScriptsButton: true,
  chatEmojiButton: true,
  dailyBriefAutoOpen: true,
  diagnosticsTelemetry: false,
});

export const featureKeys = Object.keys(DEFAULT_FEATURE_PREFERENCES) as (keyof FeaturePreferences)[];

/** A complete record from any input: each switch as given when that is a boolean, else its default. */
export function sanitizeFeaturePreferences(value: unknown): FeaturePreferences {
  const given = (value && typeof value === 'object' && !Array.isArray(value) ? value : {}) as Partial<
    Record<string, unknown>
  >;
  const preferences = { ...DEFAULT_FEATURE_PREFERENCES };
  for (const key of featureKeys) {
    const choice = given[key];
    if (typeof choice === 'boolean') preferences[key] = choice;
  }
  return preferences;
}
