/*
 * Imports chat messages through the HTTP interface of a started service and checks what is stored,
 * what counts as a duplicate and which prepared offers become sent. Offers are written straight
 * into the database, since the tests need them in place before the import. All tests share one
 * creator, so most use a fan of their own to keep their messages apart.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
let creatorId: number;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
  creatorId = service.creator(owner.agencyId);
});
afterAll(() => service.stop());

/**
 * An empty list is also valid and returns the fan, which is how the tests get an id before
 * importing anything.
 */
const importMessages = async (messages: unknown, fan: object = { platformFanId: '700' }) =>
  (await owner.post('/api/messages/bulk', { creatorId, fan, messages })).body;
/**
 * Leaves the status out, so the offer starts with the table's default, seen below as 'prepared'.
 */
const prepareOffer = (fanId: number, body: string) =>
  service.db.run(
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, script_body, price_cents, created_at)
     VALUES (?, ?, ?, 'Set', ?, 1500, ?)`,
    [owner.agencyId, creatorId, fanId, body, service.clock.now()],
  ).id;
const offer = (id: number) =>
  service.db.get('SELECT status, sent_at, delivery_source FROM ppv_offers WHERE id = ?', [id]);

test('a repeated import stores and confirms nothing again', async () => {
  const { fan } = await importMessages([]);
  // Differs from the imported text in white space alone, which must not prevent the match.
  const offerId = prepareOffer(fan.id, 'Want  to\nsee?');
  const sentAt = '2026-03-10T11:59:00.000Z';
  // The blank message is not stored but is counted as a duplicate, so three entries give 2
  // inserted and 1 duplicate.
  const batch: Record<string, string>[] = [
    { body: ' Want to see? ', createdAt: sentAt, sourceHash: 'a' },
    { body: '  ', createdAt: sentAt },
    { body: 'Hello', createdAt: '2026-03-10T08:00:00.000Z', direction: 'sideways' },
  ];
  expect(await importMessages(batch)).toMatchObject({ inserted: 2, duplicate: 1 });
  // The text fits, but the message was not marked as outbound, so it does not show that the offer
  // was sent.
  expect(offer(offerId)).toMatchObject({ status: 'prepared' });

  // The new hash makes this a new message despite the same words and time. 'Hello' has no hash and
  // is still recognized as stored.
  batch[0] = { ...batch[0]!, direction: 'outbound', sourceHash: 'b' };
  const first = await importMessages(batch);
  expect(first).toMatchObject({ ok: true, inserted: 1, duplicate: 2, fan: { last_message_at: sentAt } });
  expect(first.fan.messages.map((message: { body: string }) => message.body)).toEqual([
    'Hello',
    'Want to see?',
    'Want to see?',
  ]);
  expect(offer(offerId)).toEqual({ status: 'sent', sent_at: sentAt, delivery_source: 'message_sync' });

  // A second offer with the same words stays prepared, because a message that is already stored
  // confirms nothing more.
  const next = prepareOffer(fan.id, 'Want to see?');
  expect(await importMessages(batch)).toMatchObject({ inserted: 0, duplicate: 3 });
  expect(offer(next)).toMatchObject({ status: 'prepared' });
});

test('a long message is cut, and still confirms the offer with its whole text', async () => {
  const { fan } = await importMessages([], { platformFanId: '709' });
  // Longer than both stored limits, 2000 for the body and 500 for the hash. The offer has to be
  // compared with the text before the cut, since 2000 characters no longer equal its 3000.
  const body = 'x'.repeat(3000);
  const offerId = prepareOffer(fan.id, body);
  const batch = [{ body, direction: 'outbound', sourceHash: 'y'.repeat(3000) }];
  await importMessages(batch, { platformFanId: '709' });
  expect(offer(offerId)).toMatchObject({ status: 'sent' });
  expect(
    service.db.get(
      'SELECT length(body) AS body, length(source_hash) AS hash FROM messages WHERE fan_id = ?',
      [fan.id],
    ),
  ).toEqual({ body: 2000, hash: 500 });
});

test('times are stored in one form, and an unreadable one counts as absent', async () => {
  const { fan } = await importMessages(
    [
      { body: 'a', createdAt: '2026-03-10T12:00:00+05:00' },
      { body: 'b', createdAt: 'last Tuesday' },
      { body: 'c', createdAt: '2026-03-10 06:30:00' },
    ],
    { platformFanId: '701' },
  );
  // Sorted by time, not by import order. Noon at +05:00 becomes 07:00 UTC, a time without a zone
  // is read as UTC, and the unreadable one takes the service's current time.
  expect(fan.messages.map((message: { created_at: string }) => message.created_at)).toEqual([
    '2026-03-10T06:30:00.000Z',
    '2026-03-10T07:00:00.000Z',
    service.clock.now(),
  ]);
  expect(fan.last_message_at).toBe(service.clock.now());
});

test('an import that fails half way leaves nothing behind', async () => {
  // Lets the first message in and fails on the second, so there is something to undo.
  service.db.exec(`
    CREATE TRIGGER broken BEFORE INSERT ON messages WHEN NEW.body = 'boom' BEGIN SELECT RAISE(ABORT, 'disk'); END`);
  const answer = await owner.post('/api/messages/bulk', {
    creatorId,
    fan: { platformFanId: '702' },
    messages: [{ body: 'fine' }, { body: 'boom' }],
  });
  // Removed before the checks, so that a failed one does not leave the trigger in place for later
  // tests.
  service.db.exec('DROP TRIGGER broken');
  expect(answer.status).toBe(500);
  // The fan was new in this import and has to vanish together with the message.
  expect(service.db.get("SELECT 1 FROM fans WHERE platform_fan_id = '702'")).toBeUndefined();
  expect(service.db.get("SELECT 1 FROM messages WHERE body = 'fine'")).toBeUndefined();
});

test('messages are never written by hand', async () => {
  const { fan } = await importMessages([], { platformFanId: '703' });
  // Refused even for a known fan and a proper text.
  expect(await owner.post('/api/messages', { fanId: fan.id, body: 'Hi' })).toMatchObject({
    status: 409,
    body: { code: 'platform_ack_required' },
  });
  expect((await owner.post('/api/messages/bulk', { creatorId })).body).toEqual({ error: 'Fan is required' });
});
