/*
 * Runs the start-up preparation on a new database while an older one lies in a temporary home
 * folder, and checks which creators are taken over. Before each test both databases are made with
 * the import switched off, each with one member. The tests then call start, which imports unless
 * told otherwise, and look at the creators, the manifest file and the log. Failures are staged by
 * putting folders where files are expected.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { legacyDatabasePath, sessionManifestName } from '../../shared/legacy-profile.ts';
import { fakeClock } from '../../testing/fake-clock.ts';
import { openDatabase, type Store } from './database.ts';
import { prepareDatabase } from './prepare.ts';

const clock = fakeClock();
const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
let home: string;
let db: Store;
/**
 * A function, because home changes before each test.
 */
const manifest = () => join(home, 'new', sessionManifestName);
const legacyPath = () => legacyDatabasePath(home);
const start = (skipLegacyImport = false) => prepareDatabase(db, { clock, log, home, skipLegacyImport });
const creators = () => db.all('SELECT * FROM creators ORDER BY id');

/**
 * The user id is 3 in both databases, but agency, namespace and the case of the address differ, so
 * the import has to match members by address without regard to case.
 */
function withMember(store: Store, agency: number, namespace: string | null, email: string): void {
  store.run('INSERT INTO agencies (id, name, slug, session_namespace) VALUES (?, ?, ?, ?)', [
    agency,
    'A',
    `a${agency}`,
    namespace,
  ]);
  store.run(`INSERT INTO users (id, email, password_hash, display_name) VALUES (3, ?, '', 'Ann')`, [email]);
  store.run('INSERT INTO agency_memberships (agency_id, user_id) VALUES (?, 3)', [agency]);
}

beforeEach(() => {
  vi.clearAllMocks();
  home = mkdtempSync(join(tmpdir(), 'legacy-'));
  const legacy = openDatabase(legacyPath());
  prepareDatabase(legacy, { clock, log, skipLegacyImport: true });
  withMember(legacy, 4, 'n1', 'Ann@example.org');
  // The rows cover the choices of the import: mia is hidden and has an empty connection status,
  // zoe is inactive and has to stay behind, and kim is removed but still comes along.
  legacy.exec(`
    INSERT INTO creators (id, agency_id, platform_creator_id, handle, status, is_visible, connection_status) VALUES
      (7, 4, 'handle:mia', 'mia', 'active', 0, ''), (8, 4, 'handle:zoe', 'zoe', 'inactive', 1, 'manual'),
      (9, 4, 'handle:kim', 'kim', 'removed', 1, 'manual')`);
  legacy.close();
  db = openDatabase(join(home, 'new', 'crm.sqlite'));
  prepareDatabase(db, { clock, log, skipLegacyImport: true });
  withMember(db, 1, 'n2', 'ann@example.org');
});
afterEach(() => {
  db.close();
  rmSync(home, { recursive: true });
});

test('an agency without creators takes over those of the older app folder, with their sign-ins', () => {
  // With the import switched off nothing may be taken over, although the older database is there.
  start(true);
  expect(creators()).toEqual([]);
  start();
  // Creators 7 and 9 become 1 and 2. The empty connection status turns into 'connected', while
  // is_visible keeps its 0 and does not fall back to 1.
  expect(creators()).toEqual([
    expect.objectContaining({
      id: 1,
      agency_id: 1,
      handle: 'mia',
      is_visible: 0,
      connection_status: 'connected',
      connection_source: 'webview',
    }),
    expect.objectContaining({ id: 2, handle: 'kim', status: 'removed', connection_status: 'manual' }),
  ]);
  expect(JSON.parse(readFileSync(manifest(), 'utf8'))).toEqual({
    version: 1,
    createdAt: clock.now(),
    migrations: [
      { creatorId: 1, from: 'persist:fansly-crm-n1-creator-7', to: 'persist:fansly-crm-n2-creator-1' },
      { creatorId: 2, from: 'persist:fansly-crm-n1-creator-9', to: 'persist:fansly-crm-n2-creator-2' },
    ],
  });
  // The mask strips the file type bits, leaving the permissions: read and write for the owner
  // alone.
  expect(statSync(manifest()).mode & 0o777).toBe(0o600);
  expect(log.info).toHaveBeenCalledWith(
    '[dovra] restored 2 legacy creator connection(s) for ann@example.org',
  );

  // With the manifest gone, a second import would show by writing it again. The agency has
  // creators by now, so nothing happens.
  rmSync(manifest());
  start();
  expect(existsSync(manifest())).toBe(false);
});

test('creators whose manifest can not be written are not imported yet', () => {
  // A folder that is not empty can not be replaced by the rename, so writing the manifest fails
  // inside the transaction and the inserted creators are rolled back.
  mkdirSync(join(manifest(), 'in the way'), { recursive: true });
  start();
  expect(creators()).toEqual([]);
  expect(log.warn).toHaveBeenCalledWith(
    expect.stringContaining('[dovra] legacy creator migration skipped: '),
  );
  // Once the way is clear, the next start imports both creators, which shows that the failure left
  // nothing behind to block it.
  rmSync(manifest(), { recursive: true });
  start();
  expect(creators()).toHaveLength(2);
  expect(existsSync(manifest())).toBe(true);
});

test('a file that is no database stops nothing', () => {
  // A folder passes the check for existence but can not be opened as a database, so the failure
  // comes from the opening and has to end as a warning.
  rmSync(legacyPath());
  mkdirSync(legacyPath());
  start();
  expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('migration skipped'));
});
