/*
 * Exercises the creator routes from outside, as owner, manager, stranger to the agency, extension
 * and desktop shell. One service is started for the whole file and its rows pile up, so tests that
 * compare complete lists create agencies of their own. Where an answer alone wouldn't prove what
 * was stored, the row is read directly from the database.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
afterAll(() => service.stop());

/**
 * The content doesn't matter; the 'data:image/' start is what lets an avatar be kept.
 */
const png = 'data:image/png;base64,AAAA';
/**
 * Reads the raw row, past whatever the routes leave out or rewrite in their answers.
 */
const stored = (id: number) =>
  service.db.get<Record<string, unknown>>('SELECT * FROM creators WHERE id = ?', [id])!;

// The identity is trimmed, lowercased and hyphenated, but the name isn't: ' Night  Owl ' gives
// 'creator:night-owl' and keeps its own spaces. A given identity is used unchanged.
test.each([
  [{}, 'creator:unknown', 'Detected Fansly Model'],
  [{ handle: '@Sky Line' }, 'creator:@sky-line', '@Sky Line'],
  [{ displayName: ' Night  Owl ' }, 'creator:night-owl', ' Night  Owl '],
  [{ platform_creator_id: 'handle:moon', handle: '@moon', display_name: 'Moon' }, 'handle:moon', 'Moon'],
])('the input %j is stored as %s', async (input, identity, name) => {
  const first = await owner.post('/api/creators', input);
  // The same input must lead to the same identity and so find the first row instead of adding
  // another.
  const again = await owner.post('/api/creators', input);
  expect(first).toMatchObject({ status: 200, body: { platform_creator_id: identity, display_name: name } });
  expect(again.body.id).toBe(first.body.id);
});

test('a save replaces what an owner chose, an extension keeps it and proves the connection', async () => {
  const identity = { platformCreatorId: 'handle:aurora', handle: '@aurora' };
  // A null visibility isn't the same as none: it counts as false and hides the creator, hence the
  // 0 below.
  const { body } = await owner.post('/api/creators', {
    ...identity,
    gender: 'Male',
    avatarUrl: png,
    isVisible: null,
  });
  expect(body).toMatchObject({
    avatar_url: png,
    gender: 'male',
    is_visible: 0,
    connection_status: 'manual',
    assignments: [],
  });

  // The extension's web address doesn't displace the uploaded image. As the body says nothing of
  // visibility, the default applies and she is shown again.
  const seen = await owner.post('/api/creators/identify', {
    ...identity,
    avatarUrl: 'https://cdn.example/a.png',
  });
  expect(seen.body).toMatchObject({ avatar_url: png, connection_status: 'connected', is_visible: 1 });
  const health = async () =>
    (await owner.get('/api/creators')).body.find((creator: { id: number }) => creator.id === body.id)
      .connection_health;
  // Nine minutes after the report the connection still counts as fresh; two more make eleven,
  // which is too old. The heartbeat then starts the time anew.
  service.clock.advance(9 * 60_000);
  expect(await health()).toBe('connected');
  service.clock.advance(2 * 60_000);
  expect(await health()).toBe('stale');
  await owner.post('/api/creators/heartbeat', identity);
  expect(await health()).toBe('connected');
  // Pausing outweighs the heartbeat that has only just arrived.
  await owner.patch(`/api/creators/${body.id}`, { status: 'inactive' });
  expect(await health()).toBe('paused');

  // An owner's save with the same web address does clear the avatar, and it makes the paused
  // creator active again.
  const saved = await owner.post('/api/creators', { ...identity, avatarUrl: 'https://cdn.example/a.png' });
  expect(saved.body).toMatchObject({ avatar_url: null, crm_avatar_agency_id: null, status: 'active' });
});

test('an avatar shows only in the agency that it was uploaded in', async () => {
  const id = service.creator(owner.agencyId);
  // 999 stands for an agency other than the owner's, so the image must be withheld though the row
  // has it.
  service.db.run('UPDATE creators SET avatar_url = ?, crm_avatar_agency_id = ? WHERE id = ?', [png, 999, id]);
  const { body } = await owner.get('/api/creators');
  expect(body.find((creator: { id: number }) => creator.id === id).avatar_url).toBeNull();
});

test('an edit changes what it names, and refuses what only the sync may decide', async () => {
  const id = service.creator(owner.agencyId, 'fern');
  const path = `/api/creators/${id}`;
  // Four rules at once: an empty handle is stored, a null name changes nothing, an unknown gender
  // falls back to the stored one, and an uploaded image is taken.
  const edited = await owner.patch(path, { handle: '', displayName: null, gender: 'robot', avatarUrl: png });
  expect(edited.body).toMatchObject({ handle: '', display_name: 'fern', gender: 'female', avatar_url: png });
  expect((await owner.patch(path, { avatarUrl: null })).body).toMatchObject({ avatar_url: null, handle: '' });

  // Taken before the refused edits, so the comparison at the end shows that none of them wrote
  // anything, not even the handle sent along with the connection status.
  const before = stored(id);
  expect(await owner.patch(path, { handle: 'x', connectionStatus: 'manual' })).toMatchObject({
    status: 422,
    body: { field: 'connectionStatus' },
  });
  expect(await owner.patch(path, { status: 'removed' })).toMatchObject({
    status: 422,
    body: { field: 'status' },
  });
  service.db.run("UPDATE creators SET status = 'removed' WHERE id = ?", [id]);
  // An empty edit is judged by the stored 'removed' and gets 422; only a valid status gets as far
  // as the 409.
  expect(await owner.patch(path, {})).toMatchObject({ status: 422, body: { field: 'status' } });
  expect(await owner.patch(path, { status: 'active' })).toMatchObject({
    status: 409,
    body: { code: 'creator_removed' },
  });
  expect(stored(id)).toEqual({ ...before, status: 'removed' });

  // To another agency's owner the creator doesn't exist, so the answers are 404 and not 403.
  const stranger = service.owner('Other agency');
  expect((await stranger.patch(path, { handle: 'mine' })).status).toBe(404);
  expect((await stranger.post(`${path}/visibility`, {})).status).toBe(404);
  expect((await stranger.post(`${path}/assignments`, {})).status).toBe(404);
});

