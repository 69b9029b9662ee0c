import type { CreatorChoice, FeaturePreferences, PersonalNotes } from './desktop-bridge.ts';

export const DEFAULT_FEATURE_PREFERENCES: Readonly<FeaturePreferences> = Object.freeze({
  fanEarningsPanel: true,
  chatScriptsButton: true,
  chatEmojiButton: true,
  dailyBriefAutoOpen: true,
  diagnosticsTelemetry: false,
});

export const featureKeys = Object.keys(DEFAULT_FEATURE_PREFERENCES) as (keyof FeaturePreferences)[];

const fieldsOf = (value: unknown) =>
  (value && typeof value === 'object' && !Array.isArray(value) ? value : {}) as Partial<
    Record<string, unknown>
  >;

/** A complete record from any input: each switch as given when that is a boolean, else its default. */
export function sanitizeFeaturePreferences(value: unknown): FeaturePreferences {
  const given = fieldsOf(value);
  const preferences = { ...DEFAULT_FEATURE_PREFERENCES };
  for (const key of featureKeys) {
    const choice = given[key];
    if (typeof choice === 'boolean') preferences[key] = choice;
  }
  return preferences;
}

/** The choice that the input holds; nothing when it holds none. */
export function sanitizeCreatorChoice(value: unknown): CreatorChoice | null {
  const { activeCreatorId, lastCreatorId } = fieldsOf(value);
  const isId = (id: unknown): id is string => typeof id === 'string' && /^[1-9]\d*$/.test(id);
  if (!isId(lastCreatorId)) return null;
  return { activeCreatorId: isId(activeCreatorId) ? activeCreatorId : 'all', lastCreatorId };
}

/** The notes that the input holds; empty ones are left out. */
export function sanitizePersonalNotes(value: unknown): Partial<PersonalNotes> {
  const given = fieldsOf(value);
  const notes = {
    unstoredLanguages: matching<'en' | 'sv'>(given.unstoredLanguages, /^(en|sv)$/),
    briefDays: matching(given.briefDays, /^\d{4}-\d\d-\d\d$/),
  };
  return Object.fromEntries(Object.entries(notes).filter(([, entries]) => Object.keys(entries).length));
}

const matching = <Text extends string = string>(value: unknown, form: RegExp) =>
  Object.fromEntries(
    Object.entries(fieldsOf(value)).filter(
      (entry): entry is [string, Text] => typeof entry[1] === 'string' && form.test(entry[1]),
    ),
  );
