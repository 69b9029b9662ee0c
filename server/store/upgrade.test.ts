/*
 * Starts the store on databases in old, half-rebuilt or broken states and checks that the current
 * layout comes out with the right records. The cases build a state by hand, run the same
 * preparation as a start of the service, and compare the result with a database prepared from
 * nothing. Most work in memory; the one about copies needs a real file in a temporary folder,
 * removed after the test. The log mock is shared by the tests, so its calls add up until cleared.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { systemClock } from '../base/clock.ts';
import { fakeClock } from '../../testing/fake-clock.ts';
import { fanAliases, ppvOffers } from './crm-tables.ts';
import { openDatabase, type Store } from './database.ts';
import { PLACEHOLDER_CREATOR_ID } from './defaults.ts';
import { prepareDatabase } from './prepare.ts';
import { allTables, columns, storedDefinition, tableExists } from './schema.ts';
import { createStatement } from './table.ts';
import { createGlobalLayout, fillGlobalLayout } from './testing/old-layouts.ts';

const folders: string[] = [];
// Taking the folders out of the list while removing them matters: rmSync without `force` throws
// for a folder that is already gone, which a later test would run into.
afterEach(() => folders.splice(0).forEach((folder) => rmSync(folder, { recursive: true })));

const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const start = (db: Store) => prepareDatabase(db, { clock: systemClock, log, skipLegacyImport: true });

/** What an insert, an index or a reference could still trip over after an upgrade. */
function expectCurrent(db: Store): void {
  // The yardstick is a new database prepared by the same code, so a column or index added to the
  // table definitions needs no change here.
  const fresh = openDatabase(':memory:');
  start(fresh);
  // Indexes that SQLite makes for keys have no sql and are skipped. The tag index is left out on
  // both sides because giveTagsToAgencies creates it with a statement of its own.
  const indexes = (of: Store) =>
    of
      .all<{ name: string }>(
        `SELECT name FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL ORDER BY name`,
      )
      .map(({ name }) => name)
      .filter((name) => name !== 'idx_tags_agency_name');
  // Sorted, because ALTER TABLE appends a column at the end, where a new table may have it
  // elsewhere.
  for (const { name } of allTables) {
    expect(columns(db, name).sort(), name).toEqual(columns(fresh, name).sort());
  }
  expect(indexes(db)).toEqual(indexes(fresh));
  expect(db.all('PRAGMA foreign_key_check')).toEqual([]);
  // The stored sql is searched, not only the names, since another table's reference may still
  // point to a `_legacy` table. The underscore is escaped because LIKE takes it for any character.
  expect(
    db.all(
      `SELECT name FROM sqlite_schema WHERE sql LIKE '%\\_legacy%' ESCAPE '\\' OR name LIKE '%rebuilt%'`,
    ),
  ).toEqual([]);
  // Reshaping needs enforcement off, and a connection left that way would accept broken references
  // from then on.
  expect(db.value('PRAGMA foreign_keys')).toBe(1);
}

