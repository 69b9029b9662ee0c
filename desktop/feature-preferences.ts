/** The switches of this device, kept in the user data folder. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FeaturePreferences } from '../shared/desktop-bridge.ts';
import { DEFAULT_FEATURE_PREFERENCES, sanitizeFeaturePreferences } from '../shared/feature-preferences.ts';
import { replacePrivateFile } from './runtime/private-file.ts';

export { DEFAULT_FEATURE_PREFERENCES, sanitizeFeaturePreferences };

const fileIn = (userDataPath: string) => join(userDataPath, 'feature-preferences.json');

/** The stored switches; the defaults when the file is missing or unreadable. */
export function readFeaturePreferences(userDataPath: string): FeaturePreferences {
  try {
    return sanitizeFeaturePreferences(JSON.parse(readFileSync(fileIn(userDataPath), 'utf8')));
  } catch {
    return { ...DEFAULT_FEATURE_PREFERENCES };
  }
}

export function writeFeaturePreferences(userDataPath: string, patch: object): FeaturePreferences {
  const preferences = sanitizeFeaturePreferences({ ...readFeaturePreferences(userDataPath), ...patch });
  replacePrivateFile(fileIn(userDataPath), `${JSON.stringify(preferences, null, 2)}\n`);
  return preferences;
}
