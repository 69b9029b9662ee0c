/*
 * Runs the whole start on an in-memory database, writes fans and events in plain SQL, and compares
 * the totals that the triggers kept with sums worked out by hand. It then breaks one trigger on
 * purpose and expects `ensureRunningTotals` to put the stored sums right.
 */
import { expect, test } from 'vitest';
import { systemClock } from '../base/clock.ts';
import { openDatabase } from './database.ts';
import { prepareDatabase } from './prepare.ts';
import { ensureRunningTotals } from './running-totals.ts';

test('the running totals follow inserts, changes, moves and cascaded deletions, and heal when a trigger is lost', () => {
  const db = openDatabase(':memory:');
  const log = { info() {}, warn() {}, error() {} };
  prepareDatabase(db, { clock: systemClock, log, skipLegacyImport: true });
  // The repeated event with hash 'a' is ignored, so it must not count. Moving fan 2 takes 50 from
  // creator 1 and gives creator 2 a total of 7 + 50 = 57. Event 2 leaves 'tip' with its old 5 and
  // enters 'unlock' with 20.
  db.exec(`
    INSERT INTO agencies (id, name, slug) VALUES (1, 'A', 'a');
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 1, 'x'), (2, 1, 'y'), (3, 1, 'z');
    INSERT INTO fans (id, creator_id, platform_fan_id, total_spend_cents) VALUES (1, 1, 'a', 100), (2, 1, 'b', 50), (3, 2, 'c', 7), (4, 3, 'd', 9);
    INSERT INTO events (id, creator_id, type, amount_cents, source_hash) VALUES (1, 1, 'tip', 10, 'a'), (2, 1, 'tip', 5, 'b'), (3, 2, 'tip', 1, 'c');
    INSERT OR IGNORE INTO events (creator_id, type, amount_cents, source_hash) VALUES (1, 'tip', 10, 'a');
    UPDATE fans SET total_spend_cents = 130 WHERE id = 1;
    UPDATE fans SET creator_id = 2 WHERE id = 2;
    UPDATE events SET amount_cents = 20, type = 'unlock' WHERE id = 2;
    DELETE FROM creators WHERE id = 3;
  `);
  // Removing an event lowers the count but keeps the row, so pairs that are down to zero are
  // filtered out.
  const totals = () => [
    db.all('SELECT creator_id, fan_count, spend_cents FROM fan_totals ORDER BY 1'),
    db.all(
      'SELECT creator_id, type, event_count, amount_cents FROM event_totals WHERE event_count > 0 ORDER BY 1, 2',
    ),
  ];
  const expected = [
    [
      { creator_id: 1, fan_count: 1, spend_cents: 130 },
      { creator_id: 2, fan_count: 2, spend_cents: 57 },
    ],
    [
      { creator_id: 1, type: 'tip', event_count: 1, amount_cents: 10 },
      { creator_id: 1, type: 'unlock', event_count: 1, amount_cents: 20 },
      { creator_id: 2, type: 'tip', event_count: 1, amount_cents: 1 },
    ],
  ];
  expect(totals()).toEqual(expected);

  // Without its trigger this change goes unseen, and the stored sum stays at 130 until the totals
  // are made again.
  db.exec('DROP TRIGGER fan_totals_update; UPDATE fans SET total_spend_cents = 131 WHERE id = 1');
  ensureRunningTotals(db);
  expect(totals()[0]![0]).toEqual({ creator_id: 1, fan_count: 1, spend_cents: 131 });
  expect(totals()[1]).toEqual(expected[1]);
});
