import type { Log } from '../base/log.ts';
import {
  creators,
  dailyStats,
  events,
  fanAliases,
  fans,
  fanTags,
  messages,
  notes,
  ppvOffers,
  scripts,
  tags,
  vaultItems,
} from './crm-tables.ts';
import type { Store } from './database.ts';
import { ensureDefaultAgency, ensureDefaultCreator } from './defaults.ts';
import { copyRows, type Reading, rebuildTable, unfillable, reshape } from './rebuild.ts';
import { allTables, columns, createMissingIndexes, storedDefinition, tableExists } from './schema.ts';
import { createStatement, type Table } from './table.ts';

export interface Upgrade {
  db: Store;
  log: Log;
  /** Copies the database aside, once in a start. To be called before anything is dropped. */
  backUp: () => void;
}

/** Rebuilds each table that is of an older layout. Where its rows would need an owner and none exists, it stays. */
export function upgradeTables({ db, backUp }: Upgrade, tables = allTables): void {
  for (const table of tables) {
    if (!isOutdated(db, table)) continue;
    const reading = readingOf(db, table);
    if (!reading || unfillable(db, table, reading).length) continue;
    backUp();
    rebuildTable(db, table, reading);
  }
}

/** Names the tables that had to stay as they are, since what needs their new columns will fail. */
export function reportOldLayouts({ db, log }: Upgrade): void {
  const old = allTables.filter((table) => isOutdated(db, table)).map((table) => table.name);
  if (old.length) log.warn(`[dovra] no agency to give older records to; left as they are: ${old.join(', ')}`);
}

/**
 * A table lacks a column or a key, or requires a value that may be missing now. Keys are compared by their exact
 * text in the stored definition.
 */
function isOutdated(db: Store, table: Table): boolean {
  const stored = db.all<{ name: string; notnull: number }>(
    'SELECT name, "notnull" FROM pragma_table_info(?)',
    [table.name],
  );
  const definition = storedDefinition(db, table.name) ?? '';
  return (
    Object.keys(table.columns).some((column) => !stored.some(({ name }) => name === column)) ||
    table.constraints.some((text) => text.startsWith('UNIQUE(') && !definition.includes(text)) ||
    stored.some(
      ({ name, notnull }) => notnull && !/NOT NULL|PRIMARY KEY/.test(table.columns[name] ?? 'NOT NULL'),
    )
  );
}

/** How a table's rows reach the current layout; nothing when they need an owner and there is none. */
function readingOf(db: Store, table: Table): Reading | undefined {
  const agency = ensureDefaultAgency(db).id;
  const placeholder = () => ensureDefaultCreator(db, agency)?.id;
  switch (table) {
    case creators:
    case scripts:
      return agency > 0 ? { fill: { agency_id: agency } } : undefined;
    case fans: {
      const owner = placeholder();
      return owner === undefined ? undefined : { replace: { creator_id: owner } };
    }
    case events:
    case messages:
    case vaultItems: {
      const owner = placeholder();
      return owner === undefined ? undefined : { fill: { creator_id: owner } };
    }
    case notes:
      return { fill: { updated_at: 'created_at' } };
    case ppvOffers:
      return { replace: { sent_at: `CASE WHEN status = 'prepared' THEN NULL ELSE sent_at END` } };
    // Each sync reads the whole day anew, so of several rows for one day the newest is right, not their sum.
    case dailyStats:
      return { keep: 'last' };
    default:
      return {};
  }
}

/**
 * Tags were once shared by all agencies. Each agency gets its own copy of those that its fans carry; names that
 * differ only in case become one.
 */
