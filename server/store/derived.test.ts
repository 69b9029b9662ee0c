/*
 * Checks that tables kept up to date by triggers end up equal to tables filled from scratch. It
 * runs 1500 generated writes against a database in memory, takes a snapshot of the derived tables,
 * drops some triggers to force a rebuild and compares the two. Between these steps it also shows
 * that an intact set of tables is not rebuilt.
 */
import { expect, test } from 'vitest';
import { systemClock } from '../base/clock.ts';
import { openDatabase } from './database.ts';
import { prepareDatabase } from './prepare.ts';
import { ensureRunningTotals } from './running-totals.ts';

const log = { info() {}, warn() {}, error() {} };

test('after any mix of writes the derived tables hold what they would hold if made anew', () => {
  const db = openDatabase(':memory:');
  prepareDatabase(db, { clock: systemClock, log, skipLegacyImport: true });
  db.exec(`
    INSERT INTO agencies (id, name, slug) VALUES (1, 'A', 'a');
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 1, 'x'), (2, 1, 'y'), (3, 1, 'z')`);

  // A fixed seed makes each run choose the same writes. The first draw sets seed to 7 * 48271 =
  // 337897, so random(10) would give 7. The product stays below 2^53, so the arithmetic is exact.
  let seed = 7;
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  // Picks a row by scrambling the ids: with multiplier 2 the ids 1, 50 and 51 sort as 2, 100 and
  // 1, so 51 is chosen. On an empty table it yields NULL, and an update or delete by that id
  // matches nothing.
  const some = (table: string) => `(SELECT id FROM ${table} ORDER BY (id * ${random(97) + 1}) % 101 LIMIT 1)`;
  // Times fall within about eleven and a half days and come in both stored forms, with T and Z or
  // with a space. They do not follow the order of ids, so the newest id may carry an older time.
  const time = () => {
    const iso = new Date(Date.UTC(2026, 2, 1) + random(1e9)).toISOString();
    return random(2) ? iso : iso.slice(0, 19).replace('T', ' ');
  };
  const writes: [number, () => string][] = [
    [
      30,
      () => `INSERT INTO fans (creator_id, platform_fan_id, handle, total_spend_cents, updated_at)
       VALUES (${1 + random(3)}, '${random(1e6)}', 'fan${random(99)}', ${random(99)}, '${time()}')`,
    ],
    [
      60,
      () => `INSERT OR IGNORE INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
       VALUES (1, ${some('fans')}, '${['inbound', 'outbound'][random(2)]}', 'x', '${time()}', '${random(50)}')`,
    ],
    [
      60,
      () => `INSERT OR IGNORE INTO events (creator_id, fan_id, type, amount_cents, created_at, source_hash)
       VALUES (1, ${some('fans')}, '${['tip', 'renewal'][random(2)]}', ${random(99)}, '${time()}', '${random(50)}')`,
    ],
    [
      9,
      () => `INSERT OR REPLACE INTO messages (id, creator_id, fan_id, direction, body, created_at, source_hash)
       VALUES (${some('messages')}, 1, ${some('fans')}, 'inbound', 'x', '${time()}', '${random(50)}')`,
    ],
    [
      9,
      () => `INSERT OR REPLACE INTO fans (id, creator_id, platform_fan_id, handle, created_at, updated_at)
       VALUES (${some('fans')}, 1, '${random(1e6)}', 'fan${random(99)}', '${time()}', '${time()}')`,
    ],
    [
      20,
      () => `INSERT INTO revenue_events (creator_id, event_type, amount_cents, source_hash)
       VALUES (${1 + random(3)}, 'tip', ${random(99) - 9}, '${seed}')`,
    ],
    [
      20,
      () => `UPDATE fans SET handle = 'renamed${random(9)}', last_seen_at = '${time()}', updated_at = '${time()}',
       total_spend_cents = total_spend_cents + 5 WHERE id = ${some('fans')}`,
    ],
    [3, () => `UPDATE fans SET creator_id = 2 WHERE id = ${some('fans')}`],
    [5, () => `UPDATE messages SET created_at = '${time()}' WHERE id = ${some('messages')}`],
    [5, () => `UPDATE events SET amount_cents = 3, created_at = '${time()}' WHERE id = ${some('events')}`],
    [9, () => `DELETE FROM messages WHERE id = ${some('messages')}`],
    [9, () => `DELETE FROM events WHERE id = ${some('events')}`],
    [5, () => `DELETE FROM revenue_events WHERE id = ${some('revenue_events')}`],
    [4, () => `DELETE FROM fans WHERE id = ${some('fans')}`],
  ];
  // Each write is repeated by its weight. The weights add up to 248, so inserting a fan, with 30,
  // comes up in about 12 of 100 draws.
  const mix = writes.flatMap(([times, write]) => Array.from({ length: times }, () => write));
  for (let i = 0; i < 1500; i++) db.exec(mix[random(mix.length)]!());
  // Takes a whole creator away at the end, so that the totals also have to cope with the loss of a
  // parent row.
  db.exec('DELETE FROM creators WHERE id = 3');

  // Totals with a count of zero are left out: a row that has sunk to zero and a row that was never
  // made mean the same here.
  const derived = () => [
    db.all('SELECT * FROM fan_totals WHERE fan_count > 0 ORDER BY 1'),
    db.all('SELECT * FROM event_totals WHERE event_count > 0 ORDER BY 1, 2'),
    db.all('SELECT * FROM revenue_totals ORDER BY 1'),
    db.all('SELECT * FROM fan_activity ORDER BY 1'),
    db.all('SELECT * FROM waiting_chats ORDER BY 1'),
    ['%fan1%', '%named3%', '%999%'].map((q) =>
      db.all('SELECT rowid FROM fan_search WHERE handle LIKE ? ORDER BY 1', [q]),
    ),
  ];
  const kept = derived();
  // Empty lists would compare as equal and prove nothing.
  expect(kept.every((rows) => rows.length > 0)).toBe(true);

  // They are left alone as long as nothing is missing ...
  db.exec(`UPDATE fan_totals SET spend_cents = -1 WHERE creator_id = 1`);
  // The false -1 serves as a marker: a rebuild would overwrite it with the real sum.
  ensureRunningTotals(db);
  expect(db.value('SELECT spend_cents FROM fan_totals WHERE creator_id = 1')).toBe(-1);
  // ... and made anew when a trigger is.
  db.exec(`
    DROP TRIGGER fan_totals_update; DROP TRIGGER fan_activity_fan_update; DROP TRIGGER fan_search_update;
    DROP TRIGGER revenue_totals_insert; DROP TRIGGER waiting_chats_message_insert`);
  ensureRunningTotals(db);
  // This also shows that the marker is gone, since the snapshot was taken before it was set.
  expect(derived()).toEqual(kept);
  // The command returns no rows; FTS5 raises an error, and so fails the test, when it finds the
  // index inconsistent.
  db.exec(`INSERT INTO fan_search (fan_search) VALUES ('integrity-check')`);
});
