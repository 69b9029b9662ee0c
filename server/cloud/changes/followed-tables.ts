import type { Reader, Value } from '../../store/database.ts';
import { columns } from '../../store/schema.ts';
import { desktopStateTables, linksOf } from '../copy/tables.ts';

export type Row = Record<string, Value>;

/** Written by bookings alone, which are done again in place of their rows. */
const bookedTables = ['events', 'media_sales', 'revenue_events', 'daily_stats', 'revenue_coverage'];
/** Of creators that both have, the record of who works with whom decides; those added here bring theirs along. */
export const assignments = 'creator_employee_assignments';
/** Have rules of their own for what holds when two machines differ. */
const settled = new Set(['creator_access', 'workspace_calendar', 'ondi_leases', 'workspace_saves']);
/** Follow from other rows. */
const counted: Record<string, readonly string[]> = {
  creators: ['lifetime_revenue_cents', 'lifetime_gross_cents'],
  fans: ['total_spend_cents', 'spend_told_at'],
  scripts: ['use_count', 'sale_count', 'revenue_cents'],
  ppv_offers: [
    'status',
    'attribution_confidence',
    'purchase_event_id',
    'purchase_amount_cents',
    'purchased_at',
  ],
};

/**
 * What is written anew all the time, and by each machine for itself: all of a table, or some columns. It goes along with
 * the next upload and isn't worth one.
 */
const incidental: Record<string, 'all' | readonly string[]> = {
  creators: ['last_sync_at', 'lifetime_synced_at', 'connection_source', 'followers_count'],
  creator_metrics: 'all',
  fans: ['last_seen_at', 'avatar_url', 'spend_told_at'],
  vault_items: ['local_path'],
  revenue_coverage: 'all',
  revenue_lab_scans: ['last_scanned_at'],
  ai_generation_logs: 'all',
  ondi_runtime_state: ['last_success_at', 'last_error_at'],
  ondi_runtime_events: 'all',
  ondi_leases: 'all',
  workspace_saves: 'all',
};
export const isIncidental = (table: string) => incidental[table] === 'all';

/** The columns of which each change is worth an upload. */
export const weightyColumns = (db: Reader, table: string): string[] =>
  isIncidental(table)
    ? []
    : columns(db, table).filter(
        (column) => column !== 'updated_at' && !(incidental[table] as string[] | undefined)?.includes(column),
      );
export const countedColumns = (table: string): readonly string[] => counted[table] ?? [];

export type FollowedTable = ReturnType<typeof describe>;

/** The tables whose changes are followed row by row, parents first. */
export const followedTables = (db: Reader): FollowedTable[] =>
  ['creators', assignments, ...desktopStateTables.map(([, table]) => table)]
    .filter(
      (name, index, all) => !bookedTables.includes(name) && !settled.has(name) && all.indexOf(name) === index,
    )
    .map((name) => describe(db, name));

function describe(db: Reader, name: string) {
  const names = columns(db, name);
  const info = db.all<{ name: string; dflt_value: string | null; pk: number }>(
    'SELECT name, dflt_value, pk FROM pragma_table_info(?)',
    [name],
  );
  const key = info.filter(({ pk }) => pk).map((column) => column.name);
  const own = names.filter((column) => !counted[name]?.includes(column));
  const changeable = own.filter((column) => !key.includes(column) && column !== 'created_at');
  const insert = `INSERT INTO ${name} (${own.join(', ')}) VALUES (${own.map((column) => `@${column}`).join(', ')})`;
  const isIt = key.map((column) => `${column} = @${column}`).join(' AND ');
  return {
    name,
    names,
    key,
    links: linksOf(name),
    changeable,
    /** Those of them that tell of somebody's work. */
    weighty: weightyColumns(db, name).filter((column) => changeable.includes(column)),
    isIt,
    isNumbered: names.includes('id'),
    /** Answers nothing when there is a row with a key of it. */
    add: `${insert} ON CONFLICT DO NOTHING RETURNING *`,
    /** Answers that row. */
    meet: `${insert} ON CONFLICT DO UPDATE SET ${key[0]} = ${key[0]} RETURNING *`,
    change: `UPDATE ${name} SET ${changeable.map((column) => `${column} = @${column}`).join(', ')} WHERE ${isIt}`,
    /** A row that nobody has filled in. */
    blank: db.get<Row>(
      `SELECT ${info.map((column) => `${column.dflt_value ?? 'NULL'} AS ${column.name}`).join(', ')}`,
    )!,
  };
}

/** The expression for the agency that a row belongs to; none when its parents are gone. */
export function agencyOf(db: Reader, table: string, row: string): string {
  if (columns(db, table).includes('agency_id')) return `${row}.agency_id`;
  const { column, parent } = linksOf(table).find(({ required }) => required)!;
  const above = `${row}_${parent}`;
  return `(SELECT ${agencyOf(db, parent, above)} FROM main.${parent} ${above} WHERE ${above}.id = ${row}.${column})`;
}

export const rowAsJson = (row: string, names: readonly string[]) =>
  `json_object(${names.map((column) => `'${column}', ${row}.${column}`).join(', ')})`;
