/*
 * Tries `openDatabase` on a real file, since the setting for disk waits is only made for files.
 * Each test gets a new folder, and the connection is closed before the folder is deleted.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openDatabase, type Store } from './database.ts';

let folder: string;
let db: Store;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'database-'));
  // The folder `new` doesn't exist yet, so opening has to create it.
  db = openDatabase(join(folder, 'new', 'crm.sqlite'));
  db.exec('CREATE TABLE notes (body TEXT, number INTEGER)');
});
afterEach(() => {
  db.close();
  rmSync(folder, { recursive: true });
});

test('every write waits for the disk, but for those that needn’t', () => {
  // SQLite reports FULL as 2 and NORMAL as 1.
  const waits = () => db.value('PRAGMA synchronous') === 2;
  expect(waits()).toBe(true);
  for (let time = 0; time < 3; time++) {
    db.runUnsynced('INSERT INTO notes (number) VALUES (1)');
    expect(waits()).toBe(true);
    // Fails for want of parameters after the wait was switched off, so only the `finally` can
    // restore it.
    expect(() => db.runUnsynced('INSERT INTO notes (number) VALUES (?, ?)')).toThrow();
    expect(waits()).toBe(true);
  }
  // Inside a transaction the setting is left alone.
  db.transaction(() => db.runUnsynced('INSERT INTO notes (number) VALUES (1)'));
  expect(waits()).toBe(true);
});

test('numbers and booleans are stored as what they are, also in a text column', () => {
  db.run('INSERT INTO notes VALUES (?, ?)', [123, true]);
  expect(db.all('SELECT body, number FROM notes')).toEqual([{ body: '123', number: 1 }]);
});

test('rows have the columns that their table has now', () => {
  const row = () => db.get('SELECT * FROM notes');
  db.run('INSERT INTO notes VALUES (?, ?)', ['x', null]);
  expect(row()).toEqual({ body: 'x', number: null });
  const change = () => {
    db.exec('ALTER TABLE notes DROP COLUMN body; ALTER TABLE notes ADD COLUMN late DEFAULT 5');
    expect(row()).toEqual({ number: null, late: 5 });
  };
  expect(() =>
    db.transaction(() => {
      change();
      throw new Error('taken back');
    }),
  ).toThrow('taken back');
  // The same SQL text has to be prepared anew after the rollback, or the row would carry the
  // column names read inside the transaction.
  expect(row()).toEqual({ body: 'x', number: null });
  change();
});
