import type { Store } from './database.ts';
import { type Derived, dropDerived, ensureDerived } from './derived.ts';
import { fanActivity } from './fan-activity.ts';
import { fanSearch } from './fan-search.ts';
import { saleDays } from './sale-days.ts';
import { waitingChats } from './waiting-chats.ts';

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
const addRevenue = `
  INSERT INTO revenue_totals VALUES (NEW.creator_id, MAX(NEW.amount_cents, 0))
  ON CONFLICT DO UPDATE SET verified_cents = verified_cents + excluded.verified_cents;`;
const removeRevenue = `
  UPDATE revenue_totals SET verified_cents = verified_cents - MAX(OLD.amount_cents, 0)
  WHERE creator_id = OLD.creator_id;`;

/**
 * What a creator `c` has earned before Fansly's fee: as Fansly tells it, and until it has, what her sales here add up to.
 */
export const grossRevenue = `COALESCE(c.lifetime_gross_cents,
  (SELECT verified_cents FROM revenue_totals WHERE creator_id = c.id), 0)`;

/** The creator list and the dashboard are built after every change, and they show sums over fans and income. */
const runningTotals: Derived = {
  tables: {
    fan_totals: `CREATE TABLE fan_totals (
      creator_id INTEGER PRIMARY KEY REFERENCES creators(id) ON DELETE CASCADE,
      fan_count INTEGER NOT NULL, spend_cents INTEGER NOT NULL)`,
    event_totals: `CREATE TABLE event_totals (
      creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE, type TEXT NOT NULL,
      event_count INTEGER NOT NULL, amount_cents INTEGER NOT NULL, PRIMARY KEY (creator_id, type)) WITHOUT ROWID`,
    revenue_totals: `CREATE TABLE revenue_totals (
      creator_id INTEGER PRIMARY KEY REFERENCES creators(id) ON DELETE CASCADE, verified_cents INTEGER NOT NULL)`,
  },
  triggers: {
    fan_totals_insert: `AFTER INSERT ON fans BEGIN ${addFan} END`,
    fan_totals_delete: `AFTER DELETE ON fans BEGIN ${removeFan} END`,
    fan_totals_update: `AFTER UPDATE OF creator_id, total_spend_cents ON fans BEGIN ${removeFan} ${addFan} END`,
    event_totals_insert: `AFTER INSERT ON events BEGIN ${addEvent} END`,
    event_totals_delete: `AFTER DELETE ON events BEGIN ${removeEvent} END`,
    event_totals_update: `AFTER UPDATE OF creator_id, type, amount_cents ON events
      BEGIN ${removeEvent} ${addEvent} END`,
    revenue_totals_insert: `AFTER INSERT ON revenue_events BEGIN ${addRevenue} END`,
    revenue_totals_delete: `AFTER DELETE ON revenue_events BEGIN ${removeRevenue} END`,
    revenue_totals_update: `AFTER UPDATE OF creator_id, amount_cents ON revenue_events
      BEGIN ${removeRevenue} ${addRevenue} END`,
  },
  fill: (schema) => [
    `INSERT INTO ${schema}.fan_totals
     SELECT creator_id, COUNT(*), SUM(total_spend_cents) FROM ${schema}.fans GROUP BY creator_id`,
    `INSERT INTO ${schema}.event_totals
     SELECT creator_id, type, COUNT(*), SUM(amount_cents) FROM ${schema}.events GROUP BY creator_id, type`,
    `INSERT INTO ${schema}.revenue_totals
     SELECT creator_id, SUM(MAX(amount_cents, 0)) FROM ${schema}.revenue_events GROUP BY creator_id`,
  ],
};

const plain = [runningTotals, fanActivity, saleDays, waitingChats];

/** Those that can be made in another schema and copied from there. */
export const derivedTables = plain.flatMap(({ tables }) =>
  Object.keys(tables).filter((name) => tables[name]!.startsWith('CREATE TABLE')),
);

export function* fillRunningTotals(db: Store, schema: string): Iterable<void> {
  for (const statement of plain.flatMap(({ fill }) => fill(schema))) yield db.exec(statement);
}

/** Makes what is missing, from the tables beside it or from the schema in which it has been made already. */
export function ensureRunningTotals(db: Store, madeIn?: string): void {
  for (const derived of plain) {
    const names = Object.keys(derived.tables).filter((name) => derivedTables.includes(name));
    const copy = names.map((name) => `INSERT INTO main.${name} SELECT * FROM ${madeIn}.${name}`);
    ensureDerived(db, derived, madeIn ? copy : undefined);
  }
  ensureDerived(db, fanSearch);
}

/** For work that changes whole tables; making the totals anew afterwards costs less than keeping them up. */
export function dropRunningTotals(db: Store): void {
  for (const derived of [...plain, fanSearch]) dropDerived(db, derived);
}
