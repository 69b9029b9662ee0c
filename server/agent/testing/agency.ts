import { expect } from 'vitest';
import type { OndiDeliveryAction } from '../../../shared/agent.ts';
import { startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { cloudOnly, sessionCookie } from '../../testing/cloud-service.ts';
import type { FakeClock } from '../../../testing/fake-clock.ts';
import { createSharedTime } from '../../../testing/shared-time.ts';
import { happen } from './troubles.ts';
import { type Caller, type TestService, caller, startTestService } from '../../testing/test-service.ts';

// Several machines of one agency answer the same fans by themselves. Their pages here look for nothing but an earlier
// try of the same message, so whatever keeps a fan from getting two answers is the service's doing.

export const second = 1000;
/**
 * The pause between two rounds of a window, counted from the end of the first. Hanging pages and
 * the extra wait at the end are measured in it as well.
 */
export const round = 30 * second;
const emails = ['ada@example.com', 'bo@example.com', 'eve@example.com'];

/**
 * The time is the shared one, not that of the machine that wrote the message, so wrong clocks
 * can't upset the order of the chat.
 */
interface Message {
  id: string;
  fan: string;
  isOurs: boolean;
  body: string;
  at: number;
  isOffer?: boolean;
  /** Nobody has asked for it: an offer has lain there for some minutes. */
  isNudge?: boolean;
}

/**
 * A machine is changed in place while it runs: its cut-off is read at each request and its line
 * speed for each piece sent, so a trouble also strikes a service already at work.
 */
export interface Machine {
  email: string;
  clock: FakeClock;
  service: TestService;
  window: Caller;
  agencyId: number;
  creatorId: number;
  isCutOff: boolean;
  /** How many bytes its line to the cloud takes in a second. */
  lineSpeed: number;
}

/**
 * Gives a whole number from 0 up to, but not including, `below`: random(12) is 0 to 11.
 */
export type Random = (below: number) => number;

/** `approved`: whose machines may send by themselves. */
export async function startAgency(random: Random, { modelMs = 0, isRough = false, approved = emails } = {}) {
  const time = createSharedTime('2026-09-10T10:00:00.000Z');
  const { now, sleep } = time;
  const cloud = await startCloudStandIn({ sleep, now });
  for (const email of emails) cloud.account({ email, agency: 'North' });
  const messages: Message[] = [];
  const sales: { fan: string; cents: number; at: number; medium: string }[] = [];
  let lastId = 900_000_000;
  let drafts = 0;
  // Pages still at work after their machine stopped waiting for them. workUntil waits for these
  // before it returns.
  const pages = new Set<Promise<unknown>>();
  let scriptId = 0;

  /** No two machines get the same words, as from the real model. */
  const draft = (asked: string) => ({
    body: `hey ${(++drafts + 100).toString(26).replaceAll(/\d/g, (digit) => 'qrstuvwxyz'[Number(digit)]!)}`,
    action: asked.includes('video') ? 'offer' : 'reply',
    scriptId,
    confidence: 0.95,
    riskLevel: 'low',
  });

  /** The same request, which leaves as fast as the machine's line takes it. */
  function onLine(machine: Machine, request: RequestInit = {}): RequestInit {
    // Bodies that aren't streams go out at full speed, whatever the line.
    if (!(request.body instanceof ReadableStream) || machine.lineSpeed === Infinity) return request;
    // Each piece waits for its own length before it goes on: 4000 bytes at 2000 a second take two
    // seconds of shared time.
    const slowly = new TransformStream<Uint8Array, Uint8Array>({
      async transform(piece, output) {
        await sleep((piece.length / machine.lineSpeed) * 1000);
        output.enqueue(piece);
      },
    });
    return { ...request, body: request.body.pipeThrough(slowly) };
  }

  // `slowBy` is how many milliseconds the machine's clock lags behind shared time; a negative one
  // puts it ahead.
  async function start(email: string, slowBy: number): Promise<Machine> {
    const clock = time.clock(slowBy);
    // The object has to exist before its service, because the http function below looks at it on
    // each request. The window and the ids are filled in by signIn.
    const machine = { email, clock, isCutOff: false, lineSpeed: Infinity } as Machine;
    machine.service = await startTestService({
      clock,
      env: {
        ...cloud.env,
        ...cloudOnly,
        DOVRA_AGENT_PILOT_HANDLE: 'lark',
        DOVRA_FANSLY_AUTOMATION_APPROVED: approved.includes(email) ? '1' : '',
      },
      http: async (url, request) => {
        // Checked first, so a machine that is cut off reaches neither the cloud nor the model. It
        // fails with a TypeError, as fetch does when the network is gone.
        if (machine.isCutOff) throw new TypeError('cut off');
        if (!(url as string).endsWith('/agent/draft')) return fetch(url, onLine(machine, request));
        if (modelMs) await sleep(modelMs);
        // The last message of the chat decides the draft: with "video" in it the model offers the
        // script, otherwise it replies.
        const { messages: chat } = JSON.parse(request!.body as string);
        return Response.json({ draft: draft(chat.at(-1).body) });
      },
    });
    await machine.service.shell.post('/api/internal/fansly-clock', { aheadMs: slowBy });
    await signIn(machine);
    return machine;
  }
  async function openWindow({ email, service }: Machine) {
    const account = { email, password: 'correct horse battery' };
    const { body, headers } = await service.stranger.post('/api/auth/login', account);
    return {
      body,
      window: caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(headers)}` }),
    };
  }
  // The creator's id is undefined while the agency has none. That is why the first machine signs
  // in a second time, once it has created "lark".
  async function signIn(machine: Machine) {
    const { body, window } = await openWindow(machine);
    machine.window = window;
    machine.agencyId = body.agency.id;
    machine.creatorId = (await machine.window.get('/api/creators')).body[0]?.id;
  }
  const save = ({ service, agencyId }: Machine) => service.shell.post('/api/cloud/sync', { agencyId });

  const first = await start(emails[0]!, 0);
  await first.window.post('/api/creators', { handle: 'lark', displayName: 'Lark' });
  await signIn(first);
  const { db } = first.service;
  const media = [0, 1, 2, 3].map((index) => {
    const id = db.run(
      `INSERT INTO vault_items (creator_id, title, category, account_media_id, duration_seconds)
       VALUES (?, ?, 'All', ?, 60)`,
      [first.creatorId, `Lake ${index}`, `lake-${index}`],
    ).id;
    return { vault_item_id: id, account_media_id: `lake-${index}`, title: `Lake ${index}`, role: 'paid' };
  });
  // The id of the last script stays in scriptId, so every draft of the model names that one.
  for (const item of media) {
    scriptId = db.run(
      `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, media_json)
       VALUES (?, ?, ?, 'All', 'look', 2500, ?)`,
      [first.agencyId, first.creatorId, item.title, JSON.stringify([item])],
    ).id;
  }
  // Equal start and end leave no quiet hours, so the time of day can't hold an answer back.
  await first.window.put('/api/agent/settings', {
    creatorId: first.creatorId,
    mode: 'auto',
    quietHoursStart: '08:00',
    quietHoursEnd: '08:00',
  });
  // Has to come before the other machines start: they create no creator of their own and depend on
  // what the cloud has for their creatorId.
  await save(first);
  const machines = [first];
  // These clocks are off by anything from 150 seconds ahead to 149 behind.
  for (const email of emails.slice(1)) machines.push(await start(email, (random(300) - 150) * second));
  let isOver = false;

  function write(message: Omit<Message, 'id' | 'at'>) {
    messages.push({ ...message, id: String(++lastId), at: now() });
  }
  // Hands over the whole chat each time. The source hash is built from the message's id, so a
  // message has the same one in every read and on every machine.
  async function readInbox({ service, creatorId }: Machine) {
    const fans = [...new Set(messages.map(({ fan }) => fan))];
    await service.shell.post('/api/internal/ondi/messages', {
      creatorId,
      conversations: fans.map((fan) => ({
        groupId: `${fan}00`,
        fan: { platformFanId: fan, handle: `fan${fan}`, displayName: `Fan ${fan}` },
        messages: messages
          .filter((message) => message.fan === fan)
          .map(({ id, isOurs, body, at }) => ({
            direction: isOurs ? 'outbound' : 'inbound',
            body,
            createdAt: new Date(at).toISOString(),
            sourceHash: `fansly-message:${fan}00:${id}`,
          })),
      })),
    });
  }

  /** Who can't reach the cloud may send as well, so pages look for others' answers in the chat. */
  const isAnswered = ({ platformFanId, triggerKind }: OndiDeliveryAction) =>
    triggerKind === 'inbound' && messages.findLast(({ fan }) => fan === platformFanId)?.isOurs;

  /** What the creator's page does, for a machine that may be lost at any moment. */
  async function send(machine: Machine, order: OndiDeliveryAction) {
    const report = (result: object) =>
      machine.window.post(`/api/agent/drafts/${order.draftId}/delivery`, result);
    // Looks for the text itself, which works because no two drafts of the model have the same
    // words.
    const find = () =>
      messages.find(({ fan, isOurs, body }) => isOurs && fan === order.platformFanId && body === order.text);
    // Of twelve fates, 0 loses the machine before it sends, 1 after it has sent but before it
    // reports, and 2 makes the page hang for 30, 60 or 90 seconds. The other nine go well.
    const fate = random(12);
    if (fate === 0) return 'lost';
    await sleep(random(8 * second));
    // A page that hangs for a minute or two goes on with its work.
    if (fate === 2) await sleep((1 + random(3)) * round);
    // A text that is already there isn't written again, only reported. Nothing is awaited between
    // this look and the write below, so two pages with the same order can't both write it.
    if (!find()) {
      // The deadline is checked after the waiting and against shared time, so a page that hung
      // finds out that it is too late.
      const isLate = now() >= Date.parse(order.sendBefore) || (isRough && isAnswered(order));
      // An order that may only look never writes. If the text isn't in the chat, it reports that
      // nothing was delivered.
      if (order.onlyLook || isLate) {
        await report({ ok: false, error: 'message_not_delivered' });
        return 'done';
      }
      write({
        fan: order.platformFanId,
        isOurs: true,
        body: order.text,
        isOffer: order.action === 'offer',
        isNudge: order.triggerKind === 'offer_nudge',
      });
    }
    // The fan has the message, but the service hasn't heard of it. Only a later look in the chat
    // can tell.
    if (fate === 1) return 'lost';
    await report({ ok: true, messageId: find()!.id });
    return 'done';
  }

  /** A person sends one of the drafts, in words of their own. */
  async function approve({ window, creatorId }: Machine): Promise<OndiDeliveryAction[]> {
    const { queue = [] } = (await window.get(`/api/agent?creatorId=${creatorId}`)).body;
    const drafts = queue.flatMap(({ draft }: { draft: { id: number; body: string } | null }) => draft ?? []);
    // The `|| 1` keeps an empty queue from asking for a remainder by zero; index 0 of an empty
    // list then gives no draft.
    const draft = drafts[random(drafts.length || 1)];
    if (!draft) return [];
    const { body } = await window.post(`/api/agent/drafts/${draft.id}/prepare`, {
      body: `${draft.body} you`,
    });
    return body.action ? [body.action] : [];
  }

  async function askForOrders({ window, creatorId }: Machine): Promise<OndiDeliveryAction[]> {
    return (await window.post('/api/agent/cycle', { creatorId })).body.actions ?? [];
  }

  /** One round of a window. */
  async function work(machine: Machine) {
    await readInbox(machine);
    // Every sale is told again in each round under the same hash, so a machine that replaced a
    // lost one hears of it too.
    for (const sale of sales) {
      await machine.service.shell.post('/api/internal/purchase', {
        creatorId: machine.creatorId,
        type: 'purchase',
        amountCents: sale.cents,
        sourceHash: `sale-${sale.fan}`,
        createdAt: new Date(sale.at).toISOString(),
        fanslyMediaId: sale.medium,
        fan: { platformFanId: sale.fan },
      });
    }
    const approved = random(2) === 0 ? await approve(machine) : [];
    for (const order of [...approved, ...(await askForOrders(machine))]) {
      const sending = send(machine, order);
      pages.add(sending);
      // The page leaves the set whether it succeeded or failed. The catch belongs to this chain
      // alone and doesn't hide a failure from the race below.
      void sending.catch(() => undefined).then(() => pages.delete(sending));
      const patience = sleep(20 * second);
      // A round waits at most 20 seconds for a page and then takes the next order, so a page that
      // hangs for 30 goes on beside it. A lost machine drops the rest of its orders.
      if ((await Promise.race([sending, patience])) === 'lost') return loseAndReplace(machine);
    }
  }

  /** The power goes: nothing more is saved. */
  async function loseAndReplace(machine: Machine) {
    // Comes before the stop, so that nothing the service sends while stopping can reach the cloud.
    machine.isCutOff = true;
    await machine.service.stop();
    const next = time.standStill(start(machine.email, now() - machine.clock.millis()));
    // The new machine has the same account and the same clock error, and takes the old one's place
    // in the list, where the rounds look it up by index.
    machines[machines.indexOf(machine)] = await next;
  }

  /** Each window does its rounds, whatever the others are at. */
  async function workUntil(isDone: () => boolean, longestMs: number): Promise<void> {
    const rounds = machines.map(async (_, index) => {
      await sleep(random(round));
      // The machine is looked up anew in each round, because a lost one has been replaced by then.
      for (; !isOver; await sleep(round)) await work(machines[index]!);
    });
    const end = now() + longestMs;
    // After an earlier run this is still true. The rounds above have only begun their first sleep,
    // so they see the new value when they wake.
    isOver = false;
    while (!isDone() && now() < end) {
      await time.pass(second);
      if (isRough) happen({ random, machines, cloud, time });
    }
    isOver = true;
    // Rounds and pages under way are allowed to finish, so no work of this run reaches into the
    // next.
    await time.during(Promise.all([...rounds, ...pages]));
  }

  /** Until every fan has that many answers, and a while longer, in which one more could come. */
  async function passUntilAnswered(answers: Record<string, number>) {
    // More answers than expected end the waiting too; the comparison below then fails on them.
    const isDone = () => Object.entries(answers).every(([fan, count]) => answersTo(fan).length >= count);
    const begin = now();
    await workUntil(isDone, 20 * 60 * second);
    const took = now() - begin;
    // Two more minutes with a condition that is never met, so late second answers show up. They
    // don't count in the time returned.
    await workUntil(() => false, 4 * round);
    const given = Object.keys(answers).map((fan) => [fan, answersTo(fan).length]);
    expect(Object.fromEntries(given)).toEqual(answers);
    return took;
  }
  // Nudges are left out, since no message of the fan asked for them.
  const answersTo = (fan: string) =>
    messages.filter((message) => message.fan === fan && message.isOurs && !message.isNudge);

  return {
    cloud,
    machines,
    messages,
    now,
    wait: time.pass,
    during: time.during,
    sleep,
    write,
    openWindow,
    readInbox,
    askForOrders,
    passUntilAnswered,
    answersTo,
    save,
    asks: (fan: string, body: string) => write({ fan, isOurs: false, body }),
    buys: (fan: string) => {
      // Only the first machine's database is asked. If it knows of no offer to this fan, the sale
      // goes in with the medium 'unknown'.
      const offer = machines[0]!.service.db.get<{ medium: string }>(
        `SELECT m.fansly_media_id AS medium FROM ppv_offers o JOIN ppv_offer_media m ON m.offer_id = o.id
         JOIN fans f ON f.id = o.fan_id WHERE f.platform_fan_id = ?`,
        [fan],
      );
      sales.push({ fan, cents: 2500, at: now(), medium: offer?.medium ?? 'unknown' });
    },
    async stop() {
      await time.during(Promise.all(machines.map(({ service }) => service.stop())));
      await cloud.stop();
    },
  };
}

/**
 * Multiplies and takes the remainder, so a seed gives the same run each time. Seed 1 starts at
 * 7919, goes to 382258049, and random(12) then answers 5. Products stay far below the largest safe
 * integer. A seed of 0 would give nothing but zeros.
 */
export function randomOf(seed: number): Random {
  let value = seed * 7919;
  return (below) => (value = (value * 48_271) % 2_147_483_647) % below;
}
