/*
 * Runs the note and tag routes against a real test service, over HTTP and with one fan shared by
 * the tests. An owner and a manager act on that fan, so the rules on authorship can be told apart
 * from those on access. The order matters: the first test expects the exact list of notes and
 * audit entries, and the later ones add more notes to the same fan.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
let manager: Member;
let fanId: number;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
  const creatorId = service.creator(owner.agencyId);
  // The manager is assigned to this creator, so a 403 below comes from the authorship of a note
  // and not from a lack of access to the fan.
  manager = service.member(owner.agencyId, 'manager', [creatorId]);
  fanId = (await owner.post('/api/fans/identify', { creatorId, handle: '@lark' })).body.id;
});
afterAll(() => service.stop());

test('a note is added, edited and deleted by its author or the owner only', async () => {
  const path = `/api/fans/${fanId}/notes`;
  const added = await manager.post(path, { body: '  Likes cats  ' });
  expect(added).toMatchObject({
    status: 201,
    body: { ok: true, note: { body: 'Likes cats', author_user_id: manager.userId, author_name: 'manager' } },
  });
  const mine = `${path}/${added.body.note.id}`;
  const theirs = `${path}/${(await owner.post(path, { body: 'Mine' })).body.note.id}`;
  expect((await manager.patch(theirs, { body: 'x' })).body.error).toBe(
    'Only the author or workspace owner can edit this note',
  );
  expect((await manager.delete(theirs)).status).toBe(403);
  expect((await manager.patch(mine, { body: 'Likes dogs' })).body.note.body).toBe('Likes dogs');
  expect((await owner.delete(mine)).body).toEqual({ ok: true, deleted: true, noteId: added.body.note.id });
  // A deleted note is gone for the owner as well as for its author: both get the 404, which is
  // decided before any question of authorship.
  for (const answer of [await owner.delete(mine), await manager.patch(mine, { body: 'x' })]) {
    expect(answer).toMatchObject({ status: 404, body: { error: 'Note not found' } });
  }
  const { notes } = (await owner.get(`/api/fans/${fanId}`)).body;
  expect(notes.map((note: { body: string }) => note.body)).toEqual(['Mine']);
  // Compares the whole log, so it also proves that adding a note and the refused attempts leave no
  // entry.
  expect(service.db.all('SELECT action, user_id FROM audit_logs ORDER BY id')).toEqual([
    { action: 'fan_note.updated', user_id: manager.userId },
    { action: 'fan_note.deleted', user_id: owner.userId },
  ]);
});

// The limit itself passes and one character more doesn't. Blanks alone are trimmed to nothing and
// count as a missing note, hence 400 and not 422.
test.each([
  ['x'.repeat(2000), 201],
  ['x'.repeat(2001), 422],
  ['   ', 400],
])('a note of text %#', async (body, status) => {
  expect((await owner.post(`/api/fans/${fanId}/notes`, { body })).status).toBe(status);
});

test('a tag is made once, whatever its case, and keeps its colour', async () => {
  const tag = (body: object) => owner.post(`/api/fans/${fanId}/tags`, body);
  expect((await tag({ name: ' Big   spender ', color: '#ABCDEF' })).body).toMatchObject({
    created: true,
    tag: { name: 'Big spender', color: '#abcdef' },
  });
  // No colour is sent here, yet the default one must not replace that of the known tag.
  expect((await tag({ name: 'BIG SPENDER' })).body).toMatchObject({
    created: false,
    tag: { name: 'Big spender', color: '#abcdef' },
  });
  const refused = [
    {},
    { name: 'a\tb' },
    { name: '<b>' },
    { name: 'x'.repeat(41) },
    { name: 'x', color: 'red' },
  ];
  // The answers keep the order of the inputs even though the requests overlap, so they can be
  // compared by position.
  const answers = await Promise.all(refused.map(tag));
  expect(answers.map(({ status, body }) => [status, body.field])).toEqual([
    [400, undefined],
    [422, 'name'],
    [422, 'name'],
    [422, 'name'],
    [422, 'color'],
  ]);
  expect((await owner.get(`/api/fans/${fanId}`)).body.tags).toHaveLength(1);
});
