import { expect, test } from 'vitest';
import { openDatabase } from '../../store/database.ts';
import { prepareDatabase } from '../../store/prepare.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { reconcileStoredOndiDeliveries } from './reconcile.ts';

const clock = fakeClock('2026-03-10T12:00:00.000Z');

function conversation() {
  const db = openDatabase(':memory:');
  prepareDatabase(db, { clock, log: { info() {}, warn() {}, error() {} }, skipLegacyImport: true });
  db.exec(`
    INSERT INTO agencies (id, name, slug) VALUES (1, 'A', 'a'), (2, 'B', 'b');
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 1, 'handle:one');
    INSERT INTO fans (id, creator_id, platform_fan_id) VALUES (1, 1, '100');`);
  const message = (direction: string, body: string, createdAt: string) =>
    db.run('INSERT INTO messages (creator_id, fan_id, direction, body, created_at) VALUES (1, 1, ?, ?, ?)', [
      direction,
      body,
      createdAt,
    ]).id;
  const draft = (body: string, source: number | null, status = 'pending') =>
    db.run(
      `INSERT INTO ai_agent_drafts (agency_id, creator_id, fan_id, body, source_message_id, status, delivery_error)
       VALUES (1, 1, 1, ?, ?, ?, 'lost')`,
      [body, source, status],
    ).id;
  return { db, message, draft };
}

test.each([
  { name: 'white space aside', sent: ' Hey\n you ', at: '2026-03-10T10:05:00.000Z', marked: 1 },
  { name: 'at the last minute', sent: 'Hey you', at: '2026-03-10T10:30:00.000Z', marked: 1 },
  { name: 'in the database’s own time form', sent: 'Hey you', at: '2026-03-10 10:05:00', marked: 1 },
  { name: 'too late', sent: 'Hey you', at: '2026-03-10T10:30:00.001Z', marked: 0 },
  { name: 'before the question', sent: 'Hey you', at: '2026-03-10T09:59:00.000Z', marked: 0 },
  { name: 'in other capitals', sent: 'hey you', at: '2026-03-10T10:05:00.000Z', marked: 0 },
])('a draft whose text was sent $name: $marked marked', ({ sent, at, marked }) => {
  const { db, message, draft } = conversation();
  const id = draft('Hey you', message('inbound', 'hi', '2026-03-10T10:00:00.000Z'));
  message('outbound', sent, at);
  expect(reconcileStoredOndiDeliveries({ db, clock }, 2)).toBe(0);
  expect(reconcileStoredOndiDeliveries({ db, clock }, 1)).toBe(marked);
  expect(db.get('SELECT status, sent_at, delivery_error FROM ai_agent_drafts WHERE id = ?', [id])).toEqual(
    marked
      ? { status: 'sent', sent_at: at, delivery_error: null }
      : { status: 'pending', sent_at: null, delivery_error: 'lost' },
  );
});

test('one message settles one draft, and drafts that answer nothing stay', () => {
  const { db, message, draft } = conversation();
  const first = draft('Hey you', message('inbound', 'hi', '2026-03-10T10:00:00.000Z'));
  const second = draft('Hey you', message('inbound', 'hello?', '2026-03-10T10:01:00.000Z'));
  draft('Hey you', null);
  draft('Hey you', message('inbound', 'never mind', '2026-03-10T10:02:00.000Z'), 'rejected');
  message('outbound', 'Hey you', '2026-03-10T10:05:00.000Z');
  expect(reconcileStoredOndiDeliveries({ db, clock }, 1)).toBe(1);
  expect(db.all("SELECT id FROM ai_agent_drafts WHERE status = 'sent'")).toEqual([{ id: second }]);
  expect(first).toBeLessThan(second);
});