export function giveTagsToAgencies({ db, backUp }: Upgrade): void {
  const hasOwners =
    columns(db, 'fans').includes('creator_id') && columns(db, 'creators').includes('agency_id');
  if (columns(db, 'tags').includes('agency_id') || !hasOwners) return;
  backUp();
  reshape(db, () => {
    const carried = `fan_tags link JOIN tags tag ON tag.id = link.tag_id
      JOIN fans ON fans.id = link.fan_id JOIN creators ON creators.id = fans.creator_id`;
    db.exec(`
      ${createStatement(tags, 'tags_scoped')};
      INSERT INTO tags_scoped (agency_id, name, color)
        SELECT agency_id, name, coalesce(color, '#8b5cf6') FROM (
          SELECT creators.agency_id, tag.name, tag.color, min(link.rowid)
          FROM ${carried} GROUP BY creators.agency_id, lower(tag.name) ORDER BY min(link.rowid)
        );
      ${createStatement(fanTags, 'fan_tags_scoped')};
      INSERT OR IGNORE INTO fan_tags_scoped (fan_id, tag_id)
        SELECT link.fan_id, scoped.id FROM ${carried}
        JOIN tags_scoped scoped ON scoped.agency_id = creators.agency_id AND lower(scoped.name) = lower(tag.name);
      DROP TABLE fan_tags;
      DROP TABLE tags;
      ALTER TABLE tags_scoped RENAME TO tags;
      ALTER TABLE fan_tags_scoped RENAME TO fan_tags;
      CREATE INDEX IF NOT EXISTS idx_tags_agency_name ON tags (agency_id, name)`);
    createMissingIndexes(db, fanTags);
  });
}

/** Tables that older builds renamed to `<name>_legacy` while they filled a new one of that name. */
const onceSetAside = [creators, fans, fanAliases, fanTags, notes, events, messages];

/**
 * An older build that was stopped in the middle of a rebuild left tables under temporary names. What was still
 * whole takes its place again, so that the rebuild starts anew.
 */
export function recoverInterruptedRebuilds({ db, backUp }: Upgrade): void {
  const hasRows = (name: string) =>
    tableExists(db, name) && db.get(`SELECT 1 FROM ${name} LIMIT 1`) !== undefined;
  const put = (from: string, to: string) =>
    db.exec(`DROP TABLE IF EXISTS ${to}; ALTER TABLE ${from} RENAME TO ${to}`);
  const temporary = db.all(
    `SELECT 1 FROM sqlite_schema WHERE type = 'table'
     AND (sql LIKE '%\\_legacy%' ESCAPE '\\' OR name IN ('ppv_offers_v2', 'tags_scoped', 'fan_tags_scoped'))`,
  );
  if (!temporary.length) return;
  backUp();
  reshape(db, () => {
    for (const { name } of onceSetAside) {
      const aside = `${name}_legacy`;
      if (tableExists(db, aside)) {
        if (hasRows(name)) renameAlone(db, aside, `${name}_leftover`);
        else put(aside, name);
      }
      mendReferences(db, aside, name);
    }
    // These were filled before the old table went, so they are whole once that is gone.
    if (tableExists(db, 'ppv_offers_v2')) {
      if (hasRows('ppv_offers')) db.exec('DROP TABLE ppv_offers_v2');
      else put('ppv_offers_v2', 'ppv_offers');
    }
    if (tableExists(db, 'fan_tags_scoped') && !hasRows('fan_tags')) {
      if (tableExists(db, 'tags_scoped')) put('tags_scoped', 'tags');
      put('fan_tags_scoped', 'fan_tags');
    }
    db.exec('DROP TABLE IF EXISTS fan_tags_scoped; DROP TABLE IF EXISTS tags_scoped');
  });
}

/** Takes back what an interrupted rebuild had not copied yet when the service went on with the new table. */
export function mergeLeftovers({ db }: Upgrade): void {
  for (const table of onceSetAside) {
    const leftover = `${table.name}_leftover`;
    const reading = tableExists(db, leftover) && readingOf(db, table);
    if (!reading) continue;
    reshape(db, () => {
      copyRows(db, leftover, table.name, table, reading);
      db.exec(`DROP TABLE ${leftover}`);
    });
  }
}

/**
 * Renaming a table makes the references to it follow. Older builds thereby left tables that refer to one that is
 * gone, and every write to them fails. The same mechanism leads the references back: the right table takes the lost
 * name without them, and then its own name with them.
 */
function mendReferences(db: Store, lost: string, name: string): void {
  if (!tableExists(db, name) || !db.get('SELECT 1 FROM sqlite_schema WHERE instr(sql, ?)', [lost])) return;
  renameAlone(db, name, lost);
  db.exec(`ALTER TABLE ${lost} RENAME TO ${name}`);
}

/** Renames a table while references keep the old name. Works only with enforcement off. */
function renameAlone(db: Store, from: string, to: string): void {
  db.pragma('legacy_alter_table = ON');
  db.exec(`ALTER TABLE ${from} RENAME TO ${to}`);
  db.pragma('legacy_alter_table = OFF');
}
