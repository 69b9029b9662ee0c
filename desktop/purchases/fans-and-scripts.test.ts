/**
 * A month at one creator, as three machines of an agency see it, with clocks minutes apart. Scripts have equal prices and
 * texts, fans have equal names, and each report comes late, twice or never, while the app is started anew every now and
 * then. In the end each fan and each script has on every machine what Fansly's own list says.
 */
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { cloudOnly, sessionCookie } from '../../server/testing/cloud-service.ts';
import { fakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { createSharedTime } from '../../testing/shared-time.ts';
import {
  caller,
  startTestService,
  type Caller,
  type TestService,
} from '../../server/testing/test-service.ts';
import type { ServiceClient } from '../service/client.ts';
import { createCreatorDirectory } from '../service/creators.ts';
import { createPurchaseAlerts, type PurchaseAlerts } from './alerts.ts';
import { toldSalesInMemory } from './testing/told-sales.ts';
import type { ToldSalesFile } from './told-sales.ts';

const second = 1_000;
const minute = 60 * second;
const hour = 60 * minute;
const emails = ['ada@example.com', 'bo@example.com', 'eve@example.com'];
/**
 * In the order of the emails. The second and the third machine lie 300 seconds apart, so a time
 * that one of them writes unadjusted is five minutes off for the other.
 */
const clocksAheadMs = [0, 150 * second, -150 * second];
/**
 * Two fans share the name Sam, so a name alone can't settle whose sale it was. The third name
 * holds the words of a sale and the very amount that everything costs here, so a careless reading
 * of a text finds a purchase in it.
 */
const fans = [
  { platformFanId: '700100100', handle: 'sam1', displayName: 'Sam' },
  { platformFanId: '700100200', handle: 'sam2', displayName: 'Sam' },
  { platformFanId: '700100300', handle: 'ada', displayName: 'K. bought my heart for $25' },
];
/**
 * Has to stay at ten or below: the scripts are compared in the order of their titles, where "Lake
 * 10" would come before "Lake 2", while the expected ones stand in the order of their numbers.
 */
const scriptCount = 4;
const price = 2_500;

type Fan = (typeof fans)[number];

interface Sent {
  id: string;
  copy: string;
  script: number;
  fan: Fan;
  at: number;
  isBought: boolean;
}

interface Sale {
  number: string;
  fan: Fan;
  at: number;
  message?: Sent;
}

/**
 * One computer with its own clock and service. A restart replaces the alerts and keeps the rest,
 * so what must survive it has to be in the service or in the file of told sales.
 */
interface Machine {
  clock: FakeClock;
  service: TestService;
  window: Caller;
  agencyId: number;
  creatorId: number;
  toldSalesFile: ToldSalesFile;
  alerts: PurchaseAlerts;
}

async function play(seed: number) {
  // The same seed plays the same month, so a failure can be repeated. With the seeds used here the
  // state starts above 0 and below the prime modulus and so never becomes 0; the results lie
  // strictly between 0 and 1, and pick can't reach past the end of a list. One call of random more
  // or less changes all that follows.
  let state = seed * 7_919 + 1;
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const cloud = await startCloudStandIn();
  const fansly = fakeClock();
  /** Lets everything under way come to its end. No time passes meanwhile, on however busy a computer. */
  const quiet = () => createSharedTime(fansly.now()).pass(0);
  const messages: Sent[] = [];
  const sales: Sale[] = [];
  // A bigint, as a number of this size can't hold single units: adding 7 to it would change
  // nothing. The first id ends in 007, the next in 014, and findBuyer counts on these last digits.
  let lastId = 800_000_000_000_000_000n;
  const nextId = () => String((lastId += 7n));
  const iso = (millis: number) => new Date(millis).toISOString();
  const groupOf = (fan: Fan) => `9${fan.platformFanId}`;

  async function startShell(machine: Omit<Machine, 'alerts'>) {
    const { service, clock, creatorId, toldSalesFile } = machine;
    const client: ServiceClient = {
      get: async (path: string) => ({ ok: true, ...(await service.shell.get(path)) }),
      async post(path: string, body: object) {
        const answer = await service.shell.post(path, body);
        return { ...answer, ok: answer.status === 200 };
      },
    };
    const asked = new Map<string, number>();
    const creators = createCreatorDirectory(client);
    await creators.refreshCreators();
    const alerts: PurchaseAlerts = createPurchaseAlerts({
      mainWindow: { push: () => undefined, focusDesktopApp: async () => undefined },
      desktop: { supportsNotices: false, showNotice: () => () => undefined },
      service: client,
      creators,
      maySeeCreator: async () => true,
      findBuyer(purchase) {
        const fan = fans.find((one) => groupOf(one) === purchase.chatGroupId)!;
        const times = (asked.get(purchase.fingerprint) ?? 0) + 1;
        asked.set(purchase.fingerprint, times);
        // Leaves one of three successive questions about a sale unanswered. For a number that ends
        // in 014 the first gets nothing, as 14 + 1 is divisible by 3, and the second is answered;
        // for one that ends in 007 it is the second that gets nothing.
        if ((Number(purchase.fingerprint.slice(-3)) + times) % 3 === 0) return;
        const { platformFanId: chatAccountId, handle: chatHandle, displayName: chatDisplayName } = fan;
        const buyer = { chatAccountId, chatHandle, chatDisplayName, chatIdentityVerified: true };
        const fanslyFileId = `file ${messages.find(({ copy }) => copy === purchase.fanslyMediaId)!.script}`;
        // The answer comes back as another report with the same fingerprint, now with fan and
        // file. It uses the constant that is still being made, so findBuyer mustn't be called
        // before createPurchaseAlerts has returned.
        alerts.handlePurchaseAlert({ ...purchase, ...buyer, fanslyFileId }, 'buyers');
      },
      findNames: () => undefined,
      async searchSale({ text }) {
        // Both Sams match a text about one of them, so both chats are read. The answer is yes if
        // either has bought within the last five minutes of Fansly's time, even if it was another
        // sale.
        const meant = fans.filter(({ displayName }) => text.startsWith(`${displayName} `));
        for (const fan of meant) await readFan({ service, creatorId }, fan);
        return sales.some((sale) => meant.includes(sale.fan) && sale.at > fansly.millis() - 5 * minute);
      },
      toldSalesFile,
      clock,
      log: () => undefined,
    });
    return alerts;
  }

  async function start(email: string, aheadMs: number): Promise<Machine> {
    const clock = fakeClock(iso(fansly.millis() + aheadMs));
    const env = { ...cloud.env, ...cloudOnly };
    const service = await startTestService({ clock, env, http: fetch });
    // Tells the service how far Fansly is ahead of this machine, hence the minus: a clock that is
    // 150 seconds fast reports -150000.
    await service.shell.post('/api/internal/fansly-clock', { aheadMs: -aheadMs });
    const signIn = async () => {
      const { headers, body } = await service.stranger.post('/api/auth/login', {
        email,
        password: 'correct horse battery',
      });
      const window = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(headers)}` });
      const creators = (await window.get('/api/creators')).body;
      return { window, agencyId: body.agency.id as number, creatorId: creators[0]?.id as number };
    };
    let own = await signIn();
    if (!own.creatorId) {
      await own.window.post('/api/creators', { handle: 'lark', displayName: 'Lark' });
      own = await signIn();
      for (let script = 0; script < scriptCount; script += 1) {
        const { status } = await own.window.post('/api/scripts', {
          creatorId: own.creatorId,
          title: `Lake ${script}`,
          body: 'Look at this',
          price_cents: price,
        });
        expect(status).toBe(200);
      }
    }
    const machine = { clock, service, toldSalesFile: toldSalesInMemory(), ...own };
    return { ...machine, alerts: await startShell(machine) };
  }

  /** Lets time go by on all machines, each by its own clock. */
  async function pass(ms: number) {
    // Goes in steps of a minute at most, 90 seconds as 60 and 30, so that no machine gets far
    // ahead of the others. Fansly's time moves first, and what a step sets off on one machine ends
    // before the next machine's clock moves.
    for (let left = ms; left > 0; left -= minute) {
      const step = Math.min(left, minute);
      fansly.advance(step);
      for (const { clock } of machines) {
        await clock.pass(step);
        await quiet();
      }
    }
  }
  const save = ({ service, agencyId }: Machine) => service.shell.post('/api/cloud/sync', { agencyId });
  const scriptsOn = async ({ window }: Machine) =>
    ((await window.get('/api/scripts?limit=200')).body as { id: number; title: string }[]).toSorted((a, b) =>
      a.title.localeCompare(b.title),
    );

  async function send(machine: Machine) {
    const sent = {
      id: nextId(),
      copy: nextId(),
      script: Math.floor(random() * scriptCount),
      fan: pick(fans),
      at: fansly.millis(),
      isBought: false,
    };
    messages.push(sent);
    // The agent, or another machine, may have read the chat by then.
    if (random() < 0.5) await readChat(pick(machines), sent);
    await pass(Math.floor(random() * 20) * second);
    const script = (await scriptsOn(machine)).find(({ title }) => title === `Lake ${sent.script}`)!;
    const use = { creatorId: machine.creatorId, ...sent.fan, attachmentIds: [sent.copy] };
    expect((await machine.window.post(`/api/scripts/${script.id}/use`, use)).status).toBe(200);
    await readChat(machine, sent);
  }

  // About half of the readings leave out the attachment. The hash is made from the chat and the
  // message, so it is the same on whichever machine and however often the chat is read.
  const readChat = ({ window, creatorId }: Machine, { id, copy, fan, at }: Sent) =>
    window.post('/api/messages/bulk', {
      creatorId,
      fan,
      messages: [
        {
          direction: 'outbound',
          body: 'Look at this',
          createdAt: iso(at),
          sourceHash: `fansly-message:${groupOf(fan)}:${id}`,
          ...(random() < 0.5 && { attachmentIds: [copy] }),
        },
      ],
    });

  // Needs a sale with a message, which both callers see to; a tip would throw. The buyer reads the
  // same for everybody, so the chat tells the fan. The fingerprint comes from the sale's number
  // and stays equal when the sale is reported again.
  const notice = ({ creatorId }: Machine, { number, fan, at, message }: Sale) => ({
    creatorId,
    amountCents: price,
    buyer: 'En kund',
    fingerprint: `fansly:${number}`,
    chatGroupId: groupOf(fan),
    fanslyMediaId: message!.copy,
    happenedAt: iso(at),
    detectedAt: iso(at),
    transport: 'websocket',
  });

  async function sell() {
    const open = messages.filter(({ isBought, fan }) => !isBought && fan);
    // When no message is left to buy, pick finds no entry and the sale becomes a tip, as it does
    // in three of ten cases anyway.
    const message = random() < 0.7 ? pick(open) : undefined;
    const sale: Sale = { number: nextId(), fan: message?.fan ?? pick(fans), at: fansly.millis(), message };
    if (message) message.isBought = true;
    sales.push(sale);
    await pass(second);
    for (const machine of machines) {
      const isTip = !message;
      const said = isTip ? 'has tipped you' : 'has purchased your media for';
      const toast = {
        creatorId: machine.creatorId,
        amountCents: price,
        buyer: sale.fan.displayName.split(' bought')[0],
        kind: isTip ? 'tip' : 'purchase',
        rawText: `${sale.fan.displayName} ${said} $25`,
        fingerprint: `toast:${random()}`,
      };
      // Each machine draws for itself. A purchase goes unheard on a machine in 0.4 × 0.4, or 16 of
      // 100 cases, and is left for readList to find. Tips aren't in that list, so the first
      // machine always gets their toast.
      if (message && random() < 0.6)
        machine.alerts.handlePurchaseAlert(notice(machine, sale), 'notifications');
      // Of a tip that nobody has seen, a fan's books tell once the chat is opened.
      const isSeen = random() < 0.6 || (isTip && machine === machines[0]);
      if (isSeen) machine.alerts.handlePurchaseAlert(toast, 'toasts');
    }
  }

  /** Somebody likes a post, and their name reads like a sale. */
  function like(machine: Machine) {
    // The text becomes "K. bought my heart for $25 liked your post", with the amount of a true
    // sale. Nothing is added to the sales, so whatever is booked for it shows as a difference at
    // the end.
    const { displayName } = fans[2]!;
    const sale = { amountCents: price, buyer: 'K.', rawText: `${displayName} liked your post` };
    const toast = { ...sale, creatorId: machine.creatorId, fingerprint: `like:${random()}` };
    machine.alerts.handlePurchaseAlert(toast, 'toasts');
  }

  /** What was sold while the app was closed stands in the list of notifications. */
  async function readList(machine: Machine) {
    const listed = sales.filter(({ message }) => message).map((sale) => notice(machine, sale));
    const { body } = await machine.service.shell.post('/api/internal/known-sales', {
      creatorId: machine.creatorId,
      hashes: listed.map(({ fingerprint }) => fingerprint),
    });
    for (const sale of listed) if (!body.known.includes(sale.fingerprint)) machine.alerts.bookPastSale(sale);
  }

  async function restart(index: number) {
    const machine = machines[index]!;
    await machine.alerts.finish();
    if (random() < 0.5) await pass(hour);
    machine.alerts = await startShell(machine);
    await readList(machine);
  }

  /** The chat with a fan is opened. */
  async function readFan({ service, creatorId }: Pick<Machine, 'service' | 'creatorId'>, fan: Fan) {
    // Goes by the fan and not by the name, which two share. A purchase is told here by its message
    // and the time that was sent, not by its own number and time as in a notice; the copy's id
    // appears in both.
    const theirs = sales.filter((sale) => sale.fan === fan);
    for (const { message } of theirs) {
      if (!message) continue;
      await service.shell.post('/api/internal/purchase', {
        creatorId,
        type: 'purchase',
        amountCents: price,
        sourceHash: `fansly-ppv:${message.id}:${message.copy}`,
        createdAt: iso(message.at),
        fanslyMediaId: message.copy,
        mediaItems: [{ accountMediaId: message.copy, mediaId: `file ${message.script}` }],
        suppressNotification: true,
        fan,
      });
    }
    // The id is made from fan and time, so a repeated reading sends equal ids. Two tips of one fan
    // can't share one, since sell lets a second pass after each sale.
    const tips = theirs
      .filter(({ message }) => !message)
      .map(({ at }) => ({
        id: `fansly-earnings:${fan.platformFanId}:${at}:7101`,
        type: 'tip',
        amountCents: price,
        createdAt: iso(at),
      }));
    await service.shell.post('/api/internal/fan-tips', { creatorId, fan, tips });
  }

  for (const email of emails) cloud.account({ email, agency: 'North' });
  const machines: Machine[] = [];
  // One after the other, each saved before the next signs in, so that what the first one set up
  // can reach the others by the cloud. A machine that finds no creator makes one with four
  // scripts, and more than four would fail the comparison.
  for (const [index, email] of emails.entries()) {
    machines.push(await start(email, clocksAheadMs[index]!));
    await save(machines[index]!);
  }

  await send(machines[0]!);
  for (let step = 0; step < 20; step += 1) {
    await pass(random() < 0.5 ? Math.ceil(random() * 90) * second : Math.ceil(random() * 30) * minute);
    const machine = pick(machines);
    const chance = random();
    if (chance < 0.35) await send(machine);
    else if (chance < 0.7) await sell();
    else if (chance < 0.75) like(machine);
    else if (chance < 0.82) await readFan(machine, pick(fans));
    else if (chance < 0.9) await restart(machines.indexOf(machine));
    else await save(machine);
  }
  // Gives open questions time to end, lets each machine look in the list for purchases that no
  // report brought, and waits again for what this sets off.
  await pass(15 * minute);
  for (const machine of machines) await readList(machine);
  await pass(15 * minute);

  const sum = (some: readonly Sale[]) => some.length * price;
  const expected = {
    fans: Object.fromEntries(
      fans.map((fan) => [fan.platformFanId, sum(sales.filter((one) => one.fan === fan))]),
    ),
    scripts: Array.from({ length: scriptCount }, (_, script) => {
      const sold = sales.filter(({ message }) => message?.script === script);
      return {
        uses: messages.filter((sent) => sent.script === script).length,
        sales: sold.length,
        cents: sum(sold),
      };
    }),
  };
  const tell = ({ service: { db }, creatorId }: Machine) => ({
    fans: Object.fromEntries([
      // Who has bought nothing may not be there.
      ...fans.map(({ platformFanId }) => [platformFanId, 0]),
      ...db
        .all<{ id: string; cents: number }>(
          'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE creator_id = ?',
          [creatorId],
        )
        .map(({ id, cents }) => [id, cents]),
    ]),
    scripts: db.all(
      `SELECT use_count AS uses, sale_count AS sales, revenue_cents AS cents FROM scripts
       WHERE title LIKE 'Lake %' ORDER BY title`,
    ),
  });
  // What the last one adds has to reach the first one too, and each of them brings its own when it hears of it.
  for (
    let round = 0;
    round < 8 && !machines.every((one) => isDeepStrictEqual(tell(one), expected));
    round += 1
  ) {
    // Eight rounds at most, fewer once all agree. If they never do, nothing is thrown here: the
    // comparison after play shows what differs.
    for (const machine of machines) {
      await save(machine);
      await pass(40 * second);
      await scriptsOn(machine);
    }
  }
  const told = machines.map(tell);
  // The tables have been read by now, as a stopped service can't be relied on for them. The alerts
  // finish before their service stops because they post to it, and the cloud goes last.
  for (const { alerts, service } of machines) {
    await alerts.finish();
    await service.stop();
  }
  await cloud.stop();
  return { told, expected: machines.map(() => expected) };
}

test.each([3, 7, 9])(
  'each fan and each script has on every machine what Fansly’s list says (%i)',
  async (seed) => {
    const { told, expected } = await play(seed);
    expect(told).toEqual(expected);
  },
  120_000,
);