test('only active members of the agency are assigned, and a manager sees no other creator', async () => {
  const agency = service.owner('Assignments');
  const [mine, other] = [service.creator(agency.agencyId), service.creator(agency.agencyId)];
  const manager = service.member(agency.agencyId, 'manager');
  const outsider = service.owner('Elsewhere');
  // Of the four only the manager remains: 0 and 'x' are no user ids, and the outsider has no
  // membership in this agency.
  const employeeIds = [0, 'x', manager.userId, outsider.userId];
  const assigned = await agency.post(`/api/creators/${mine}/assignments`, { employeeIds });
  expect(assigned.body).toEqual([
    { id: manager.userId, email: manager.email, display_name: 'manager', role: 'manager' },
  ]);

  const visible = async () => (await manager.get('/api/creators')).body.map(({ id }: { id: number }) => id);
  expect(await visible()).toEqual([mine]);
  expect((await manager.post('/api/creators', {})).status).toBe(403);
  // The assignment isn't touched here, yet a paused creator disappears from the manager's list.
  await agency.patch(`/api/creators/${mine}`, { status: 'inactive' });
  expect(await visible()).toEqual([]);
  await agency.patch(`/api/creators/${other}`, { employeeIds });
  expect(await visible()).toEqual([other]);
  // Posting without a body counts as an empty list and takes the last assignment away.
  await agency.post(`/api/creators/${other}/assignments`);
  expect(await visible()).toEqual([]);
});

test('the shell learns whom the window’s user is to see', async () => {
  const agency = service.owner('Eyes');
  const [mine, other, hidden, paused] = Array.from({ length: 4 }, () => service.creator(agency.agencyId));
  const manager = service.member(agency.agencyId, 'manager', [mine!, hidden!]);
  // With no body the visibility becomes false, which hides her.
  await agency.post(`/api/creators/${hidden}/visibility`);
  await agency.patch(`/api/creators/${paused}`, { status: 'inactive' });
  const shown = async (member: Member) => {
    // The answers keep this order. The creator made inside the list belongs to another agency, and
    // 0 matches nobody.
    const asked = ['all', mine, other, hidden, paused, service.creator(owner.agencyId), 0];
    const answers = asked.map((id) => member.request('HEAD', `/api/creators/${id}/shown`));
    return (await Promise.all(answers)).map(({ status }) => status);
  };
  expect(await shown(agency)).toEqual([204, 204, 204, 404, 404, 404, 404]);
  // The manager is assigned to the hidden creator too, but sees only the first; asking for 'all'
  // is refused, since that isn't the manager's scope.
  expect(await shown(manager)).toEqual([404, 204, 404, 404, 404, 404, 404]);
});

test('adding a creator completes the onboarding of its agency', async () => {
  const agency = service.owner('Newcomers');
  await agency.post('/api/creators', { handle: '@first' });
  expect(
    service.db.get('SELECT onboarding_step, onboarding_completed FROM agencies WHERE id = ?', [
      agency.agencyId,
    ]),
  ).toEqual({ onboarding_step: 'complete', onboarding_completed: 1 });
});

test('the shell syncs visible, unpaused creators of every agency and reports their connection', async () => {
  const [a, b] = [service.owner('Sync A'), service.owner('Sync B')];
  const [shown, hidden, paused] = [a, a, b].map(({ agencyId }) => service.creator(agencyId)) as [
    number,
    number,
    number,
  ];
  await a.post(`/api/creators/${hidden}/visibility`);
  await b.patch(`/api/creators/${paused}`, { status: 'inactive' });
  const alsoShown = service.creator(b.agencyId);

  const { creators } = (await service.shell.get('/api/internal/creators')).body;
  const ids = creators.map(({ id }: { id: number }) => id);
  // Other tests' creators are in the same service, so the list is checked for what it contains,
  // not for equality.
  expect(ids).toEqual(expect.arrayContaining([shown, alsoShown]));
  expect(ids).not.toContain(hidden);
  expect(ids).not.toContain(paused);
  expect(creators.find(({ id }: { id: number }) => id === shown).agency_session_namespace).toBeTruthy();

  // The test clock stands still unless advanced, so this is exactly the time that the report will
  // store.
  const now = service.clock.now();
  // Sent without a source, which is why the row below shows the default one.
  const confirmed = await service.shell.post(`/api/internal/creators/${shown}/connection`);
  expect(confirmed.body).toEqual({
    ok: true,
    creatorId: shown,
    connectionStatus: 'connected',
    lastSyncAt: now,
  });
  expect(stored(shown)).toMatchObject({ connection_source: 'desktop-webview', last_sync_at: now });
  // A paused creator can't be reported as connected, and an owner's session is no substitute for
  // the shell's.
  expect((await service.shell.post(`/api/internal/creators/${paused}/connection`)).status).toBe(404);
  expect((await a.get('/api/internal/creators')).status).toBe(401);
});
