import type { Reader, Value } from '../store/database.ts';
import { columns } from '../store/schema.ts';
import { desktopStateTables, linksOf } from './workspace-tables.ts';

export type Row = Record<string, Value>;

/** Written by bookings alone. */
const booked = new Set(['events', 'media_sales', 'revenue_events', 'daily_stats', 'revenue_coverage']);
/** Of creators that both have, the record of who works with whom decides; those added here bring theirs along. */
export const assignments = 'creator_employee_assignments';
/** Follow from other rows. */
const counted: Record<string, readonly string[]> = {
  creators: ['lifetime_revenue_cents'],
  fans: ['total_spend_cents'],
  scripts: ['use_count', 'sale_count', 'revenue_cents'],
  ppv_offers: [
    'status',
    'attribution_confidence',
    'purchase_event_id',
    'purchase_amount_cents',
    'purchased_at',
  ],
};

export type FollowedTable = ReturnType<typeof describe>;

/** The tables whose changes are followed row by row, parents first. */
export const followedTables = (db: Reader): FollowedTable[] =>
  ['creators', assignments, ...desktopStateTables.map(([, table]) => table)]
    .filter(
      (name, index, all) => !booked.has(name) && name !== 'creator_access' && all.indexOf(name) === index,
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
  const isIt = key.map((column) => `${column} = @${column}`).join(' AND ');
  return {
    name,
    names,
    key,
    links: linksOf(name),
    changeable,
    isIt,
    isNumbered: names.includes('id'),
    add: `INSERT INTO ${name} (${own.join(', ')}) VALUES (${own.map((column) => `@${column}`).join(', ')})
      ON CONFLICT DO UPDATE SET ${key[0]} = ${key[0]} RETURNING *`,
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
