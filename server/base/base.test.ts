/*
 * Checks the small helpers that the rest of the server builds on: settings files, log redaction,
 * lenient value readers, stored times and list pages. Most tests feed a helper a row of good, odd
 * and broken inputs and compare all results at once, so the position in the expected list tells
 * which input failed. Only the first test touches the disk, in a temporary folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Request, Response } from 'express';
import { describe, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { parseInstant } from './clock.ts';
import { findAppRoot, loadEnvironment } from './env-files.ts';
import { listPage, pageCursor, sendListPage } from './list-page.ts';
import { createLog } from './log.ts';
import { readSettings } from './settings.ts';
import { boolish, cents, parseJsonArray, safeJson, toNullableInt, toText } from './values.ts';

test('the environment beats .env.local, which beats .env; a variable set to nothing stays so', () => {
  const root = temporaryFolder();
  writeFileSync(join(root, 'package.json'), '{}');
  // The doubled backslash writes `\n` as two characters into the file; the parser makes a line
  // break of them because the value is in double quotes.
  writeFileSync(join(root, '.env'), 'A=file\nB=file\nC="two\\nlines"\nexport D=file # comment\nE=file');
  writeFileSync(join(root, '.env.local'), 'A=local\nB=local');
  expect(loadEnvironment(root, { A: 'process', E: '' })).toEqual({
    A: 'process',
    B: 'local',
    C: 'two\nlines',
    D: 'file',
    E: '',
  });
  // The new folders hold no `package.json`, so the search has to climb two levels to the root.
  mkdirSync(join(root, 'build/server'), { recursive: true });
  expect(findAppRoot(join(root, 'build/server'))).toBe(root);
});

test('settings: floors, defaults that follow others, exact switches, and a warning for a number that is none', () => {
  const warnings: string[] = [];
  const read = (env: NodeJS.ProcessEnv) => readSettings(env, '/app', (message) => warnings.push(message));
  expect(read({})).toMatchObject({
    port: 3000,
    appBaseUrl: 'http://localhost:3000',
    publicAppUrl: 'http://localhost:3000',
    databasePath: join('/app', 'data', 'crm.sqlite'),
  });
  // Switches match exactly: `Production` with a capital and `true` both leave theirs off. Times
  // below their floor are raised, such as 500 ms to 1000.
  expect(
    read({
      PORT: 'eighty',
      NODE_ENV: 'Production',
      DOVRA_CLOUD_ONLY: 'true',
      DOVRA_CLOUD_SESSION_VALIDATION_TTL_MS: '500',
      DOVRA_CLOUD_SESSION_OFFLINE_GRACE_MS: '10',
      DOVRA_CLOUD_STATE_VERIFIED_GRACE_MS: '10',
      DOVRA_AUTH_API_URL: 'https://cloud.example/api/mobile/',
      CRM_DATABASE_PATH: '',
    }),
  ).toMatchObject({
    port: 3000,
    isProduction: false,
    cloudOnlyDesktop: false,
    sessionValidationTtlMs: 1000,
    sessionOfflineGraceMs: 1000,
    stateVerifiedGraceMs: 30_000,
    cloudAuthApiUrl: 'https://cloud.example/api/mobile',
  });
  // Both reads share the list, so this also shows that the defaults and the raised times give no
  // warning.
  expect(warnings).toEqual(['PORT is no number ("eighty"); using 3000']);
});

test('no secret leaves in a log line', () => {
  const output = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  // An empty secret, as from a setting left blank, must be passed over and not match between all
  // characters.
  const log = createLog(['s3cret-token', ''], output);
  log.warn(
    'sent s3cret-token to postgres://dovra:hunter2@db/x?token=abc&y=1',
    new Error('Bearer abc.def refused'),
  );
  // Neither `hunter2` nor `abc` was named as a secret; they are caught by where they stand in the
  // text. Of the error, only the message is logged.
  expect(output.warn).toHaveBeenCalledWith(
    'sent [redacted] to postgres://dovra:[redacted]@db/x?token=[redacted]&y=1',
    'Bearer [redacted] refused',
  );
});

test('lenient readers', () => {
  // 1.005 gives 100 and not 101, because the nearest binary number lies slightly below it.
  expect([1.005, '2.50', null, '', -1.5, 'free', {}].map(cents)).toEqual([100, 250, 0, 0, -150, 0, 0]);
  expect([true, 1, '1', 'true', 'TRUE', 'yes', 2, null].map(boolish)).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
  // Only whole numbers above zero count as ids, which `scopedCreatorId` relies on to refuse
  // anything else that an owner asks for.
  expect(['3', 3, '0', -1, 1.5, 'x', true, null].map(toNullableInt)).toEqual([
    3,
    3,
    null,
    null,
    null,
    null,
    null,
    null,
  ]);
  // Valid JSON that is neither an object nor an array, like `"text"`, also gives the empty object.
  expect(['{"a":1}', '[1]', '"text"', '{', ''].map(safeJson)).toEqual([{ a: 1 }, [1], {}, {}, {}]);
  expect([parseJsonArray([1]), parseJsonArray('[2]'), parseJsonArray('{}', ['x'])]).toEqual([
    [1],
    [2],
    ['x'],
  ]);
  expect([12, 'a', {}, ['a'], null].map(toText)).toEqual(['12', 'a', '', '', '']);
});

test('both stored forms of an instant mean UTC', () => {
  // Without the added `Z`, the form with a blank would be read as local time, and the two would
  // agree only where local time is UTC.
  expect(parseInstant('2026-03-10 12:00:00')).toBe(parseInstant('2026-03-10T12:00:00.000Z'));
  expect(parseInstant('soon')).toBeNaN();
});

describe('list pages', () => {
  // A limit of 0 is a readable number, so it is raised to 1 and doesn't become the default 80. The
  // cursor for -4 decodes well but isn't all digits, so it means offset 0.
  test.each([
    [{}, { limit: 80, offset: 0 }],
    [
      { limit: '0', cursor: pageCursor(40) },
      { limit: 1, offset: 40 },
    ],
    [
      { limit: '1000', cursor: Buffer.from('-4').toString('base64url') },
      { limit: 200, offset: 0 },
    ],
    [
      { limit: '12 rows', cursor: 'nonsense' },
      { limit: 12, offset: 0 },
    ],
  ])('%j is read as %j', (query, expected) => {
    expect(listPage({ query } as Request)).toEqual(expected);
  });

  test('the next cursor is there only when there is more', () => {
    const send = (rows: number[], offset: number, total: number) => {
      const headers: Record<string, string> = {};
      const response = {
        // `sendListPage` calls `set` both with an object and with a name and value, so both forms
        // are collected here.
        set: (name: string | object, value?: string) =>
          Object.assign(headers, typeof name === 'string' ? { [name]: value } : name),
        json: vi.fn(),
      };
      sendListPage(response as unknown as Response, rows, { limit: 2, offset, total });
      return [headers['X-Next-Cursor'], response.json.mock.calls[0]![0]];
    };
    // Three rows for a limit of 2 show that there is more: two are sent, and the cursor points to
    // offset 2.
    expect(send([1, 2, 3], 0, 4)).toEqual([pageCursor(2), [1, 2]]);
    // Offset 2 plus two rows reaches the total of 4, and no extra row came, so there is no cursor.
    expect(send([3, 4], 2, 4)).toEqual([undefined, [3, 4]]);
  });
});
