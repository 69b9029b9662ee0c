import type { Reader, Store } from './database.ts';

/**
 * The dashboard is built after every change, and it shows sums over all fans and all events. Those tables grow for
 * ever, so triggers keep the sums beside them. They follow every way of writing except INSERT OR REPLACE, whose
 * deletions fire no trigger: nothing may use it on these tables.
 *
 * A rebuilt table has lost its triggers. Then, as on the first start, the sums are made anew.
 */
const tables = `
  CREATE TABLE fan_totals (
    creator_id INTEGER PRIMARY KEY REFERENCES creators(id) ON DELETE CASCADE,
    fan_count INTEGER NOT NULL, spend_cents INTEGER NOT NULL);
  CREATE TABLE event_totals (
    creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE, type TEXT NOT NULL,
    event_count INTEGER NOT NULL, amount_cents INTEGER NOT NULL, PRIMARY KEY (creator_id, type)) WITHOUT ROWID;`;

const addFan = `
  INSERT INTO fan_totals VALUES (NEW.creator_id, 1, NEW.total_spend_cents)
  ON CONFLICT DO UPDATE SET fan_count = fan_count + 1, spend_cents = spend_cents + excluded.spend_cents;`;
const removeFan = `
  UPDATE fan_totals SET fan_count = fan_count - 1, spend_cents = spend_cents - OLD.total_spend_cents
  WHERE creator_id = OLD.creator_id;`;
const addEvent = `
  INSERT INTO event_totals VALUES (NEW.creator_id, NEW.type, 1, NEW.amount_cents)
  ON CONFLICT DO UPDATE SET event_count = event_count + 1, amount_cents = amount_cents + excluded.amount_cents;`;
const removeEvent = `
  UPDATE event_totals SET event_count = event_count - 1, amount_cents = amount_cents - OLD.amount_cents
  WHERE creator_id = OLD.creator_id AND type = OLD.type;`;

const triggers: Record<string, string> = {
  fan_totals_insert: `AFTER INSERT ON fans BEGIN ${addFan} END`,
  fan_totals_delete: `AFTER DELETE ON fans BEGIN ${removeFan} END`,
  fan_totals_update: `AFTER UPDATE OF creator_id, total_spend_cents ON fans BEGIN ${removeFan} ${addFan} END`,
  event_totals_insert: `AFTER INSERT ON events BEGIN ${addEvent} END`,
  event_totals_delete: `AFTER DELETE ON events BEGIN ${removeEvent} END`,
  event_totals_update: `AFTER UPDATE OF creator_id, type, amount_cents ON events BEGIN ${removeEvent} ${addEvent} END`,
};

const sums = `
  INSERT INTO fan_totals SELECT creator_id, COUNT(*), SUM(total_spend_cents) FROM fans GROUP BY creator_id;
  INSERT INTO event_totals SELECT creator_id, type, COUNT(*), SUM(amount_cents) FROM events GROUP BY creator_id, type;`;

export function ensureRunningTotals(db: Store): void {
  if (upToDate(db)) return;
  db.transaction(() => {
    db.exec('DROP TABLE IF EXISTS fan_totals; DROP TABLE IF EXISTS event_totals;');
    db.exec(tables);
    for (const [name, body] of Object.entries(triggers)) {
      db.exec(`DROP TRIGGER IF EXISTS ${name}; CREATE TRIGGER ${name} ${body};`);
    }
    db.exec(sums);
  });
}

const upToDate = (db: Reader): boolean =>
  db.value<number>(
    `SELECT COUNT(*) FROM sqlite_schema
     WHERE (type = 'trigger' AND name IN (SELECT value FROM json_each(?)))
        OR (type = 'table' AND name IN ('fan_totals', 'event_totals'))`,
    [JSON.stringify(Object.keys(triggers))],
  ) ===
  Object.keys(triggers).length + 2;
