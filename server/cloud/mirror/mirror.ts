import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Pool, type PoolClient, type PoolConfig } from 'pg';
import type { Clock, Timer } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import type { AccountMirror } from '../../base/ports.ts';
import type { Settings } from '../../base/settings.ts';
import type { Store } from '../../store/database.ts';
import { type MirrorCounts, replaceMirroredAgency } from './replace-agency.ts';

const schemaRetryMs = 5 * 60_000;
const immediateMs = 250;
const connections = 3;

/** What the status route looks for. */
const crmTables = [
  'agencies',
  'users',
  'agency_memberships',
  'user_sessions',
  'creators',
  'fans',
  'messages',
  'events',
  'scripts',
  'vault_items',
  'daily_stats',
  'revenue_events',
  'revenue_goals',
];

export type MirrorOutcome =
  | { ok: true; agencyId: number; cloudAgencyId: number; counts: MirrorCounts }
  | { ok: false; skipped: true }
  | { ok: false; error: string };

export type Mirror = ReturnType<typeof createMirror>;

/**
 * Copies agencies to a PostgreSQL database, where one is configured. Nothing is ever read back, and no failure there
 * stops work here.
 */
export function createMirror(deps: {
  db: Store;
  clock: Clock;
  log: Log;
  settings: Pick<Settings, 'appRoot' | 'cloudDatabaseUrl' | 'cloudDatabaseTls' | 'mirrorDebounceMs'>;
}) {
  const { db, clock, log, settings } = deps;
  const timers = new Map<number, Timer>();
  const runs = new Map<number, Promise<unknown>>();
  let cloudPool: Pool | undefined;
  let schema: Promise<boolean> | undefined;
  let cloudSchemaReady = false;
  let cloudSchemaError = '';
  let cloudSchemaLastAttemptAt = -Infinity;

  function getCloudPool(): Pool | undefined {
    if (!settings.cloudDatabaseUrl) return undefined;
    if (!cloudPool) {
      const options = { ssl: settings.cloudDatabaseTls, max: connections };
      cloudPool = new Pool(poolConfigFromDatabaseUrl(settings.cloudDatabaseUrl, options));
      // An idle connection that breaks is replaced at its next use; unheard, its error would end the process.
      cloudPool.on('error', (error) => log.warn(`Supabase connection lost: ${error.message}`));
    }
    return cloudPool;
  }

  /** Applies the schema file once in this process; after a failure only every five minutes. */
  async function ensureCloudSchema(): Promise<boolean> {
    if (!settings.cloudDatabaseUrl) return false;
    if (cloudSchemaReady) return true;
    if (schema) return schema;
    if (clock.steady() - cloudSchemaLastAttemptAt < schemaRetryMs) return false;
    cloudSchemaLastAttemptAt = clock.steady();
    schema = applySchema().finally(() => (schema = undefined));
    return schema;
  }

  async function applySchema(): Promise<boolean> {
    try {
      await getCloudPool()!.query(await readFile(join(settings.appRoot, 'supabase', 'schema.sql'), 'utf8'));
      cloudSchemaReady = true;
      cloudSchemaError = '';
    } catch (error) {
      cloudSchemaError = errorMessage(error);
      log.warn(`Supabase schema check failed: ${cloudSchemaError}`);
    }
    return cloudSchemaReady;
  }

  /** Copies the agency now. Runs of one agency follow each other: side by side they would get in each other's way. */
  async function syncAgencyToCloud(agencyId: number): Promise<MirrorOutcome> {
    if (!settings.cloudDatabaseUrl || !agencyId) return { ok: false, skipped: true };
    const run = (runs.get(agencyId) ?? Promise.resolve()).catch(() => {}).then(() => copy(agencyId));
    runs.set(agencyId, run);
    try {
      return await run;
    } finally {
      if (runs.get(agencyId) === run) runs.delete(agencyId);
    }
  }

  async function copy(agencyId: number): Promise<MirrorOutcome> {
    if (!(await ensureCloudSchema())) {
      return { ok: false, error: cloudSchemaError || 'Supabase schema is not ready' };
    }
    const slug = db.value<string>('SELECT slug FROM agencies WHERE id = ?', [agencyId]);
    if (slug === undefined || slug === 'local-agency') return { ok: false, skipped: true };
    const client = await getCloudPool()!.connect();
    // A connection that breaks between two statements fails the next one; unheard, its error would end the process.
    const ignore = () => {};
    client.on('error', ignore);
    try {
      await client.query('BEGIN');
      const copied = await replaceMirroredAgency(db, client, agencyId);
      await client.query('COMMIT');
      client.release();
      return copied ? { ok: true, agencyId, ...copied } : { ok: false, skipped: true };
    } catch (error) {
      cloudSchemaError = errorMessage(error);
      await undo(client);
      throw error;
    } finally {
      client.off('error', ignore);
    }
  }

  /** A connection that can't even roll back is thrown away, which undoes the run as well. */
  const undo = (client: PoolClient): Promise<void> =>
    client.query('ROLLBACK').then(
      () => client.release(),
      (error: Error) => client.release(error),
    );

  function queue(agencyId: number, { immediate = false } = {}): void {
    if (!agencyId || !settings.cloudDatabaseUrl) return;
    timers.get(agencyId)?.cancel();
    const run = () => {
      timers.delete(agencyId);
      syncAgencyToCloud(agencyId).catch((error: unknown) =>
        log.warn(`Supabase agency sync failed: ${errorMessage(error)}`),
      );
    };
    timers.set(agencyId, clock.after(immediate ? immediateMs : settings.mirrorDebounceMs, run));
  }

  const mirrorAccountToCloud: AccountMirror['mirrorAccountToCloud'] = ({ agencyId }) =>
    syncAgencyToCloud(agencyId).catch((error: unknown) => {
      log.warn(`Supabase account sync failed: ${errorMessage(error)}`);
      return { ok: false, error: errorMessage(error) };
    });

  return {
    ensureCloudSchema,
    syncAgencyToCloud,
    mirrorAccountToCloud,
    queue,
    /** What the status route tells of the mirror. Throws when it can't be asked. */
    async describe() {
      const pool = getCloudPool()!;
      await ensureCloudSchema();
      const { rows: connection } = await pool.query<{ database: string; user: string }>(
        'SELECT current_database() AS database, current_user AS user',
      );
      const { rows: tables } = await pool.query<{ name: string }>(
        `SELECT table_name AS name FROM information_schema.tables
         WHERE table_schema = 'public' AND table_name = ANY($1) ORDER BY table_name`,
        [crmTables],
      );
      return {
        ...connection[0]!,
        crmTablesFound: tables.map(({ name }) => name),
        schemaReady: cloudSchemaReady,
        schemaError: cloudSchemaError || null,
      };
    },
    async close(): Promise<void> {
      for (const timer of timers.values()) timer.cancel();
      await cloudPool?.end();
    },
  };
}

/** Reads a connection address. Quotes around it, as hosts' pages show them, are dropped, and so is its query. */
export function poolConfigFromDatabaseUrl(
  rawUrl: string,
  { ssl, max }: { ssl: boolean; max: number },
): PoolConfig {
  const url = new URL(rawUrl.trim().replace(/^["']/, '').replace(/["']$/, ''));
  return {
    host: url.hostname,
    port: Number(url.port) || 5432,
    database: decodeURIComponent(url.pathname.slice(1)) || 'postgres',
    user: decodeURIComponent(url.username),
    password: decodeURIComponent(url.password),
    ssl: ssl ? { rejectUnauthorized: true } : false,
    max,
    connectionTimeoutMillis: 10_000,
  };
}
