/**
 * A month at one creator, as two machines see it: sales, equal tips and refunds, of which each report comes late, twice or
 * never, while the app is started anew every now and then. In the end the books hold what Fansly's lists do.
 */
import { expect, test } from 'vitest';
import { fakeClock, settled } from '../../testing/fake-clock.ts';
import { startTestService } from '../../server/testing/test-service.ts';
import { calendarOf } from '../../shared/calendar.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import type { ServiceClient } from '../service/client.ts';
import { createCreatorDirectory } from '../service/creators.ts';
import { createSyncEngine } from '../sync-engine/sync-engine.ts';
import { createPurchaseAlerts } from './alerts.ts';
import { toldSalesInMemory } from './testing/told-sales.ts';
import { ownAccounts } from '../testing/own-accounts.ts';

const earnings = 'https://apiv3.fansly.com/api/v1/account/wallets/earnings';
const minute = 60_000;
/**
 * Leads from an entry's type to the column of the daily stats that it counts in. The columns
 * compared at the end are taken from here too.
 */
const kindOf = {
  7101: 'tip_cents',
  2110: 'media_cents',
  15001: 'subscription_cents',
  2999: 'adjusted_cents',
};
const fans = [
  { platformFanId: '700100100', handle: 'sam', displayName: 'Sam S' },
  { platformFanId: '700100200', handle: 'ada', displayName: 'Ada' },
  { platformFanId: '700100300', handle: 'samuel', displayName: 'Sam S' },
];

/**
 * Amounts are in tenths of a cent: a gross of 5000 is 500 cents, hence the divisions by 10 below.
 * A refund is an entry of its own with both totals negative.
 */
interface Earning {
  fan: (typeof fans)[number];
  timestamp: number;
  type: keyof typeof kindOf;
  totalNet: number;
  totalGross: number;
}

