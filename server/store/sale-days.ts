/*
 * Keeps a count and a sum of sales for each creator, day and currency, where the day depends on
 * the time zone in the agency's calendar. Triggers on `events` adjust single rows, while a new or
 * changed zone recounts the whole agency. Both ways must reach the same day for the same event.
 */
import type { Derived } from './derived.ts';

const zoneOf = (creator: string, schema = 'main') =>
  `(SELECT time_zone FROM ${schema}.workspace_calendar JOIN ${schema}.creators c USING (agency_id) WHERE c.id = ${creator})`;
const dayOf = (row: string) => `day_in(${row}.created_at, ${zoneOf(`${row}.creator_id`)})`;

const addSale = `
  INSERT INTO sale_days
  SELECT NEW.creator_id, ${dayOf('NEW')}, NEW.currency, 1, NEW.amount_cents WHERE NEW.amount_cents > 0
  ON CONFLICT DO UPDATE SET sales = sales + 1, amount_cents = amount_cents + excluded.amount_cents;`;
/**
 * The day is worked out again from the old row, so it matches only while the zone is the one used
 * when the sale was added. An amount going from 500 to 0 takes off one sale and 500 here, and
 * `addSale` then adds nothing.
 */
const removeSale = `
  UPDATE sale_days SET sales = sales - 1, amount_cents = amount_cents - OLD.amount_cents
  WHERE OLD.amount_cents > 0 AND creator_id = OLD.creator_id AND day = ${dayOf('OLD')}
    AND currency = OLD.currency;`;
/**
 * The left join keeps sales of agencies without a calendar; their zone is NULL, just as `zoneOf`
 * gives it.
 */
const countSales = (schema: string, creators: string) => `
  SELECT e.creator_id, day_in(e.created_at, time_zone), e.currency, COUNT(*), SUM(e.amount_cents)
  FROM ${schema}.creators c JOIN ${schema}.events e ON e.creator_id = c.id
  LEFT JOIN ${schema}.workspace_calendar USING (agency_id)
  WHERE e.amount_cents > 0 AND ${creators} GROUP BY 1, 2, 3`;
/**
 * The old days go first, since sales may shift to other days and the plain INSERT would fail on
 * keys still present.
 */
const countAgain = `
  DELETE FROM sale_days WHERE creator_id IN (SELECT id FROM creators WHERE agency_id = NEW.agency_id);
  INSERT INTO sale_days ${countSales('main', 'c.agency_id = NEW.agency_id')};`;

/** How many sales a creator made on a day, and for how much; the ledger's days hold amounts alone. */
export const saleDays: Derived = {
  tables: {
    sale_days: `CREATE TABLE sale_days (
      creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE, day TEXT NOT NULL,
      currency TEXT NOT NULL, sales INTEGER NOT NULL, amount_cents INTEGER NOT NULL,
      PRIMARY KEY (creator_id, day, currency)) WITHOUT ROWID`,
  },
  triggers: {
    sale_days_insert: `AFTER INSERT ON events BEGIN ${addSale} END`,
    sale_days_delete: `AFTER DELETE ON events BEGIN ${removeSale} END`,
    sale_days_update: `AFTER UPDATE OF creator_id, currency, amount_cents, created_at ON events
      BEGIN ${removeSale} ${addSale} END`,
    sale_days_zone: `AFTER INSERT ON workspace_calendar BEGIN ${countAgain} END`,
    sale_days_other_zone: `AFTER UPDATE OF time_zone ON workspace_calendar BEGIN ${countAgain} END`,
  },
  fill: (schema) => [`INSERT INTO ${schema}.sale_days ${countSales(schema, '1 = 1')}`],
};
