/*
 * Writes preferences into temporary folders and reads them back, to show what survives the way
 * through the sanitizers and the file. A write merges its patch over what is stored and cleans the
 * result as a whole, so a bad value can cost a stored one. The folder's listing shows whether a
 * write left other files behind.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import {
  DEFAULT_FEATURE_PREFERENCES,
  readFeaturePreferences,
  writeFeaturePreferences,
} from './feature-preferences.ts';

// The cut-off text fails to parse and ends in the catch. The list, the number and null do parse,
// but hold no switches, and the text "false" is no boolean.
test.each(['', '{"fanEarn', '[true]', '7', 'null', '{"chatEmojiButton":"false"}'])(
  'a file holding %j reads as the defaults',
  (text) => {
    const folder = temporaryFolder();
    writeFileSync(join(folder, 'feature-preferences.json'), text);
    expect(readFeaturePreferences(folder)).toEqual(DEFAULT_FEATURE_PREFERENCES);
  },
);

test('a patch changes its own switches, and only to booleans', () => {
  // This folder doesn't exist yet, so the first write has to create it.
  const folder = join(temporaryFolder(), 'new');
  writeFeaturePreferences(folder, { dailyBriefAutoOpen: false, diagnosticsTelemetry: true });
  // The patch replaces the stored true before cleaning, so 'yes' brings diagnosticsTelemetry to
  // its default, not back to true.
  const stored = writeFeaturePreferences(folder, { diagnosticsTelemetry: 'yes', unknown: true });
  expect(stored).toEqual({ ...DEFAULT_FEATURE_PREFERENCES, dailyBriefAutoOpen: false });
  expect(readFeaturePreferences(folder)).toEqual(stored);
  expect(readdirSync(folder)).toEqual(['feature-preferences.json']);
  expect(readFileSync(join(folder, 'feature-preferences.json'), 'utf8')).toMatch(
    /^\{\n {2}"fanEarningsPanel": true,/,
  );
});

test('the creator chosen last stays beside the switches, until nobody is chosen', () => {
  const folder = temporaryFolder();
  const choice = { activeCreatorId: 'all', lastCreatorId: '7' };
  writeFeaturePreferences(folder, choice);
  writeFeaturePreferences(folder, { dailyBriefAutoOpen: false });
  expect(readFeaturePreferences(folder)).toMatchObject({ ...choice, dailyBriefAutoOpen: false });
  // The patch names lastCreatorId alone, yet activeCreatorId is expected to go with it.
  expect(writeFeaturePreferences(folder, { lastCreatorId: '' })).toEqual({
    ...DEFAULT_FEATURE_PREFERENCES,
    dailyBriefAutoOpen: false,
  });
});

test('notes on people stay beside the switches, and nothing else gets in with them', () => {
  const folder = temporaryFolder();
  writeFeaturePreferences(folder, { unstoredLanguages: { 'ada@example.com': 'sv', 'bo@example.com': 'de' } });
  // Entries are judged one by one: a bad one is dropped while its neighbour in the same record
  // stays.
  writeFeaturePreferences(folder, { briefDays: { 'ada@example.com': '2026-12-26', 'bo@example.com': {} } });
  expect(readFeaturePreferences(folder)).toEqual({
    ...DEFAULT_FEATURE_PREFERENCES,
    unstoredLanguages: { 'ada@example.com': 'sv' },
    briefDays: { 'ada@example.com': '2026-12-26' },
  });
  expect(writeFeaturePreferences(folder, { unstoredLanguages: {} })).not.toHaveProperty('unstoredLanguages');
});

test('a write that fails says so and leaves nothing behind', () => {
  const folder = temporaryFolder();
  // A folder in the file's place reads as the defaults but can't be replaced by a file, so the
  // write gets as far as the replacing and fails there.
  mkdirSync(join(folder, 'feature-preferences.json'));
  expect(() => writeFeaturePreferences(folder, {})).toThrow();
  expect(readdirSync(folder)).toEqual(['feature-preferences.json']);
});
