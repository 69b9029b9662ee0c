import type { Derived } from './derived.ts';

// The ledger books a sale on this machine's calendar, and so does this.
const day = (time: string) => `COALESCE(date(${time}, 'localtime'), substr(${time}, 1, 10))`;

const addSale = `
  INSERT INTO sale_days
  SELECT NEW.creator_id, ${day('NEW.created_at')}, NEW.currency, 1, NEW.amount_cents WHERE NEW.amount_cents > 0
  ON CONFLICT DO UPDATE SET sales = sales + 1, amount_cents = amount_cents + excluded.amount_cents;`;
const removeSale = `
  UPDATE sale_days SET sales = sales - 1, amount_cents = amount_cents - OLD.amount_cents
  WHERE OLD.amount_cents > 0 AND creator_id = OLD.creator_id AND day = ${day('OLD.created_at')}
    AND currency = OLD.currency;`;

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
  },
  fill: (schema) => [
    `INSERT INTO ${schema}.sale_days
     SELECT creator_id, ${day('created_at')}, currency, COUNT(*), SUM(amount_cents)
     FROM ${schema}.events WHERE amount_cents > 0 GROUP BY 1, 2, 3`,
  ],
};
