import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cloudOnly, sessionCookie } from '../../server/testing/cloud-service.ts';
import { type FakeClock, fakeClock, settled } from '../../testing/fake-clock.ts';
import {
  type Caller,
  type TestService,
  caller,
  startTestService,
} from '../../server/testing/test-service.ts';
import { calendarOf } from '../../shared/calendar.ts';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { api, earningsPage, receives, setUp } from './testing/fake-pages.ts';

const [minute, hour] = [60_000, 3_600_000];
/** What Fansly's page and its API give at once. */
const pageSize = 100;

interface Earning {
  timestamp: number;
  type: number;
  totalNet: number;
  totalGross: number;
}

interface Machine {
  clock: FakeClock;
  /** What time it really is there. */
  time: () => number;
  service: TestService;
  window: Caller;
  agencyId: number;
  engine: Awaited<ReturnType<typeof setUp>>['engine'];
}

vi.setConfig({ testTimeout: 120_000 });
let cloud: CloudStandIn;
let machines: Machine[];
/** Fansly's own list of one creator's income, and the time there. */
let list: Earning[];
let now: number;

/** What is on its way arrives before the time goes on, however slow this computer is. */
let onTheirWay = 0;
async function send<Answer>(request: Promise<Answer>): Promise<Answer> {
  onTheirWay += 1;
  try {
    return await request;
  } finally {
    onTheirWay -= 1;
  }
}
async function arrived() {
  do await settled();
  while (onTheirWay);
}

const earn = (timestamp: number, type: number, totalNet: number) =>
  list.push({ timestamp, type, totalNet, totalGross: Math.round(totalNet * 1.25) });

beforeEach(async () => {
  cloud = await startCloudStandIn();
  machines = [];
  list = [];
  now = Date.parse('2026-03-01T05:00:00Z');
});
afterEach(async () => {
  for (const { engine, service } of machines) {
    engine.stop();
    await service.stop();
  }
  await cloud.stop();
});

function answer(address: string) {
  const query = new URL(address).searchParams;
  const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit'))];
  const asked = list.filter(({ timestamp }) => timestamp <= Number(query.get('before')));
  asked.sort((a, b) => b.timestamp - a.timestamp);
  return { response: asked.slice(offset, offset + Math.min(limit, pageSize)) };
}

/** Fansly's months are those of UTC, whoever looks. */
function months() {
  const sums = new Map<string, { year: number; month: number; totalNet: number; totalGross: number }>();
  for (const { timestamp, totalNet, totalGross } of list) {
    const [year, month] = new Date(timestamp).toISOString().split('-').map(Number) as [number, number];
    const sum = sums.get(`${year}-${month}`) ?? { year, month, totalNet: 0, totalGross: 0 };
    sum.totalNet += totalNet;
    sum.totalGross += totalGross;
    sums.set(`${year}-${month}`, sum);
  }
  return { response: [...sums.values()] };
}

