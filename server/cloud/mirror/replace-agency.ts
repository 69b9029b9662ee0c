import type { PoolClient } from 'pg';
import type { JsonObject } from '../../base/values.ts';
import type { FrozenReader, Store } from '../../store/database.ts';
import { workspaceQuery } from '../copy/tables.ts';
import { type MirrorId, type MirrorTable, type Named, agencyColumns, mirrorTables } from './tables.ts';

const rowsInStatement = 1000;

export interface MirrorCounts {
  users: number;
  memberships: number;
  creators: number;
  employees: number;
  fans: number;
  events: number;
  messages: number;
}

/**
 * Replaces what the mirror holds of the agency, within the caller's transaction; nothing when its rows aren't here. The agency is found by its slug, the
 * only key that both sides share. Rows travel a thousand at a time: the mirror is often a country away.
 */
export async function replaceMirroredAgency(
  db: Store,
  client: PoolClient,
  agencyId: number,
): Promise<{ cloudAgencyId: number; counts: MirrorCounts } | undefined> {
  const frozen = db.freeze();
  try {
    const agency = frozen.get<JsonObject>('SELECT * FROM agencies WHERE id = ?', [agencyId])!;
    // Creators are never deleted one by one. Without any, the workspace that was copied has made room for another.
    const isEmpty = frozen.get('SELECT 1 FROM creators WHERE agency_id = ?', [agencyId]) === undefined;
    if (isEmpty && (await hasCreators(client, agency.slug as string))) return undefined;
    await removeAgency(client, agency.slug as string);

    const ids = new Map<string, number>();
    const mirrorId: MirrorId = (table, localId) => ids.get(`${table} ${localId}`) ?? null;
    const columns = Object.entries(agencyColumns);
    const [cloudAgencyId] = await insert(client, { name: 'agencies', columns: agencyColumns }, [
      Object.fromEntries(
        columns.map(([name, { convert }]) => [name, convert(agency[name], agency, mirrorId)]),
      ),
    ]);

    const read: Record<string, number> = {};
    for (const table of mirrorTables) {
      read[table.name] = 0;
      for (const batch of inBatches(localRows(frozen, table, agencyId))) {
        read[table.name]! += batch.length;
        const pairs = batch.flatMap((row) => {
          const converted = convertRow(table, row, cloudAgencyId!, mirrorId);
          return converted ? [{ row, converted }] : [];
        });
        const { rows, positions } = withoutRepeats(
          table,
          pairs.map(({ converted }) => converted),
        );
        const inserted = await insert(client, table, rows);
        if (!isNamed(table.name)) continue;
        pairs.forEach(({ row }, index) =>
          ids.set(`${table.name} ${row.id as number}`, inserted[positions[index]!]!),
        );
      }
    }
    const { users = 0, agency_memberships: memberships = 0, creators = 0 } = read;
    const { fans = 0, events = 0, messages = 0, employee_invitations: invitations = 0 } = read;
    const employees = memberships + invitations;
    return {
      cloudAgencyId: cloudAgencyId!,
      counts: { users, memberships, creators, employees, fans, events, messages },
    };
  } finally {
    frozen.close();
  }
}

async function hasCreators(client: PoolClient, slug: string): Promise<boolean> {
  const { rows } = await client.query(
    'SELECT 1 FROM public.creators c JOIN public.agencies a ON a.id = c.agency_id WHERE a.slug = $1 LIMIT 1',
    [slug],
  );
  return rows.length > 0;
}

/** The agency takes its rows with it, but for those that outlive it elsewhere. */
async function removeAgency(client: PoolClient, slug: string): Promise<void> {
  const { rows } = await client.query<{ id: string }>('SELECT id FROM public.agencies WHERE slug = $1', [
    slug,
  ]);
  if (!rows[0]) return;
  for (const statement of [
    `DELETE FROM public.password_reset_tokens
     WHERE user_id IN (SELECT user_id FROM public.agency_memberships WHERE agency_id = $1)`,
    'DELETE FROM public.audit_logs WHERE agency_id = $1',
    'DELETE FROM public.email_outbox WHERE agency_id = $1',
    'DELETE FROM public.agencies WHERE id = $1',
  ]) {
    await client.query(statement, [rows[0].id]);
  }
}

function localRows(frozen: FrozenReader, table: MirrorTable, agencyId: number): Iterable<JsonObject> {
  if (table.accountRows) return frozen.each(table.accountRows, { agencyId });
  const { values, from } = workspaceQuery(frozen, table.name);
  const list = Object.entries(values).map(([name, value]) => `${value} AS ${name}`);
  return frozen.each(`SELECT ${list.join(', ')} ${from}`, { agencyId });
}

function* inBatches<T>(rows: Iterable<T>): Iterable<T[]> {
  let batch: T[] = [];
  for (const row of rows) {
    if (batch.push(row) < rowsInStatement) continue;
    yield batch;
    batch = [];
  }
  if (batch.length) yield batch;
}

function convertRow(
  table: MirrorTable,
  row: JsonObject,
  cloudAgencyId: number,
  mirrorId: MirrorId,
): JsonObject | null {
  const converted: JsonObject = {};
  for (const [name, { convert, required }] of Object.entries(table.columns)) {
    const value = name === 'agency_id' ? cloudAgencyId : convert(row[name], row, mirrorId);
    if (required && value === null) return null;
    converted[name] = value;
  }
  return converted;
}

/**
 * One statement can't write a row twice, so the last row of a key stands for all of them, as if they came one by one.
 * `positions` tells for each of the given rows which of the remaining ones stands for it.
 */
function withoutRepeats(
  { key }: MirrorTable,
  given: JsonObject[],
): { rows: JsonObject[]; positions: number[] } {
  const rows: JsonObject[] = [];
  const known = new Map<string, number>();
  const positions = given.map((row) => {
    const values = key?.map((name) => row[name]);
    // Rows without a value in their key are all different.
    const name = values && !values.includes(null) ? JSON.stringify(values) : undefined;
    const position = (name === undefined ? undefined : known.get(name)) ?? rows.length;
    rows[position] = row;
    if (name !== undefined) known.set(name, position);
    return position;
  });
  return { rows, positions };
}

/** Writes the rows and answers with their ids, in the same order. */
async function insert(
  client: PoolClient,
  { name, columns, key, updated }: MirrorTable,
  rows: JsonObject[],
): Promise<number[]> {
  if (!rows.length) return [];
  const names = Object.keys(columns);
  const taken = updated ?? names.filter((column) => !key?.includes(column) && column !== 'created_at');
  const onConflict = key
    ? `ON CONFLICT (${key.join(', ')}) DO ${
        taken.length
          ? `UPDATE SET ${taken.map((column) => `${column} = EXCLUDED.${column}`).join(', ')}`
          : 'NOTHING'
      }`
    : '';
  const answer = await client.query<{ id: string }>(
    `INSERT INTO public.${name} (${names.join(', ')})
     SELECT ${names.join(', ')} FROM json_populate_recordset(NULL::public.${name}, $1::json)
     ${onConflict} ${isNamed(name) || name === 'agencies' ? 'RETURNING id' : ''}`,
    [JSON.stringify(rows, withoutNul)],
  );
  return answer.rows.map(({ id }) => Number(id));
}

/** PostgreSQL's texts can't hold this character. */
const withoutNul = (_name: string, value: unknown): unknown =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '') : value;

const named = new Set<string>(['users', 'creators', 'tags', 'fans', 'vault_items'] satisfies Named[]);
const isNamed = (table: string): boolean => named.has(table);
