/*
 * Runs the path setup on real files below a temporary folder, which is both the home and the
 * parent of the user data. `prepare` has already run it once when it returns; `run` is a further
 * start with the same options and clock. The tests cover the choice between file and memory, what
 * becomes of local files once memory is chosen, and the copy of an older database.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { legacyDatabasePath } from '../../shared/legacy-profile.ts';
import { prepareRuntimePaths } from './paths.ts';

function prepare({ env = {}, packaged = false, root = temporaryFolder() }) {
  const userDataPath = join(root, 'Dovra');
  const clock = fakeClock();
  const run = () => prepareRuntimePaths({ env, packaged, userDataPath, home: root, clock });
  return { run, clock, data: join(userDataPath, 'data'), ...run() };
}

// Without a named file, only an installed app goes to memory, and there `DOVRA_CLOUD_ONLY` must be
// '0' to prevent it. A chosen skip of '0' is a non-empty string, so it wins over the default of
// '1'.
test.each([
  { name: 'development', packaged: false, env: {}, database: 'file', cloudOnly: '0', skipLegacy: '0' },
  {
    name: 'development in the cloud',
    env: { DOVRA_CLOUD_ONLY: '1' },
    database: 'file',
    cloudOnly: '1',
    skipLegacy: '0',
  },
  { name: 'installed', packaged: true, env: {}, database: ':memory:', cloudOnly: '1', skipLegacy: '1' },
  {
    name: 'installed, local',
    packaged: true,
    env: { DOVRA_CLOUD_ONLY: '0' },
    database: 'file',
    cloudOnly: '0',
    skipLegacy: '0',
  },
  {
    name: 'a chosen skip',
    packaged: true,
    env: { DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: '0' },
    database: ':memory:',
    cloudOnly: '1',
    skipLegacy: '0',
  },
])('$name: the database is $database', ({ packaged, env, database, cloudOnly, skipLegacy }) => {
  const { databasePath, serviceEnvironment, data, run } = prepare({ packaged, env });
  expect(databasePath).toBe(database === 'file' ? join(data, 'crm.sqlite') : database);
  expect(serviceEnvironment).toEqual({
    CRM_DATABASE_PATH: databasePath,
    DOVRA_CLOUD_ONLY: cloudOnly,
    DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: skipLegacy,
    // A file keeps unsaved work itself.
    DOVRA_UNSAVED_WORK_PATH: database === 'file' ? '' : join(data, '../unsaved-work'),
  });
  expect(run()).toEqual({ databasePath, serviceEnvironment });
});

test('an installed app uses a database file that the environment names', () => {
  const file = join(temporaryFolder(), 'new/own.sqlite');
  const { databasePath, serviceEnvironment } = prepare({ packaged: true, env: { CRM_DATABASE_PATH: file } });
  expect(databasePath).toBe(file);
  expect(existsSync(dirname(file))).toBe(true);
  // The skip follows the database and not the cloud setting, so '1' and '0' stand side by side
  // here.
  expect(serviceEnvironment).toMatchObject({
    DOVRA_CLOUD_ONLY: '1',
    DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: '0',
  });
});

test('local files that the cloud replaces are kept, and later ones beside them', () => {
  const { run, data, clock } = prepare({ packaged: true });
  const retire = (text: string) => {
    mkdirSync(data, { recursive: true });
    for (const name of ['crm.sqlite', 'crm.sqlite-wal']) writeFileSync(join(data, name), text);
    run();
    // The folder is named by the time of the run. Without this second both runs would share one,
    // and the later files would replace the first.
    clock.advance(1000);
  };
  retire('first');
  retire('second');
  expect(readdirSync(data)).toEqual(['retired']);
  // Names made of times sort the oldest first, which the order of the texts relies on.
  const kept = readdirSync(join(data, 'retired')).sort();
  const texts = kept.map((folder) => readFileSync(join(data, 'retired', folder, 'crm.sqlite-wal'), 'utf8'));
  expect(texts).toEqual(['first', 'second']);
});

test('the database of an older build comes over with changes that only its write-ahead file holds', () => {
  const root = temporaryFolder();
  const legacy = legacyDatabasePath(root);
  mkdirSync(dirname(legacy), { recursive: true });
  const open = new Database(legacy);
  open.pragma('journal_mode = WAL');
  open.exec("CREATE TABLE creators (name TEXT); INSERT INTO creators VALUES ('Ada')");

  // This must run while `open` is still open. Closing the last connection moves the row into the
  // database and removes the write-ahead file, and then copying the database alone would pass too.
  const { databasePath, run } = prepare({ root });
  open.close();
  const copy = new Database(databasePath);
  expect(copy.prepare('SELECT name FROM creators').all()).toEqual([{ name: 'Ada' }]);
  copy.exec("INSERT INTO creators VALUES ('Bea')");
  copy.close();

  // A database that is already there is left alone. Copying again would bring back Ada only, and
  // Bea would be lost.
  run();
  expect(new Database(databasePath).prepare('SELECT name FROM creators').all()).toHaveLength(2);
});