test('a database of the oldest layout becomes current with its records', () => {
  const db = openDatabase(':memory:');
  createGlobalLayout(db);
  fillGlobalLayout(db);
  start(db);

  expectCurrent(db);
  // The upgrade creates this creator for fans whose owner is unknown, so its id has to be looked
  // up.
  const placeholder = db.value<number>('SELECT id FROM creators WHERE platform_creator_id = ?', [
    PLACEHOLDER_CREATOR_ID,
  ]);
  expect(db.all('SELECT id, agency_id, platform, status, avatar_url FROM creators ORDER BY id')).toEqual([
    { id: 1, agency_id: 1, platform: 'fansly', status: 'active', avatar_url: null },
    { id: 4, agency_id: 1, platform: 'fansly', status: 'inactive', avatar_url: null },
    { id: placeholder, agency_id: 1, platform: 'fansly', status: 'needs-context', avatar_url: null },
  ]);
  // Fan 6 gave way to its twin 5, and fan 8 had no platform id to be known by.
  expect(db.all('SELECT id, creator_id, handle, total_spend_cents FROM fans ORDER BY id')).toEqual([
    { id: 5, creator_id: placeholder, handle: 'sky', total_spend_cents: 700 },
    { id: 7, creator_id: placeholder, handle: 'rain', total_spend_cents: 0 },
  ]);
  // What hung on a fan stored twice hangs on the one that stays.
  expect(db.all('SELECT fan_id, handle FROM fan_aliases ORDER BY id')).toEqual([
    { fan_id: 5, handle: 'sky' },
    { fan_id: 5, handle: 'cloud' },
  ]);
  // The old table had no updated_at; it is filled from created_at.
  expect(db.all('SELECT * FROM notes')).toEqual([
    expect.objectContaining({ id: 1, fan_id: 5, body: 'likes blue', updated_at: '2024-02-02 08:00:00' }),
  ]);
  expect(db.all('SELECT id, fan_id, creator_id FROM messages ORDER BY id')).toEqual([
    { id: 1, fan_id: 5, creator_id: placeholder },
    { id: 3, fan_id: 5, creator_id: placeholder },
  ]);
  // Event 2 repeated the hash of 1. Events 3 and 4 stay apart because NULLs never equal each other
  // in a unique key.
  expect(db.all('SELECT id, currency, media_id FROM events ORDER BY id')).toEqual([
    { id: 1, currency: 'USD', media_id: 1 },
    { id: 3, currency: 'USD', media_id: null },
    { id: 4, currency: 'USD', media_id: null },
  ]);
  // Creator 1 had 500 and then 900 for 2024-03-02. The later row wins; a sum would give 1400.
  expect(db.all('SELECT day, currency, total_cents FROM daily_stats ORDER BY day, creator_id')).toEqual([
    { day: '2024-03-01', currency: 'USD', total_cents: 70 },
    { day: '2024-03-02', currency: 'USD', total_cents: 900 },
  ]);
  expect(db.all('SELECT event_type, currency, fan_id FROM revenue_events')).toEqual([
    { event_type: 'event', currency: 'USD', fan_id: 5 },
  ]);
  // Offer 1 is only prepared, so its forced date becomes NULL. Offer 2 pointed to event 2 and
  // follows it to event 1.
  expect(db.all('SELECT id, sent_at, purchase_event_id FROM ppv_offers ORDER BY id')).toEqual([
    { id: 1, sent_at: null, purchase_event_id: null },
    { id: 2, sent_at: '2024-03-02', purchase_event_id: 1 },
  ]);
  expect(db.value('SELECT count(*) FROM ppv_offer_media')).toBe(2);
  // Of the three drafts for message 1 the newest stays; draft 4 has no source message and so
  // competes with none.
  expect(db.all('SELECT id FROM ai_agent_drafts ORDER BY id')).toEqual([{ id: 3 }, { id: 4 }]);
  expect(db.all('SELECT agency_id, body FROM scripts')).toEqual([
    { agency_id: 1, body: expect.stringMatching(/^If you enjoyed this/) as string },
  ]);
  // 'VIP' and 'vip' become one tag. Name and colour come from the earliest link, the row that
  // min(link.rowid) picks in giveTagsToAgencies.
  expect(
    db.all(
      `SELECT link.fan_id, tags.name, tags.color FROM fan_tags link JOIN tags ON tags.id = tag_id ORDER BY fan_id`,
    ),
  ).toEqual([
    { fan_id: 5, name: 'VIP', color: '#111111' },
    { fan_id: 7, name: 'VIP', color: '#111111' },
  ]);
  expect(db.get(`SELECT 1 FROM tags WHERE name = 'Unused'`)).toBeUndefined();
  // Ids of deleted rows stay retired through a rebuild.
  expect(db.run(`INSERT INTO fans (creator_id, platform_fan_id) VALUES (1, 'new')`).id).toBeGreaterThan(90);
});

test('a second start changes nothing', () => {
  const db = openDatabase(':memory:');
  createGlobalLayout(db);
  fillGlobalLayout(db);
  start(db);
  // total_changes counts each row written on this connection, even with equal values, and
  // schema_version rises with each change of the schema. Together they reveal a rewrite that
  // leaves the content the same.
  const state = () => [db.value('SELECT total_changes()'), db.value('PRAGMA schema_version')];
  const before = state();
  start(db);
  expect(state()).toEqual(before);
});

