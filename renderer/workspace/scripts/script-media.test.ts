/*
 * Checks the pure functions that read media, settle what is sold and fill in a fan's name. They
 * are called directly with plain objects, so no page or service is set up.
 */
import { expect, test } from 'vitest';
import { fillFanName } from './fan-name.ts';
import { listScriptMediaItems, normalizeScriptMediaRoles, toScriptMediaItem } from './script-media.ts';

test('a medium reads the same from the vault, from a script and from Fansly', () => {
  // The padded id is trimmed and also fills the absent fansly_media_id. The file name serves as
  // title, and 0.4 seconds round to 0 but are raised to 1.
  const fromVault = toScriptMediaItem({
    id: 7,
    account_media_id: ' 500 ',
    media_id: '600',
    custom_filename: 'beach.mp4',
    local_path: 'https://cdn.example/1',
    media_type: 2,
    duration_seconds: 0.4,
  });
  expect(fromVault).toEqual({
    vault_item_id: 7,
    fansly_media_id: '500',
    account_media_id: '500',
    media_id: '600',
    custom_filename: 'beach.mp4',
    path: 'https://cdn.example/1',
    title: 'beach.mp4',
    mimetype: '',
    media_type: 2,
    duration_seconds: 1,
    role: 'paid',
  });
  // Reading what was already read changes nothing, so stored media can pass through again.
  expect(listScriptMediaItems({ media_items: [fromVault] })).toEqual([fromVault]);
  expect(toScriptMediaItem({ accountMediaId: '500', media: { id: '600' } })).toMatchObject({
    vault_item_id: null,
    account_media_id: '500',
    media_id: '600',
  });
});

test('a price turns previews into what is sold, unless something else is', () => {
  const preview = { media_id: '1', role: 'preview' } as const;
  const roles = (items: object[], cents: number) =>
    normalizeScriptMediaRoles(items, cents).map(({ role }) => role);
  // At 500 cents with previews only, both become paid.
  expect(roles([preview, preview], 500)).toEqual(['paid', 'paid']);
  expect(roles([preview], 0)).toEqual(['preview']);
  // The second medium has no role and counts as paid, so the preview may stay one.
  expect(roles([preview, { media_id: '2' }], 500)).toEqual(['preview', 'paid']);
});

test('a script speaks to the fan by name, by handle or to whoever is there', () => {
  const body = 'Hi {{name}}, {{name}}!';
  // "$&" has a meaning in the replacement text of String.replace; a name must come through
  // literally.
  expect(fillFanName(body, { name: '$& Sam', handle: '@sam' })).toBe('Hi $& Sam, $& Sam!');
  expect(fillFanName(body, { name: '', handle: '@sam' })).toBe('Hi @sam, @sam!');
  expect(fillFanName(body)).toBe('Hi there, there!');
});