async function sitDown(
  email: string,
  zone: string,
  { offBy = 0, env: more = {} }: { offBy?: number; env?: NodeJS.ProcessEnv } = {},
): Promise<Machine> {
  const clock = fakeClock(new Date(now).toISOString(), arrived);
  clock.turn(offBy);
  const env = { ...cloud.env, ...cloudOnly, TZ: zone, ...more };
  const service = await startTestService({ clock, env, http: (...request) => send(fetch(...request)) });
  const { headers, body } = await service.stranger.post('/api/auth/login', {
    email,
    password: 'correct horse battery',
  });
  const window = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(headers)}` });
  await window.get('/api/auth/me');
  const agencyId = body.agency.id as number;
  const creators = async () => (await send(service.shell.get('/api/internal/creators'))).body.creators;
  const time = () => clock.millis() - offBy;
  const { engine } = await setUp({
    clock,
    now: time,
    listed: creators,
    async answer(path, sent) {
      const [{ id }] = await creators();
      const report = { ...sent, agencyId, creatorReference: { id } };
      const { status, body } = await send(service.shell.post(path, report));
      return { status, body, ok: status === 200 };
    },
    visit(page, url) {
      if (url !== earningsPage) return;
      const address = `${api}/stats?before=${time()}&after=0&limit=1000&offset=0`;
      receives(page, `${api}/monthlystats`, months());
      receives(page, address, answer(address));
    },
    text(_page, script) {
      const [address] = /https:[^"]+/.exec(script) ?? [];
      return address ? JSON.stringify(answer(address)) : '';
    },
  });
  machines.push({ clock, time, service, window, agencyId, engine });
  return machines.at(-1)!;
}

/** Somebody is at work: the workspace comes, Fansly is read, and what is new goes to the others. */
async function work(machine: Machine) {
  const { clock, window, service, agencyId, engine } = machine;
  await window.get('/api/creators');
  let isRunning = true;
  const round = engine.syncAllCreators({}).finally(() => (isRunning = false));
  while (isRunning) await clock.pass(5_000);
  expect(await round).toMatchObject({ ok: true });
  expect((await service.shell.post('/api/cloud/sync', { agencyId })).body.ok).toBe(true);
}
async function pass(ms: number) {
  now += ms;
  for (const { clock, time } of machines) await clock.pass(Math.max(0, now - time()));
  now = Math.max(now, ...machines.map(({ time }) => time()));
}

/** Each machine has the days, the months and the whole that Fansly's list gives by the zone's calendar. */
async function expectAgreement(timeZone: string) {
  const { dayOf } = calendarOf(timeZone);
  const units: Record<string, number> = {};
  for (const { timestamp, totalNet } of list) {
    units[dayOf(timestamp)] = (units[dayOf(timestamp)] ?? 0) + totalNet;
  }
  const sum = (amounts: number[]) => amounts.reduce((all, amount) => all + amount, 0);
  const ofMonth = (month: string) =>
    sum(Object.entries(units).flatMap(([day, amount]) => (day.startsWith(month) ? amount : [])));
  for (const { service, window } of machines) {
    await window.get('/api/creators');
    const rows = service.db.all<Record<string, number> & { day: string }>(
      'SELECT * FROM daily_stats ORDER BY day',
    );
    expect(rows.map((row) => row.day)).toEqual(Object.keys(units).sort());
    const wrong = rows.filter((row) => Math.abs(row.total_cents! - units[row.day]! / 10) > 1);
    expect(wrong.map((row) => [row.day, row.total_cents, units[row.day]! / 10])).toEqual([]);
    for (const month of ['2026-01', '2026-02', '2026-03']) {
      const stored = rows.filter((row) => row.day.startsWith(month)).map((row) => row.total_cents!);
      expect([month, sum(stored)]).toEqual([month, Math.round(ofMonth(month) / 10)]);
    }
    expect(service.db.value("SELECT lifetime_revenue_cents FROM creators WHERE display_name = 'One'")).toBe(
      Math.round(sum(Object.values(units)) / 10),
    );
  }
}

test('a month on four machines agrees with Fansly’s own list, day by day', async () => {
  let state = 7_920;
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  for (let sale = 0; sale < 300; sale++) earn(now - sale * 5.3 * hour, 7101, 4_003 + (sale % 11) * 1_007);

  cloud.account({ email: 'ada@example.com', agency: 'North' });
  cloud.account({ email: 'bo@example.com', agency: 'North' });
  for (const email of ['eve@example.com', 'max@example.com'])
    cloud.account({ email, agency: 'North', role: 'manager' });
  const ada = await sitDown('ada@example.com', 'Europe/Stockholm', { offBy: 150_000 });
  await ada.window.post('/api/creators', { handle: 'one', displayName: 'One' });
  await work(ada);
  await sitDown('eve@example.com', 'Asia/Manila', { offBy: -150_000 });
  await sitDown('max@example.com', 'Asia/Manila', { offBy: 90_000 });
  await sitDown('bo@example.com', 'America/New_York', { offBy: -60_000 });

  const end = Date.parse('2026-04-02T12:00:00Z');
  for (let shift = 0; now < end; shift++) {
    const before = now;
    await pass((10 + random() * 34) * hour);
    for (let sale = random() * 45; sale > 0; sale--) {
      const type = [15001, 2110, 2116, 7101, 7001][Math.floor(random() * 5)]!;
      earn(before + random() * (now - before), type, 1_001 + Math.floor(random() * 30_000));
    }
    if (shift % 6 === 2) earn(now - minute, 2999, -5_005);
    if (shift % 12 === 7) earn(now - minute, 2999, -250_000);
    await work(machines[Math.floor(random() * machines.length)]!);
  }
  // Whoever was away reads what is there.
  for (const machine of [...machines, ...machines]) {
    await pass(6 * minute);
    await work(machine);
  }
  for (const { window } of machines) await window.get('/api/creators');
  await pass(6 * minute);

  await expectAgreement('Europe/Stockholm');
});

test('another zone has every day counted again, on all machines', async () => {
  // More than one sync reads.
  for (let sale = 0; sale < 700; sale++) earn(now - sale * 5.3 * hour, 7101, 4_003 + (sale % 11) * 1_007);
  const readAll = async (machine: Machine) => {
    for (let round = 0; round < 2; round++) {
      await work(machine);
      await pass(6 * minute);
    }
  };
  cloud.account({ email: 'ada@example.com', agency: 'North' });
  cloud.account({ email: 'bo@example.com', agency: 'North' });
  const ada = await sitDown('ada@example.com', 'Europe/Stockholm');
  await ada.window.post('/api/creators', { handle: 'one', displayName: 'One' });
  await readAll(ada);
  await expectAgreement('Europe/Stockholm');

  const env = { DOVRA_TIME_ZONE: 'Asia/Manila' };
  const bo = await sitDown('bo@example.com', 'America/New_York', { env });
  await pass(6 * minute);
  await ada.window.get('/api/creators');
  await pass(6 * minute);
  await readAll(ada);
  await bo.window.get('/api/creators');
  await pass(6 * minute);
  await expectAgreement('Asia/Manila');
});
