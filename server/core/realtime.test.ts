/*
 * Runs the live channel against a whole started service, with real clients that differ only in the
 * headers they send. Each client writes what it hears into one list in order of arrival, and the
 * tests wait for that list to reach a length before they look at it. All tests share the one
 * service, so they keep apart by creating their own owners and agencies.
 */
import { io, type Socket } from 'socket.io-client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';

let service: TestService;
const sockets: Socket[] = [];
beforeAll(async () => {
  service = await startTestService();
});
afterAll(async () => {
  for (const socket of sockets) socket.close();
  await service.stop();
});

type Heard = [event: string, payload: any];

/** Connects as the app window does and writes down everything it hears. */
function connect(headers: Record<string, string>) {
  // A refused or closed client must stay so, or further attempts would add events and upset the
  // counts. `forceNew` gives each call a connection of its own, with its own headers.
  const socket = io(service.baseUrl, { extraHeaders: headers, reconnection: false, forceNew: true });
  sockets.push(socket);
  const heard: Heard[] = [];
  const waiting = new Set<() => void>();
  const note = (event: string, payload: unknown) => {
    heard.push([event, payload]);
    for (const check of waiting) check();
  };
  socket.onAny(note);
  // `onAny` passes on only what the server emits; the client's own events need their own
  // listeners.
  socket.on('disconnect', (reason) => note('disconnect', reason));
  socket.on('connect_error', (error) => note('connect_error', error));
  // Resolves with the live list, not a copy, so later events still appear in it. The check also
  // runs at once, because the wanted events may have arrived before anybody waited.
  const count = (wanted: number) =>
    new Promise<Heard[]>((resolve) => {
      const check = () => heard.length >= wanted && (waiting.delete(check), resolve(heard));
      waiting.add(check);
      check();
    });
  return { heard, count };
}
const as = ({ token }: Member) => ({ authorization: `Bearer ${token}` });

test('an owner hears the present state, then every change of the own agency alone', async () => {
  const [owner, other] = [service.owner(), service.owner()];
  const creatorId = service.creator(owner.agencyId);
  const mine = connect(as(owner));
  // The other owner signs in by cookie, so both ways of carrying a token are covered.
  const theirs = connect({ cookie: `crm_session=${other.token}` });
  await theirs.count(2);
  const [creators, dashboard] = await mine.count(2);
  expect(creators![0]).toBe('creators:update');
  expect(creators![1]).toMatchObject([{ id: creatorId }]);
  expect(dashboard![0]).toBe('dashboard:update');
  expect(dashboard![1]).not.toHaveProperty('isRealtime');

  await owner.post('/api/revenue-goals', {
    creatorId,
    targetCents: 100,
    startDay: '2026-03-01',
    targetDay: '2026-03-31',
  });
  const pushes = (await mine.count(5)).slice(2);
  expect(pushes.map(([event]) => event)).toEqual([
    'creators:update',
    'dashboard:update',
    'dashboard:update:creator',
  ]);
  expect(pushes[2]![1]).toMatchObject({
    creatorId,
    isRealtime: false,
    dashboard: { revenueGoal: { target_cents: 100 } },
  });
  expect(theirs.heard).toHaveLength(2);
});

test('managers, strangers and other sites get no channel', async () => {
  const owner = service.owner();
  const manager = connect(as(service.member(owner.agencyId)));
  expect(await manager.count(2)).toEqual([
    ['auth:error', { error: 'Workspace owner access is required' }],
    ['disconnect', 'io server disconnect'],
  ]);
  const [[event, error]] = (await connect({}).count(1)) as [Heard];
  expect([event, error.message, error.data]).toEqual([
    'connect_error',
    'Authentication required',
    { code: 'AUTHENTICATION_REQUIRED' },
  ]);
  // The token is a valid owner's, so the origin alone causes this refusal.
  const [[foreign]] = (await connect({ ...as(owner), origin: 'https://evil.example' }).count(1)) as [Heard];
  expect(foreign).toBe('connect_error');
});

test('a channel closes with its session', async () => {
  const owner = service.owner();
  const window = connect(as(owner));
  await window.count(2);
  service.service.sessions.endSessionsOfUser(owner.userId);
  expect((await window.count(3))[2]![0]).toBe('disconnect');
});