test('without an agency to own them, old records stay as they are and the service starts', () => {
  const db = openDatabase(':memory:');
  createGlobalLayout(db);
  fillGlobalLayout(db);
  // Under this slug the agency isn't taken as the owner of old records, so readingOf has no
  // reading for creators or fans.
  db.run(`UPDATE agencies SET slug = 'studio'`);
  const rows = db.value('SELECT count(*) FROM fans');
  // Starts in earlier tests may have warned through the same mock, and the check below counts
  // calls.
  log.warn.mockClear();
  start(db);
  expect(columns(db, 'fans')).not.toContain('creator_id');
  expect(columns(db, 'creators')).not.toContain('agency_id');
  expect(db.value('SELECT count(*) FROM fans')).toBe(rows);
  // The column could be added without an owner, and its value stays empty until there is one.
  expect(db.value('SELECT agency_id FROM scripts')).toBeNull();
  expect(log.warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('creators, tags, fans'));

  // With an owner available the next start completes what the first one had to leave.
  db.run(`UPDATE agencies SET slug = 'local-agency'`);
  start(db);
  expectCurrent(db);
});

test('tables that refer to one set aside by an older build work again, with all their values', () => {
  const db = openDatabase(':memory:');
  start(db);
  db.exec(`
    INSERT INTO agencies (id, name, slug) VALUES (1, 'Studio', 'studio');
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 1, 'handle:mia');
    INSERT INTO fans (id, creator_id, platform_fan_id) VALUES (1, 1, '1001');
    INSERT INTO notes (fan_id, author_user_id, body, updated_at, deleted_at) VALUES (1, 9, 'x', 'u', 'd')`);
  // A rename rewrites triggers that name the table too; without them only the foreign keys are
  // left pointing to the wrong place.
  for (const { name } of db.all<{ name: string }>(`SELECT name FROM sqlite_schema WHERE type = 'trigger'`)) {
    db.exec(`DROP TRIGGER ${name}`);
  }
  // As older builds did it: the references follow the old table, which then goes.
  for (const name of ['fans', 'messages']) {
    // Read before the rename, after which the stored statement carries the new name.
    const definition = storedDefinition(db, name)!;
    // With enforcement on, dropping the old table would first delete its rows and cascade to those
    // that refer to them.
    db.pragma('foreign_keys = OFF');
    db.exec(`ALTER TABLE ${name} RENAME TO ${name}_legacy`);
    db.exec(definition);
    db.exec(`INSERT INTO ${name} SELECT * FROM ${name}_legacy; DROP TABLE ${name}_legacy`);
    db.pragma('foreign_keys = ON');
  }
  // Proves that the damage is there: fan_aliases still refers to the dropped table. The same
  // insert has to work after the start.
  expect(() => db.run(`INSERT INTO fan_aliases (fan_id, handle) VALUES (1, 'sky')`)).toThrow('fans_legacy');
  start(db);
  expectCurrent(db);
  db.run(`INSERT INTO fan_aliases (fan_id, handle) VALUES (1, 'sky')`);
  // updated_at keeps 'u', so created_at only fills in where no value was stored.
  expect(db.get('SELECT author_user_id, updated_at, deleted_at FROM notes')).toEqual({
    author_user_id: 9,
    updated_at: 'u',
    deleted_at: 'd',
  });
});

