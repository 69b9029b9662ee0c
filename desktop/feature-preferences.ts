/** The switches of this device, the creator chosen last and notes on who signs in, kept in the user data folder. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DevicePreferences } from '../shared/desktop-bridge.ts';
import {
  DEFAULT_FEATURE_PREFERENCES,
  sanitizeCreatorChoice,
  sanitizeFeaturePreferences,
  sanitizePersonalNotes,
} from '../shared/feature-preferences.ts';
import { replacePrivateFile } from './runtime/private-file.ts';

export { DEFAULT_FEATURE_PREFERENCES, sanitizeFeaturePreferences };

const fileIn = (userDataPath: string) => join(userDataPath, 'feature-preferences.json');

const sanitize = (value: unknown): DevicePreferences => ({
  ...sanitizeFeaturePreferences(value),
  ...sanitizeCreatorChoice(value),
  ...sanitizePersonalNotes(value),
});

/** What is stored; the defaults when the file is missing or unreadable. */
export function readFeaturePreferences(userDataPath: string): DevicePreferences {
  try {
    return sanitize(JSON.parse(readFileSync(fileIn(userDataPath), 'utf8')));
  } catch {
    return { ...DEFAULT_FEATURE_PREFERENCES };
  }
}

export function writeFeaturePreferences(userDataPath: string, patch: object): DevicePreferences {
  const preferences = sanitize({ ...readFeaturePreferences(userDataPath), ...patch });
  replacePrivateFile(fileIn(userDataPath), `${JSON.stringify(preferences, null, 2)}\n`);
  return preferences;
}
