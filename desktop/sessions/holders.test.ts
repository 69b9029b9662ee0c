import { describe, expect, test } from 'vitest';
import { settled } from '../../testing/fake-clock.ts';
import type { SessionAccess } from '../../shared/fansly/session-access.ts';
import { createTestApp } from '../testing/test-app.ts';

type Person = SessionAccess['agencies'][number]['people'][number];
const north = (creatorIds: number[], people: Person[]) => ({ namespace: 'north', creatorIds, people });
const somebody = (id: string, creatorIds: number[], more: Partial<Person> = {}): Person => ({
  id,
  role: 'member',
  isSignedIn: true,
  isInTeam: true,
  creatorIds,
  ...more,
});

async function setUp() {
  let access: SessionAccess | 'no answer' | 'nonsense' = 'no answer';
  const app = createTestApp({
    service(url) {
      if (url.pathname !== '/api/internal/session-access' || access === 'no answer') {
        return new Response(null, { status: 503 });
      }
      return Response.json(access === 'nonsense' ? { agencies: [] } : access);
    },
  });
  const sessions = ['north-creator-1', 'north-creator-2', 'north-creator-3', 'south-creator-1'].map((name) =>
    app.leavePartition(`fansly-crm-${name}`),
  );
  await app.open();
  const hears = async (told: typeof access | SessionAccess['agencies']) => {
    access = Array.isArray(told) ? { agencies: told, deleted: [] } : told;
    app.clock.advance(30_000);
    await settled();
    await settled();
  };
  /** Which of the four are signed out by now. */
  const erased = () =>
    sessions.flatMap(({ cleared }, index) => (cleared.flat().includes('cookies') ? index + 1 : []));
  return { ...app, hears, erased, sessions };
}

test('a creator who is taken from the only one who had her here loses her pages and her sign-in', async () => {
  const { platform, hears, erased, sessions } = await setUp();
  const page = platform.createPage('hidden', sessions[0]!, {}, 'https://fansly.com/notifications');
  const other = platform.createPage('embedded', sessions[1]!, {}, 'https://fansly.com/home');
  await hears([north([1, 2, 3], [somebody('eve', [1, 2])])]);
  for (const nothing of ['no answer', 'nonsense', [], [north([], [somebody('eve', [])])]] as const) {
    await hears(nothing as never);
  }
  expect(erased()).toEqual([]);

  const withoutFirst = [north([1, 2, 3], [somebody('eve', [2])])];
  // Taken away by mistake, and given back.
  await hears(withoutFirst);
  await hears([north([1, 2, 3], [somebody('eve', [1, 2])])]);
  await hears(withoutFirst);
  expect(erased()).toEqual([]);
  await hears(withoutFirst);
  // Of the third nobody knows whose she was.
  expect([erased(), page.alive, other.alive]).toEqual([[1], false, true]);
});

test('whoever else has used this machine keeps the sign-ins, until they are known to have left too', async () => {
  const { hears, erased } = await setUp();
  const away = { isSignedIn: false };
  await hears([north([1, 2], [somebody('ada', [1, 2], { role: 'owner' })])]);
  await hears([north([1, 2], [somebody('max', [1])])]);
  await hears([north([1, 2], [somebody('max', []), somebody('ada', [], away)])]);
  await hears([{ namespace: 'south', creatorIds: [5], people: [somebody('eve', [5])] }]);
  expect(erased()).toEqual([]);
  for (let count = 0; count < 2; count++) await hears([north([1, 2], [somebody('ada', [2])])]);
  expect(erased()).toEqual([1]);
});

describe('a creator who is moved from the manager who is signed in to another', () => {
  const away = { isSignedIn: false };
  const [eve, max] = [somebody('eve', []), somebody('max', [1], away)];

  async function move({ wasMaxHere = true } = {}) {
    const { hears, erased } = await setUp();
    const lasts = async (...people: Person[]) => {
      for (let count = 0; count < 3; count++) await hears([north([1, 2], people)]);
      return erased();
    };
    await lasts(somebody('max', [], { isSignedIn: wasMaxHere }));
    await lasts(somebody('eve', [1]), somebody('max', [], away));
    return { lasts, erased: await lasts(eve, max) };
  }

  test('loses her sign-in where he has never been', async () => {
    expect((await move({ wasMaxHere: false })).erased).toEqual([1]);
  });

  test.each<[string, Person[][], number[]]>([
    ['until the first one leaves the team', [[{ ...eve, isInTeam: false }, max]], [1]],
    ['until she is taken from him too', [[eve, somebody('max', [], away)]], [1]],
    ['and it is his once he is back', [[somebody('max', [1])], [{ ...eve, isInTeam: false }, max]], []],
  ])('keeps it where he works as well, %s', async (_name, later, erasedThen) => {
    const moved = await move();
    let { erased } = moved;
    expect(erased).toEqual([]);
    for (const people of later) erased = await moved.lasts(...people);
    expect(erased).toEqual(erasedThen);
  });
});

test('a deleted agency’s sign-ins go at once, a missing creator’s when she stays away', async () => {
  const { clock, hears, erased } = await setUp();
  const ada = (...ids: number[]) => somebody('ada', ids, { role: 'owner' });
  await hears([north([1, 2, 3], [ada(1, 2, 3)])]);
  const workspace = [north([1, 2], [ada(1, 2)])];
  await hears(workspace);
  expect(erased()).toEqual([]);
  clock.advance(10 * 60_000);
  await hears(workspace);
  expect(erased()).toEqual([3]);
  await hears({ agencies: workspace, deleted: ['south'] });
  expect(erased()).toEqual([3, 4]);
});

test('quitting doesn’t wait for a service that never answers', async () => {
  const { app, open, clock } = createTestApp({
    service: (url) =>
      url.pathname === '/api/internal/session-access'
        ? new Promise<Response>(() => undefined)
        : new Response(null, { status: 503 }),
  });
  await open();
  clock.advance(30_000);
  const quitting = app.quit();
  await clock.pass(10_000);
  await quitting;
});
