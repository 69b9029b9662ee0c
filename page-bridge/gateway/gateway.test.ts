import { beforeEach, describe, expect, it } from 'vitest';
import { fanslySite } from '../../shared/fansly/site.ts';
import { fakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { memoryStorage } from '../testing/memory-storage.ts';
import { createGateway } from './gateway.ts';

const api = (path: string) => `${fanslySite.apiOrigin}/api/v1/${path}`;
const envelope = (response: unknown) => Response.json({ success: true, response });

let clock: FakeClock;
let start: number;
let storage: Storage;
let sent: { path: string; at: number; headers: Record<string, string>; signal: AbortSignal }[];
let answer: (path: string) => Response | Promise<Response>;

beforeEach(() => {
  clock = fakeClock();
  start = clock.millis();
  storage = memoryStorage();
  sent = [];
  answer = () => envelope({});
});

/** What runs in one document. The storage outlives it. */
const load = () =>
  createGateway({
    clock,
    storage: { local: storage, session: memoryStorage() },
    site: fanslySite,
    log: () => undefined,
    fetch: async (address, options) => {
      const path = (address as string).replace(api(''), '');
      sent.push({
        path,
        at: clock.millis() - start,
        headers: options?.headers as Record<string, string>,
        signal: options!.signal!,
      });
      return answer(path);
    },
  });

describe('the queue', () => {
  it('lets an idle request go for a person’s, and repeats it when nothing else is left', async () => {
    const gateway = load();
    const late = new Set(['idle']);
    answer = (path) =>
      late.delete(path)
        ? new Promise((_resolve, reject) => {
            const { signal } = sent.at(-1)!;
            signal.addEventListener('abort', () => reject(signal.reason as Error));
          })
        : envelope(path);
    const idle = gateway.dovraFanslyFetch(api('idle'), { dovraPriority: 'idle' });
    await clock.pass(4_000);
    void gateway.dovraFanslyFetch(api('background'));
    void gateway.dovraFanslyFetch(api('send'), { dovraPriority: 50 });
    await clock.pass(10_000);
    expect(await (await idle).json()).toMatchObject({ response: 'idle' });
    expect(sent.map(({ path, at }) => [path, at])).toEqual([
      ['idle', 0],
      ['send', 4_000],
      ['background', 5_500],
      ['idle', 7_000],
    ]);
  });

  it('comes to an idle request in the end, though there is always something to read', async () => {
    const gateway = load();
    const readOn = (count: number): void =>
      void gateway.dovraFanslyFetch(api(`background-${count}`)).then(() => readOn(count + 1));
    readOn(0);
    readOn(100);
    const idle = gateway.dovraFanslyFetch(api('idle'), { dovraPriority: 'idle' });
    await clock.pass(40_000);
    await expect(idle).resolves.toBeInstanceOf(Response);
    expect(sent.find(({ path }) => path === 'idle')!.at).toBeGreaterThanOrEqual(30_000);
  });

  it('starts requests 1.5 s apart, urgent ones first, also one that came during the wait', async () => {
    const gateway = load();
    void gateway.dovraFanslyFetch(api('a'));
    await clock.pass(0);
    for (const path of ['b', 'c']) void gateway.dovraFanslyFetch(api(path));
    void gateway.dovraFanslyFetch(api('urgent'), { dovraPriority: 'interactive' });
    await clock.pass(2_000);
    void gateway.dovraFanslyFetch(api('later'), { dovraPriority: 'interactive' });
    await clock.pass(10_000);
    expect(sent.map(({ path, at }) => [path, at])).toEqual([
      ['a', 0],
      ['urgent', 1_500],
      ['later', 3_000],
      ['b', 4_500],
      ['c', 6_000],
    ]);
  });

  it('gives up on an answer and on a body that never end, and goes on', async () => {
    const gateway = load();
    answer = (path) => (path === 'silent' ? aborted(sent.at(-1)!.signal) : envelope(path));
    const silent = gateway.dovraFanslyFetch(api('silent'), { dovraTimeoutMs: 500 });
    const next = gateway.fetchFanslyResponse(api('next'));
    await expect(settle(silent)).rejects.toThrow('took too long');
    expect(clock.millis() - start).toBe(1_000);
    await expect(settle(next)).resolves.toBe('next');
    expect(sent.at(-1)!.signal.aborted).toBe(false);
    await clock.pass(60_000);
    expect(sent.at(-1)!.signal.aborted).toBe(true);
  });

  it('speaks to nobody but the API', async () => {
    await expect(load().dovraFanslyFetch('https://elsewhere.example/api/v1/')).rejects.toThrow(
      'Not an address',
    );
  });
});

describe('the pause after a 429', () => {
  const refuse = (retryAfter?: string) => () =>
    new Response('', { status: 429, ...(retryAfter && { headers: { 'retry-after': retryAfter } }) });

  it('lasts as long as Fansly asks, for those who wait already too, and outlives a reload', async () => {
    const gateway = load();
    answer = refuse('90');
    const first = gateway.dovraFanslyFetch(api('a'));
    const waiting = gateway.dovraFanslyFetch(api('b'));
    const [refused, late] = await Promise.allSettled([settle(first), waiting]);
    expect(refused).toMatchObject({ value: { status: 429 } });
    expect(late).toMatchObject({ reason: { code: 'FANSLY_RATE_LIMITED' } });

    await clock.pass(77_800);
    const reloaded = load();
    await expect(reloaded.dovraFanslyFetch(api('c'))).rejects.toThrow('fansly_rate_limited_retry_after_13s');
    expect(sent).toHaveLength(1);

    await clock.pass(12_200);
    answer = () => envelope('again');
    await expect(settle(reloaded.fetchFanslyResponse(api('d')))).resolves.toBe('again');
  });

  it.each([
    { minutesApart: [0, 10], pause: 120 },
    { minutesApart: [0, 31], pause: 60 },
    { minutesApart: [0, 10, 10, 10, 16, 30], pause: 1_800 },
  ])('doubles while refusals go on: $minutesApart', async ({ minutesApart, pause }) => {
    const gateway = load();
    answer = refuse();
    for (const minutes of minutesApart) {
      await clock.pass(minutes * 60_000);
      await settle(gateway.dovraFanslyFetch(api('a')));
    }
    await expect(gateway.dovraFanslyFetch(api('a'))).rejects.toMatchObject({ retryAfterMs: pause * 1000 });
  });
});

it('tells why an envelope brought nothing', async () => {
  const gateway = load();
  for (const [body, status, reason] of [
    ['{"success":true,"response":null}', 200, 'Fansly request failed (200)'],
    ['{"success":false,"error":{"code":"E7"}}', 200, 'E7'],
    ['{"success":false,"error":{"code":7,"details":"No entry"}}', 403, 'No entry'],
    ['<h1>Sorry</h1>', 500, 'Fansly request failed (500)'],
  ] as const) {
    answer = () => new Response(body, { status });
    await expect(settle(gateway.fetchFanslyResponse(api('a')))).rejects.toThrow(reason);
  }
});

it('signs requests as the page does, and keeps the headers it was given out of the storage', () => {
  const gateway = load();
  gateway.rememberFanslyApiHeaders({ 'x-bc': 'key alone' });
  expect(gateway.readFanslyApiHeaders()).toEqual({ Accept: 'application/json, text/plain, */*' });

  storage.setItem('other', '"text"');
  storage.setItem('session', '{"auth":{"token":" eyJh.eyJi.sig "}}');
  expect(gateway.readFanslyApiHeaders()).toMatchObject({ authorization: 'eyJh.eyJi.sig' });

  gateway.rememberFanslyApiHeaders({ Authorization: 'caught', 'x-bc': 'key' });
  expect(gateway.readFanslyApiHeaders()).toMatchObject({ authorization: 'caught', 'x-bc': 'key' });
  expect(Object.values({ ...storage })).not.toContain('caught');
});

it('lets work of its own wait until the page has shown how it signs, or has had the time to', async () => {
  storage.setItem('session', 'eyJh.eyJi.sig');
  const [early, late] = [load(), load()];
  expect([early.hasAuthorization(), early.isReadyForOwnWork()]).toEqual([true, false]);
  early.rememberFanslyApiHeaders({ authorization: 'caught' });
  expect([early.isReadyForOwnWork(), late.isReadyForOwnWork()]).toEqual([true, false]);
  await clock.pass(1_000);
  expect(late.isReadyForOwnWork()).toBe(true);
});

it('lets everybody hear an answer until one takes it', async () => {
  const gateway = load();
  const heard: unknown[] = [];
  gateway.onAnswer((address) => address.pathname.endsWith('/mine'));
  gateway.onAnswer((_address, body) => void heard.push(body));
  for (const path of ['mine', 'other']) await settle(gateway.dovraFanslyFetch(api(path)));
  await clock.pass(0);
  expect(heard).toEqual([{ success: true, response: {} }]);
});

const aborted = (signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) =>
    signal.addEventListener('abort', () => reject(signal.reason as Error)),
  );

/** Lets time pass in small steps until the promise settles. */
async function settle<Value>(promise: Promise<Value>): Promise<Value> {
  let pending = true;
  const done = () => void (pending = false);
  promise.then(done, done);
  for (await clock.pass(0); pending; await clock.pass(0)) await clock.pass(100);
  return promise;
}