async function play(seed: number) {
  let state = seed * 7_919 + 1;
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  // Includes both ends, each at half the chance of a number between them. So within(0, 3) gives 0,
  // 1, 2 and 3 in 1, 2, 2 and 1 of 6 cases, and sell makes a tip in half of them, media in a third
  // and a subscription in a sixth.
  const within = (least: number, most: number) => Math.round(least + random() * (most - least));
  const clock = fakeClock();
  const service = await startTestService({ clock, env: { TZ: 'Europe/Stockholm' } });
  const creatorId = service.creator(service.owner().agencyId);
  const list: Earning[] = [];
  const problems: string[] = [];
  const log = (...message: unknown[]) => void problems.push(message.join(' '));
  const client: ServiceClient = {
    get: async (path: string) => ({ ok: true, ...(await service.shell.get(path)) }),
    async post(path: string, body: object) {
      const answer = await service.shell.post(path, body);
      return { ...answer, ok: answer.status === 200 };
    },
  };
  const pass = async (ms: number) => {
    // Moves by a second at most at a time. The answer of the request is dropped; awaiting it gives
    // the work under way a turn before the clock goes on.
    for (let left = ms; left > 0; left -= 1_000) {
      await clock.pass(Math.min(left, 1_000));
      await service.shell.get('/api/internal/creators');
    }
  };

  // Each start gets an empty memory of told sales. A restarted shell doesn't know what it has
  // reported, so the books in the service have to catch the repetition.
  async function startShell() {
    const creators = createCreatorDirectory(client);
    await creators.refreshCreators();
    const alerts = createPurchaseAlerts({
      mainWindow: { push: () => undefined, focusDesktopApp: async () => undefined },
      desktop: { supportsNotices: false, showNotice: () => () => undefined },
      service: client,
      creators,
      maySeeCreator: async () => true,
      findBuyer: () => undefined,
      findNames: () => undefined,
      searchSale: async () => false,
      toldSalesFile: toldSalesInMemory(),
      clock,
      log: () => undefined,
    });
    const engine = createSyncEngine({
      now: () => clock.millis(),
      site: fanslySite,
      service: client,
      creators,
      views: { disposeHiddenView: async () => undefined } as never,
      http: async () => Response.json({}),
      accounts: ownAccounts,
      intervalMs: 0,
      apiHeaders: () => undefined,
      checkpointCreatorSession: async () => true,
      onCreatorResult: () => undefined,
      random: () => 0.5,
      clock,
      log,
    });
    return { alerts, engine };
  }
  // Two machines on one service and one clock: both may report the same sale into the same books,
  // where it must count once.
  const shells = [await startShell(), await startShell()];

  // The fingerprint is drawn anew at each call, so a second report of a sale can't be recognised
  // by it. Nor does the buyer's name settle the fan, as two of them share it.
  const toast = ({ fan, type, totalGross }: Earning, mayBeOld = false) => ({
    creatorId,
    amountCents: totalGross / 10,
    buyer: fan.displayName,
    kind: type === 7101 ? 'tip' : 'purchase',
    fingerprint: `toast:${random()}`,
    detectedAt: clock.now(),
    mayBeOld,
  });

  async function sell() {
    const price = random() < 0.7 ? 5_000 : within(1, 5) * 10_000;
    const type = ([7101, 7101, 2110, 15001] as const)[within(0, 3)]!;
    const sale = {
      fan: fans[within(0, 2)]!,
      timestamp: clock.millis(),
      type,
      totalNet: price * 0.8,
      totalGross: price,
    };
    list.push(sale);
    await pass(1_000);
    if (type === 15001) return;
    for (const [index, shell] of shells.entries()) {
      if (random() < 0.4) continue;
      shell.alerts.handlePurchaseAlert(toast(sale), `toasts ${index}`);
      // In one of five cases the shell that has heard of the sale restarts two seconds later and
      // reports it again, under another fingerprint and marked as perhaps old.
      if (random() < 0.2) {
        await pass(2_000);
        await shell.alerts.finish();
        shell.engine.stop();
        shells[index] = await startShell();
        shells[index].alerts.handlePurchaseAlert(toast(sale, true), `toasts ${index}`);
      }
    }
  }

  function refund() {
    // On an empty list the index is 0 or -1 and finds nothing. Refunds aren't refunded again.
    // About half of the new ones lower adjusted_cents; the others keep the type of the sale and
    // lower its own column.
    const sale = list[within(0, list.length - 1)];
    if (!sale || sale.totalNet < 0) return;
    const { fan, totalNet, totalGross } = sale;
    const type = random() < 0.5 ? 2999 : sale.type;
    list.push({ fan, timestamp: clock.millis(), type, totalNet: -totalNet, totalGross: -totalGross });
  }

  /** The chat with a fan is opened. */
  async function readFan(fan: (typeof fans)[number]) {
    // Refunds are left out, as they don't lower what a fan is expected to have spent. Purchases
    // are dated a minute before the sale, so their time doesn't equal that of a toast.
    const theirs = list.filter((sale) => sale.fan === fan && sale.totalGross > 0);
    for (const { timestamp, totalGross } of theirs.filter(({ type }) => type === 2110)) {
      await client.post('/api/internal/purchase', {
        creatorId,
        type: 'purchase',
        amountCents: totalGross / 10,
        sourceHash: `fansly-ppv:${timestamp}:1`,
        createdAt: new Date(timestamp - minute).toISOString(),
        fanslyMediaId: `${timestamp}`,
        mediaItems: [{ accountMediaId: `${timestamp}` }],
        suppressNotification: true,
        fan,
      });
    }
    const tips = theirs
      .filter(({ type }) => type === 7101)
      .map(({ timestamp, totalGross }) => ({
        id: `fansly-earnings:${fan.platformFanId}:${timestamp}:7101`,
        type: 'tip',
        amountCents: totalGross / 10,
        createdAt: new Date(timestamp).toISOString(),
      }));
    await client.post('/api/internal/fan-tips', { creatorId, fan, tips });
  }

  async function sync(hasList: boolean) {
    const { engine } = shells[within(0, 1)]!;
    const months = new Map<string, { year: number; month: number; totalNet: number; totalGross: number }>();
    for (const { timestamp, totalNet, totalGross } of list) {
      const [year, month] = calendarOf('Europe/Stockholm').dayOf(timestamp).split('-').map(Number) as [
        number,
        number,
      ];
      const sum = months.get(`${year}-${month}`) ?? { year, month, totalNet: 0, totalGross: 0 };
      // A refund lowers the net but not the gross: a sale of 5000 and its refund leave a net of 0
      // and a gross of 5000.
      sum.totalNet += totalNet;
      sum.totalGross += Math.max(0, totalGross);
      months.set(`${year}-${month}`, sum);
    }
    const url = `${earnings}/stats?before=${clock.millis()}&after=0`;
    const answer = { response: list.map(({ fan: _, ...row }) => row) };
    if (random() < 0.7)
      engine.ingestNetworkRevenue(creatorId, { response: [...months.values()] }, `${earnings}/monthlystats`);
    // Fansly may take longer for the list.
    if (random() < 0.5) await pass(4_000);
    // The list comes once, twice or not at all, with or without the months before it. Its rows
    // don't name the fan, so who has paid can't be learned from them.
    for (let times = hasList ? within(1, 2) : 0; times > 0; times -= 1)
      engine.ingestNetworkRevenue(creatorId, answer, url);
    await pass(4_000);
  }

  for (let step = 0; step < 60; step += 1) {
    clock.advance(random() < 0.5 ? within(1, 120) * 1_000 : within(1, 20) * 60 * minute);
    // Of 100 steps about 60 sell, 10 refund, 15 open a chat and 15 sync, and three of ten syncs
    // come without the list.
    const chance = random();
    if (chance < 0.6) await sell();
    else if (chance < 0.7) refund();
    else if (chance < 0.85) await readFan(fans[within(0, 2)]!);
    else await sync(random() < 0.7);
  }
  clock.advance(20 * minute);
  // What somebody else's purchase has passed for is found with the next reading.
  for (const fan of [...fans, ...fans]) await readFan(fan);
  // This time the list has to come: subscriptions and refunds are in no other report that tells
  // their day.
  await sync(true);
  for (const { engine, alerts } of shells) {
    engine.stop();
    await alerts.finish();
  }
  await settled();

  const columns = ['total_cents', ...new Set(Object.values(kindOf))];
  const days: Record<string, Record<string, number>> = {};
  // Days follow the calendar of the zone that the service was started with. A day without entries
  // isn't expected at all, so an empty row stored for one would fail the comparison.
  for (const { timestamp, type, totalNet } of list) {
    const day = (days[calendarOf('Europe/Stockholm').dayOf(timestamp)] ??= Object.fromEntries(
      columns.map((column) => [column, 0]),
    ));
    day.total_cents! += totalNet / 10;
    day[kindOf[type]]! += totalNet / 10;
  }
  // Spending is counted gross, without subscriptions and refunds. Who has bought nothing is
  // expected with 0, so their row has to exist.
  const spent = Object.fromEntries(
    fans.map((fan) => [
      fan.platformFanId,
      list
        .filter((sale) => sale.fan === fan && sale.totalGross > 0 && sale.type !== 15001)
        .reduce((sum, { totalGross }) => sum + totalGross / 10, 0),
    ]),
  );
  const stored = service.db.all<Record<string, number> & { day: string }>(
    `SELECT day, ${columns.join()} FROM daily_stats WHERE creator_id = ?`,
    [creatorId],
  );
  const buyers = service.db.all<{ id: string; cents: number }>(
    'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE creator_id = ?',
    [creatorId],
  );
  const told = {
    days: Object.fromEntries(stored.map(({ day, ...sums }) => [day, sums])),
    fans: Object.fromEntries(buyers.map(({ id, cents }) => [id, cents])),
    problems,
  };
  await service.stop();
  return { told, expected: { days, fans: spent, problems: [] } };
}

test('a month agrees with Fansly’s lists in days, kinds and fans', async () => {
  for (let seed = 1; seed <= 6; seed += 1) {
    const { told, expected } = await play(seed);
    // The seed stands on both sides so that a failure names it. The first failure ends the loop.
    expect({ seed, ...told }).toEqual({ seed, ...expected });
  }
}, 60_000);
