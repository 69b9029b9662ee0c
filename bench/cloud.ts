import { monitorEventLoopDelay } from 'node:perf_hooks';
import { systemClock } from '../server/base/clock.ts';
import { desktopStateRows } from '../server/cloud/copy/export.ts';
import { createHydrateDesktopState } from '../server/cloud/copy/hydrate.ts';
import { type ReceivedState, readEnvelope } from '../server/cloud/copy/reader.ts';
import { createOwnChanges } from '../server/cloud/changes/own-changes.ts';
import { desktopStateTables } from '../server/cloud/copy/tables.ts';
import { importMessages } from '../server/crm/chats/messages.ts';
import { bookings, createStoredReports, settlements } from '../server/crm/routes.ts';
import { type Store, type Value, openDatabase } from '../server/store/database.ts';
import { prepareDatabase } from '../server/store/prepare.ts';
import { dropRunningTotals } from '../server/store/running-totals.ts';
import { agencyId } from './agency.ts';
import type { Bench } from './core.ts';
import { type Result, compare } from './measure.ts';

/**
 * Saving and loading a whole workspace, as cloud-only mode does after every change and at sign-in. The service answers
 * meanwhile, so what counts is its longest pause.
 */
export async function benchCloud({ big }: Pick<Bench, 'big'>): Promise<Result[]> {
  const file = openDatabase(big.path, { readonly: true });
  const state = await desktopStateRows(file, agencyId);

  const receive = async () =>
    (await readEnvelope(new Blob(['{"revision":1,"state":', state, '}']).stream())).state!;
  const received = await receive();
  const bareDb = emptyDatabase();
  const bare = await watch(() => insertRows(bareDb, received));
  bareDb.close();
  const db = emptyDatabase();
  const load = await watch(async () => createHydrateDesktopState(db)(agencyId, await receive()));
  const save = await watch(() => desktopStateRows(db, agencyId));
  const plain = await watch(() => stringifyRows(db));
  file.close();
  db.close();

  const size = `${Math.round(state.size / 1e6)} MB`;
  return [
    {
      name: 'Load of the big workspace: its longest pause, as a part of the whole',
      ratio: load.pause / load.total,
      limit: { atMost: 0.25 },
      details: `${seconds(load.pause)} of ${seconds(load.total)}, ${size}`,
    },
    {
      name: 'Load of the big workspace: the whole, against parsing its rows and inserting them one by one',
      ratio: load.total / bare.total,
      limit: { atMost: 2 },
      details: `${seconds(load.total)} against ${seconds(bare.total)}`,
    },
    {
      name: 'Export of the big workspace: its longest pause, against writing it in one go from objects',
      ratio: save.pause / plain.total,
      limit: { atMost: 0.25 },
      details: `${seconds(save.pause)} against ${seconds(plain.total)}`,
    },
    // Written in pieces it takes longer on the whole; what matters is that requests are answered meanwhile.
    {
      name: 'Export of the big workspace: the whole, against the same',
      ratio: save.total / plain.total,
      details: `${seconds(save.total)} against ${seconds(plain.total)}`,
    },
    await benchOwnChanges(),
  ];
}

/** Cloud-only mode notes what is changed, to make it again on top of what another device saves. */
function benchOwnChanges(): Promise<Result> {
  const takeChats = (db: Store) => {
    const { id: creatorId } = db.run('INSERT INTO creators (agency_id, platform_creator_id) VALUES (?, ?)', [
      agencyId,
      'handle:nightowl',
    ]);
    let time = Date.parse('2026-03-10');
    return () => {
      for (let fan = 0; fan < 100; fan++) {
        const now = new Date((time += 1000)).toISOString();
        const messages = Array.from({ length: 10 }, (_, index) => ({
          body: `Hello there, how are you ${index}?`,
          sourceHash: `${now} ${index}`,
        }));
        importMessages(db, creatorId, { platformFanId: String(fan) }, messages, now);
      }
    };
  };
  const followed = emptyDatabase();
  followed.run('INSERT INTO cloud_revisions (agency_id, revision) VALUES (?, 1)', [agencyId]);
  createOwnChanges({
    db: followed,
    log: silent,
    bookings,
    settlements,
    storedReports: createStoredReports(followed),
    marks: { run: 'this' },
  });
  return compare(
    'A hundred chats taken in while own changes are noted, against the same without',
    { atMost: 1.1 },
    takeChats(followed),
    takeChats(emptyDatabase()),
  );
}

const silent = { info() {}, warn() {}, error() {} };
const seconds = (ms: number): string => `${(ms / 1000).toFixed(2)} s`;

async function watch(work: () => unknown): Promise<{ total: number; pause: number }> {
  const delay = monitorEventLoopDelay({ resolution: 5 });
  delay.enable();
  const start = performance.now();
  await work();
  const total = performance.now() - start;
  // A pause shows when the loop has turned once more.
  await new Promise((resolve) => setTimeout(resolve, 20));
  delay.disable();
  return { total, pause: delay.max / 1e6 };
}

function emptyDatabase(): Store {
  const db = openDatabase(':memory:');
  prepareDatabase(db, { clock: systemClock, log: silent, skipLegacyImport: true });
  db.run("INSERT INTO agencies (id, name, slug) VALUES (?, 'Benchmark', 'benchmark')", [agencyId]);
  return db;
}

/** Nothing but the rows: no references are checked and no totals kept. */
function insertRows(db: Store, state: ReceivedState): void {
  db.pragma('foreign_keys = OFF');
  dropRunningTotals(db);
  db.transaction(() => {
    for (const [key, table] of desktopStateTables) {
      db.run(`DELETE FROM ${table}`);
      let sql = '';
      for (const row of state.rows(key) as Iterable<Record<string, Value>>) {
        const names = Object.keys(row);
        sql ||= `INSERT INTO ${table} (${names.join()}) VALUES (${names.map(() => '?').join()})`;
        db.run(sql, Object.values(row));
      }
    }
  });
}

/** The obvious way, a thousand rows at a time so that they fit into memory. */
function stringifyRows(db: Store): number {
  let length = 0;
  for (const [, table] of desktopStateTables) {
    for (let offset = 0, done = false; !done; offset += 1000) {
      const rows = db.all(`SELECT * FROM ${table} WHERE rowid > ? AND rowid <= ?`, [offset, offset + 1000]);
      length += Buffer.byteLength(JSON.stringify(rows));
      done = offset > db.value<number>(`SELECT COALESCE(MAX(rowid), 0) FROM ${table}`)!;
    }
  }
  return length;
}
