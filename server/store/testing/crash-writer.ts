import { systemClock } from '../../base/clock.ts';
import { openDatabase } from '../database.ts';
import { prepareDatabase } from '../prepare.ts';

/** Upgrades a database and then writes without end, reporting each write once it is answered. Made to be killed. */
const [path = ''] = process.argv.slice(2);
const log = { info() {}, warn() {}, error() {} };
const db = openDatabase(path);
process.stdout.write('open\n');
prepareDatabase(db, { clock: systemClock, log, skipLegacyImport: true });
process.stdout.write('ready\n');

const write = () => {
  const id = db.transaction(() => {
    const message = db.run(
      `INSERT INTO messages (creator_id, fan_id, direction, body) VALUES (1, 5, 'inbound', ?)`,
      ['x'.repeat(20_000)],
    );
    db.run(`INSERT INTO events (creator_id, fan_id, type, source_hash) VALUES (1, 5, 'tip', ?)`, [
      `w${message.id}`,
    ]);
    return message.id;
  });
  process.stdout.write(`${id}\n`);
  setImmediate(write);
};
write();
