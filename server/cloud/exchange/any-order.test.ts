/*
 * Runs a seeded random mix of sign-ins, script writes, reads, clock jumps and cloud failures
 * against one service, then compares what the cloud holds with what was acknowledged. `live`
 * performs the hundred steps and returns each accepted title with its agency. The test then signs
 * everybody in again, which has to come before the comparison because that is what gets the last
 * changes saved.
 */
import { expect, test } from 'vitest';
import type { Script } from '../../../testing/cloud/stand-in.ts';
import { type CloudService, type SignedIn, startCloudService } from '../../testing/cloud-service.ts';

const people = { 'ada@example.com': 'north', 'eve@example.com': 'north', 'bo@example.com': 'south' };
type Email = keyof typeof people;
const emails = Object.keys(people) as Email[];

const faults: [string, Script][] = [
  ['PUT /desktop-state', { drop: 'before' }],
  ['PUT /desktop-state', { drop: 'after' }],
  ['PUT /desktop-state', { status: 502 }],
  ['PUT /desktop-state', { delayMs: 20 }],
  ['GET /desktop-state', { drop: 'after' }],
  ['GET /desktop-state', { delayMs: 20 }],
  ['GET /me', { status: 503 }],
];

/**
 * People of two agencies sign in, read and write in any order, several at a time, while the cloud fails in every way.
 * `random` decides, so a seed that fails shows the same mix of events again, if not always the same timing.
 */
async function live(service: CloudService, random: (below: number) => number): Promise<Map<string, string>> {
  const { cloud, clock } = service;
  const sessions = new Map<Email, SignedIn>();
  const written = new Map<string, string>();

  async function act(step: number): Promise<void> {
    const email = emails[random(3)]!;
    const session = sessions.get(email);
    const dice = random(100);
    // With a session, 20 of 100 throws move the clock, 12 queue a fault, 35 write and 20 read;
    // without one, everything from 42 up signs in.
    if (dice < 20) clock.advance([50, 251, 1501, 5001, 31_000, 46_000, 400_000][random(7)]!);
    else if (dice < 32) cloud.next(...faults[random(faults.length)]!);
    else if (dice < 35) cloud.goAway();
    else if (dice < 42) cloud.comeBack();
    else if (!session || dice < 45) {
      const signedIn = await service.signIn(email).catch(() => undefined);
      // A failed sign-in leaves the earlier session in use.
      if (signedIn) sessions.set(email, signedIn);
    } else if (dice < 80) {
      // The step keeps titles unique, so a title stands for one write.
      const title = `${people[email]} ${step}`;
      const { status } = await session.post('/api/scripts', { title, body: 'Hello', category: 'All' });
      // Only an acknowledged write is a promise to keep.
      if (status < 300) written.set(title, people[email]);
    } else {
      // Taken before the request, since writes that end meanwhile may or may not be in the answer.
      const before = [...written].filter(([, agency]) => agency === people[email]).map(([title]) => title);
      const { status, body } = await session.get('/api/scripts?limit=200');
      if (status === 200) expect(body.map((row: any) => row.title)).toEqual(expect.arrayContaining(before));
    }
  }

  const underWay: Promise<void>[] = [];
  for (let step = 0; step < 100; step++) {
    const action = act(step);
    underWay.push(action);
    // One action in four isn't awaited and overlaps the next ones.
    if (random(4)) await action;
  }
  // Failed expectations of overlapping actions surface here.
  await Promise.all(underWay);
  cloud.comeBack();
  return written;
}

test.each([6, 8, 12, 21])(
  'no change is lost, whatever happens in whatever order (%i)',
  async (seed) => {
    let state = seed * 7919;
    // Products stay below 2^53, so the sequence is exact. Seed 6 starts at 47514, the first draw
    // gives 146064647, and modulo 3 that picks index 2.
    const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
    const service = await startCloudService();
    for (const email of emails) service.cloud.account({ email, agency: people[email] });
    try {
      const written = await live(service, random);
      // A sign-in succeeds only when all that is here has been saved. It first has to get past the faults still to come.
      for (const email of emails) {
        while (!(await service.signIn(email).catch(() => undefined))) service.clock.advance(60_000);
      }
      for (const agency of ['north', 'south']) {
        const rows: { title: string }[] = service.cloud.workspace(agency).state?.scripts ?? [];
        const expected = [...written].filter(([, of]) => of === agency).map(([title]) => title);
        // Equality also catches duplicates and titles of the other agency; order is free because
        // writes overlap.
        expect(rows.map(({ title }) => title).sort()).toEqual(expected.sort());
      }
    } finally {
      await service.stop();
    }
  },
  60_000,
);