// Each is a moment at which an older build was stopped.
test.each<[string, (db: Store) => void]>([
  ['the old table set aside', (db) => db.exec('ALTER TABLE fans RENAME TO fans_legacy')],
  [
    'the new table still empty',
    (db) => {
      // The new table has no rows, so recovery drops it and gives the old one its name back.
      db.exec(
        `ALTER TABLE fans RENAME TO fans_legacy; CREATE TABLE fans (id INTEGER PRIMARY KEY, creator_id INTEGER)`,
      );
    },
  ],
  [
    'the old table copied, but not dropped',
    (db) => {
      // Brought up to date first, so that both tables have the same columns for SELECT *. As the
      // new one has rows, the old becomes fans_leftover and is merged, which must not double the
      // fans.
      start(db);
      const definition = storedDefinition(db, 'fans')!;
      db.pragma('foreign_keys = OFF');
      db.exec(
        `ALTER TABLE fans RENAME TO fans_legacy; ${definition}; INSERT INTO fans SELECT * FROM fans_legacy`,
      );
      db.pragma('foreign_keys = ON');
    },
  ],
  ['offers half copied', (db) => db.exec('CREATE TABLE ppv_offers_v2 AS SELECT * FROM ppv_offers LIMIT 1')],
  [
    'the old offers gone, the new ones not yet named',
    (db) => {
      // Otherwise dropping ppv_offers would take the rows of ppv_offer_media with it by cascade.
      db.pragma('foreign_keys = OFF');
      // The old column names are listed because the new table may order its columns differently,
      // while SELECT * goes by position.
      db.exec(`${createStatement(ppvOffers, 'ppv_offers_v2')};
        INSERT INTO ppv_offers_v2 (${columns(db, 'ppv_offers').join()}) SELECT * FROM ppv_offers; DROP TABLE ppv_offers;
        UPDATE ppv_offers_v2 SET sent_at = NULL WHERE status = 'prepared'`);
      db.pragma('foreign_keys = ON');
    },
  ],
  [
    'tags begun',
    (db) => db.exec('CREATE TABLE tags_scoped (id INTEGER); CREATE TABLE fan_tags_scoped (id INTEGER)'),
  ],
])('a rebuild stopped with %s is finished', (_moment, stop) => {
  const db = openDatabase(':memory:');
  createGlobalLayout(db);
  fillGlobalLayout(db);
  stop(db);
  start(db);
  expectCurrent(db);
  expect(db.all('SELECT id FROM fans ORDER BY id')).toEqual([{ id: 5 }, { id: 7 }]);
  expect(db.value('SELECT count(*) FROM fan_tags')).toBe(2);
  expect(db.all('SELECT id, sent_at FROM ppv_offers ORDER BY id')).toEqual([
    { id: 1, sent_at: null },
    { id: 2, sent_at: '2024-03-02' },
  ]);
});

test('a file is copied aside before its first rebuild, and a failing rebuild leaves its table whole', () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  folders.push(folder);
  const path = join(folder, 'crm.sqlite');
  const db = openDatabase(path);
  createGlobalLayout(db);
  fillGlobalLayout(db);
  // Stands for whatever may stop a rebuild in its middle.
  db.exec(`CREATE VIEW fans_rebuilt AS SELECT 1`);
  const copies = () => readdirSync(folder).filter((name) => name.includes('before-upgrade'));
  // The view occupies the name that the rebuild wants for its new table, so each start fails at
  // the same point. Repeated failures must not pile up copies.
  for (let attempt = 0; attempt < 3; attempt++) expect(() => start(db)).toThrow('fans_rebuilt');
  expect(copies().length).toBeLessThanOrEqual(2);
  // The fill left four fans. Duplicates are cleared before the failing step, so two remain here,
  // while the copy below still has all four.
  expect(db.value('SELECT count(*) FROM fans')).toBe(2);
  expect(tableExists(db, 'fans')).toBe(true);
  expect(columns(db, 'fans')).not.toContain('creator_id');

  const copy = openDatabase(join(folder, copies()[0]!), { readonly: true });
  expect(copy.value('SELECT count(*) FROM fans')).toBe(4);
  copy.close();
  db.exec('DROP VIEW fans_rebuilt');
  start(db);
  expectCurrent(db);
  expect(copies()).not.toEqual([]);
  // A start 31 days later finds the copies old enough to remove; the exact limit isn't tested.
  const later = fakeClock(new Date(Date.now() + 31 * 86_400_000).toISOString());
  prepareDatabase(db, { clock: later, log, skipLegacyImport: true });
  expect(copies()).toEqual([]);
  // Closed before the folder is removed, since Windows refuses to delete a file that is open.
  db.close();
});

test('after a rebuild whatever differs from the cloud’s copy counts as changed here', () => {
  const db = openDatabase(':memory:');
  start(db);
  db.exec("INSERT INTO agencies (name, slug) VALUES ('North', 'north')");
  db.exec(
    'INSERT INTO cloud_revisions (agency_id, revision, is_followed) SELECT MAX(id), 1, 1 FROM agencies',
  );
  // A start that rebuilds nothing must leave the mark alone; otherwise the last check would prove
  // little.
  start(db);
  expect(db.value('SELECT is_followed FROM cloud_revisions')).toBe(1);
  // The columns are the same and only the key is missing, so it is the comparison of constraint
  // texts in isOutdated that causes the rebuild.
  db.exec(`DROP TABLE fan_aliases; ${createStatement({ ...fanAliases, constraints: [] })}`);
  start(db);
  expect(db.value('SELECT is_followed FROM cloud_revisions')).toBe(0);
});
