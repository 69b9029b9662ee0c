import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { calendarOf } from '../../shared/calendar.ts';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type FakeClock, fakeClock } from '../../testing/fake-clock.ts';
import { cloudOnly, sessionCookie } from '../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../testing/test-service.ts';

// Keeps the run independent of the machine's zone; readIncome reckons its days in the same one.
process.env.TZ = 'Europe/Stockholm';

const second = 1000;
const minute = 60 * second;
/**
 * The place in this list also picks the field that a device edits, so there can't be more entries
 * here than in `fields`.
 */
const emails = ['ada@example.com', 'bo@example.com', 'eve@example.com'];
/** Each device has a field of its own to edit, so that the last value is certain. */
const fields = ['title', 'internal_notes', 'price_cents'] as const;

/**
 * One desk. A restart puts a new object into the list instead of changing this one, so whoever
 * holds the old object across a restart talks to a stopped service.
 */
interface Device {
  email: string;
  clock: FakeClock;
  service: TestService;
  /** Where it keeps the workspace, or in the cloud-only mode what isn't saved yet. */
  place: string;
  isCloudOnly: boolean;
  token: string;
  window?: Caller;
  agencyId: number;
  /**
   * 0 until the first sign-in, and undefined after one that found no creator. The reports skip a
   * device without it.
   */
  creatorId: number;
  isCutOff: boolean;
}

async function startDevice(
  cloud: CloudStandIn,
  { email, place, isCloudOnly }: Pick<Device, 'email' | 'place' | 'isCloudOnly'>,
  now: string,
): Promise<Device> {
  const clock = fakeClock(now);
  const rest = { token: '', agencyId: 0, creatorId: 0, isCutOff: false };
  // The object has to exist before its service, because the service's `http` looks at `isCutOff`
  // on it for each request. The cast hides that `service` is still missing here.
  const device = { email, place, isCloudOnly, clock, ...rest } as Device;
  device.service = await startTestService({
    clock,
    env: {
      ...cloud.env,
      ...(isCloudOnly ? { ...cloudOnly, DOVRA_UNSAVED_WORK_PATH: place } : { CRM_DATABASE_PATH: place }),
    },
    // Fails with a TypeError, as fetch does when the network is gone, so flipping the flag cuts
    // off a service that is already running.
    http: async (...request) => {
      if (device.isCutOff) throw new TypeError('cut off');
      return fetch(...request);
    },
  });
  return device;
}

/** Half a day at three desks of one agency. `random` decides, so that a seed shows the same mix of events again. */
async function workTogether(
  random: (below: number) => number,
  steps: number,
  folder: string,
  isCloudOnly: boolean,
) {
  const cloud = await startCloudStandIn();
  for (const email of emails) cloud.account({ email, agency: 'North' });
  const start = fakeClock().now();
  const devices = await Promise.all(
    emails.map((email) => startDevice(cloud, { email, place: join(folder, email), isCloudOnly }, start)),
  );
  /** What has to be in the cloud at the end. */
  const facts = new Map<string, unknown>();
  // Of an empty list it gives undefined, whatever the type says: `random(0)` is a remainder of a
  // division by zero, NaN, and no item stands there. Callers that pick from scripts check for it.
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)]!;

  // Moves the clocks of all devices by the same amount, so that they agree on the time of a sale.
  async function pass(ms: number) {
    for (const { clock } of devices) clock.advance(ms);
    // Long enough for what the timers began, as a rule; what is late counts as a slow network.
    await sleep(20);
  }
  // Answers false on any refusal and leaves the device as it was, so that callers can just try
  // again later.
  async function signIn(device: Device): Promise<boolean> {
    const { email, service } = device;
    const answer = await service.stranger.post('/api/auth/login', {
      email,
      password: 'correct horse battery',
    });
    if (answer.status !== 200) return false;
    device.token = sessionCookie(answer.headers);
    device.window = caller(service.baseUrl, { cookie: `crm_session=${device.token}` });
    device.agencyId = answer.body.agency.id;
    // Ids are asked for anew at each sign-in. The device that adds the creator has none after its
    // first, and gets it from the second.
    device.creatorId = (await device.window.get('/api/creators')).body[0]?.id;
    return true;
  }
  async function save(device: Device): Promise<boolean> {
    if (!device.isCloudOnly) return isSaved(device);
    const { body } = await device.service.shell.post('/api/cloud/sync', { agencyId: device.agencyId });
    return body.ok === true;
  }
  /** A workspace in a file has no order to save now: the timers see to it, and whoever reads has it refreshed. */
  async function isSaved({ service: { db }, window }: Device): Promise<boolean> {
    await window?.get('/api/scripts');
    await pass(2 * second);
    await sleep(30);
    // The same revision isn't enough, since it also matches while changes made here still wait to
    // be sent. Notes and bookings have to be gone too.
    return (
      db.value('SELECT revision FROM cloud_revisions') === cloud.workspace('north').revision &&
      !db.get('SELECT 1 FROM own_changes WHERE NOT is_incidental') &&
      !db.get('SELECT 1 FROM own_bookings')
    );
  }
  async function restart(device: Device) {
    await device.service.stop();
    const { clock, token, window, agencyId, creatorId } = device;
    // Only the email, the place and the mode are taken over, so the new service finds what the old
    // one left at `place`. It starts connected, even if the old one was cut off. In cloud-only
    // mode it has no window, and the next step that picks it signs in first.
    const started = await startDevice(cloud, device, clock.now());
    // Its session is still good as well.
    if (!device.isCloudOnly && window) {
      const cookie = `crm_session=${token}`;
      Object.assign(started, { token, agencyId, creatorId });
      started.window = caller(started.service.baseUrl, { cookie });
    }
    devices[devices.indexOf(device)] = started;
  }
  // A refused read counts as no scripts, and the step that asked then does nothing.
  const scriptsOn = async ({ window }: Device): Promise<any[]> => {
    const { status, body } = await window!.get('/api/scripts?limit=200');
    return status === 200 ? body : [];
  };

  // Number 3 becomes platform id 700003 with handle fan3. Handles are what notes are checked by in
  // the end.
  const fan = (number: number) => ({ platformFanId: `70000${number}`, handle: `fan${number}` });
  /** What Fansly knows of the creator's income. */
  const sold = new Map<number, string>();
  // By buyer, all tips so far, because the ledger is reported as a whole.
  const tipped = new Map<number, object[]>();
  // The first report of an amount fixes its time, and later witnesses repeat that time. The amount
  // stands for the sale: offers cost 2000, sales 10000 and tips 30000 cents plus the step, which
  // with 100 steps never meet. As `report` is spread last, it can replace the type and the fan.
  const sell = (device: Device, cents: number, buyer: number, report: object) => {
    if (!sold.has(cents)) sold.set(cents, device.clock.now());
    return device.service.shell.post('/api/internal/purchase', {
      creatorId: device.creatorId,
      type: 'purchase',
      amountCents: cents,
      fan: fan(buyer),
      createdAt: sold.get(cents),
      ...report,
    });
  };

  // Each is one thing that somebody does at a device. A refusal is no failure of the test: it just
  // leaves no fact behind.
  const work: ((device: Device, step: number) => Promise<void>)[] = [
    async function addScript(device, step) {
      const { creatorId } = device;
      const script = { title: 'New', body: `Script ${step}`, category: 'All', price_cents: 500, creatorId };
      const { status } = await device.window!.post('/api/scripts', script);
      if (status === 200) facts.set(`script Script ${step}`, true);
    },
    async function editScript(device, step) {
      const script = pick(await scriptsOn(device));
      const field = fields[emails.indexOf(device.email)]!;
      const value = field === 'price_cents' ? 1000 + step : `Edited ${step}`;
      const { status } = script
        ? await device.window!.patch(`/api/scripts/${script.id}`, { [field]: value })
        : { status: 0 };
      // Scripts are named by their body, which no step edits, so the fact holds whatever id the
      // script gets. A later edit of the same field overwrites the value expected before.
      if (status === 200) facts.set(`${field} ${script.body}`, value);
    },
    async function deleteScript(device, step) {
      // Deletes on a third of the steps at most, so that enough scripts remain to edit and send.
      const script = step % 3 === 0 && pick(await scriptsOn(device));
      if (script && (await device.window!.delete(`/api/scripts/${script.id}`)).status === 200) {
        // When the answer to its save got lost, its device brings it back. Then it is whole again.
        for (const kind of ['script', ...fields]) facts.delete(`${kind} ${script.body}`);
      }
    },
    async function writeNote(device, step) {
      const { creatorId, window } = device;
      const { platformFanId, handle } = fan(random(5));
      // As long as no more than the name is known, the note is on that.
      const found = (await window!.get(`/api/fans?q=handle:${handle}`)).body;
      // The search may answer with one fan or a list; `flat` makes a list of both.
      const known =
        [found].flat().find(({ platform_fan_id }) => platform_fan_id === `handle:${handle}`) ??
        (await window!.post('/api/fans/identify', { creatorId, platformFanId, handle })).body;
      const { status } = await window!.post(`/api/fans/${known.id}/notes`, { body: `Note ${step}` });
      // The handle is kept rather than the fan's id, since the note has to stay with the same
      // person even if the fan's row becomes another.
      if (status === 201) facts.set(`note Note ${step}`, handle);
    },
    async function seeSale(device, step) {
      // Half of the sales go to one of five regular fans, the others to a fan that no other step
      // uses.
      const buyer = random(2) ? random(5) : 10 + step;
      const media = { fanslyMediaId: `medium ${step}`, mediaItems: [{ accountMediaId: `medium ${step}` }] };
      // One sale is seen live on some devices and read from the chat on others.
      for (const witness of new Set([device, pick(devices), pick(devices)])) {
        if (!witness.creatorId) continue;
        // The notice of a live sale knows no more of the buyer than the name.
        const { platformFanId, handle } = fan(buyer);
        // Two of three reports are live ones. For step 7 the hashes are live:7 and fansly-ppv:7:1,
        // so they can't be matched by hash; the time, amount and medium are what both share.
        const report = random(3)
          ? { sourceHash: `live:${step}`, fan: { platformFanId: `handle:${handle}`, handle } }
          : { sourceHash: `fansly-ppv:${step}:1`, fan: { platformFanId, handle } };
        const { status } = await sell(witness, 10_000 + step, buyer, { ...report, ...media });
        // However many witnesses report it, the fact stays 1, so a sale booked twice is as wrong
        // as a lost one.
        if (status === 200) facts.set(`sale ${10_000 + step}`, 1);
      }
    },
    async function seeTip(device, step) {
      const [cents, buyer, now] = [30_000 + step, random(5), device.clock.now()];
      sold.set(cents, now);
      // The step keeps ids apart when two tips fall on the same instant of the clock.
      const id = `fansly-earnings:${fan(buyer).platformFanId}:${Date.parse(now) + step}:7101`;
      const tips = [...(tipped.get(buyer) ?? []), { id, type: 'tip', amountCents: cents, createdAt: now }];
      tipped.set(buyer, tips);
      const { handle } = fan(buyer);
      const named = { platformFanId: `handle:${handle}`, handle };
      const toast = { type: 'tip', sourceHash: `live:${step}`, fan: named };
      // Some see its toast, and others read it in Fansly's ledger.
      for (const witness of new Set([device, pick(devices), pick(devices)])) {
        const { creatorId, service } = witness;
        if (!creatorId) continue;
        // One witness in two sends the toast, the others the buyer's whole list, in which earlier
        // tips come again and must not count twice.
        const { status } = random(2)
          ? await sell(witness, cents, buyer, toast)
          : await service.shell.post('/api/internal/fan-tips', { creatorId, fan: fan(buyer), tips });
        if (status === 200) facts.set(`sale ${cents}`, 1);
      }
    },
    async function readIncome(device) {
      const { agencyId, creatorId, clock } = device;
      // In the same millisecond more may be sold.
      const until = new Date(clock.millis() - 1).toISOString();
      const cents = new Map<string, number>();
      for (const [amount, at] of sold) {
        if (at > until) continue;
        // A sale at 23:30 UTC on 5 March belongs to 6 March in Stockholm.
        const day = calendarOf('Europe/Stockholm').dayOf(Date.parse(at));
        cents.set(day, (cents.get(day) ?? 0) + amount);
      }
      const rows = [...cents].map(([day, mediaCents]) => ({ day, totals: { mediaCents } }));
      const told = { fromDay: '2026-03-01', until };
      const body = { agencyId, creatorReference: { id: creatorId }, rows, told };
      // Leaves no fact: what it changes is checked at the end through the sums of daily_stats.
      await device.service.shell.post('/api/revenue/snapshot/batch', body);
    },
    async function sendScript(device, step) {
      const script = pick(await scriptsOn(device));
      if (!script) return;
      const { creatorId, window, clock } = device;
      const buyer = random(5);
      const body = `Look at this, ${step}`;
      const use = { creatorId, body, priceCents: 2000 + step, ...fan(buyer) };
      await window!.post(`/api/scripts/${script.id}/use`, use);
      const messages = [
        { body, direction: 'outbound', createdAt: clock.now(), sourceHash: `fansly-message:1:${step}` },
      ];
      // The sender and perhaps a second device read the same message with the same hash, and one
      // row has to come of it.
      for (const reader of new Set([device, pick(devices)])) {
        if (!reader.window || !reader.creatorId) continue;
        const chat = { creatorId: reader.creatorId, fan: fan(buyer), messages };
        const { status } = await reader.window.post('/api/messages/bulk', chat);
        if (status === 200) facts.set(`message ${body}`, 1);
      }
      if (random(2)) {
        // Half of the offers are bought, at exactly the price that was asked.
        const { status } = await sell(device, 2000 + step, buyer, { sourceHash: `live:${step}` });
        if (status === 200) facts.set(`sale ${2000 + step}`, 1);
      }
    },
  ];

  async function act(step: number) {
    const device = pick(devices);
    // A device without a session spends the step on signing in; if that works, it goes on to the
    // dice at once.
    if (!device.window && !(await signIn(device))) return;
    const dice = random(100);
    if (dice < 55) await pick(work)(device, step);
    else if (dice < 85) await pass(pick([300, 2 * second, 31 * second, 90 * second, 6 * minute]));
    else if (dice < 88) device.isCutOff = !device.isCutOff;
    else if (dice < 90) cloud.next('PUT /desktop-state', { drop: 'after' });
    else if (dice < 92) cloud.next('PUT /desktop-state', { status: 503 });
    else if (dice < 95) {
      if (random(2)) await save(device);
      // Nothing gets to the cloud while it stops, so what the save didn't take has to survive at
      // `place`.
      device.isCutOff = true;
      await restart(device);
    } else if (dice < 97 && (await save(device))) await restart(device);
    else if (!device.isCutOff) {
      const { status } = await device.window!.post('/api/auth/logout');
      if (status === 200) device.window = undefined;
    }
  }

  // The first device brings the creator; the others learn of her when they sign in.
  await signIn(devices[0]!);
  await devices[0]!.window!.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  // Has to be in the cloud before the others sign in, or they would find no creator to work for.
  await save(devices[0]!);
  for (const device of devices) await signIn(device);

  for (let step = 0; step < steps; step++) await act(step);

  // Each has what all have done when everybody has come by often enough.
  for (const device of devices) device.isCutOff = false;
  // One round isn't enough: the first device saves before the last has brought its work, and
  // learns of it in the next.
  for (let round = 0; round < 3; round++) {
    for (const device of devices) {
      await pass(6 * minute);
      // Tries until it works; if it never does, the time limit of the test ends it.
      while (!(await signIn(device))) await pass(minute);
      while (!(await save(device))) await pass(minute);
    }
  }
  return {
    state: cloud.workspace('north').state,
    facts: [...facts],
    sold,
    databases: devices.map(({ service }) => service.db),
    stop: async () => {
      for (const { service } of devices) await service.stop();
      await cloud.stop();
    },
  };
}

/**
 * Splits at the first space: "note Note 7" asks for the note with the body "Note 7", and "title
 * Script 4" for the title of that script. What can't be found gives undefined, or 0 where rows are
 * counted.
 */
function lookUp(state: any, name: string): unknown {
  const [, kind, rest] = /^(\S+) (.*)$/.exec(name)!;
  const script = state.scripts.find(({ body }: any) => body === rest);
  if (kind === 'script') return script !== undefined;
  if (kind === 'note') {
    const note = state.notes.find(({ body }: any) => body === rest);
    return note && state.fans.find(({ id }: any) => id === note.fan_id).handle;
  }
  if (kind === 'sale')
    return state.events.filter(({ amount_cents }: any) => amount_cents === Number(rest)).length;
  if (kind === 'message') return state.messages.filter(({ body }: any) => body === rest).length;
  return script?.[kind!];
}

/** What is kept beside the rows that it follows from. */
const sums = [
  `SELECT total_spend_cents AS sum,
     (SELECT COALESCE(SUM(amount_cents), 0) FROM events WHERE fan_id = fans.id) AS counted FROM fans`,
  `SELECT use_count AS sum,
     (SELECT COUNT(sent_at) FROM ppv_offers WHERE script_id = scripts.id) AS counted FROM scripts`,
  `SELECT revenue_cents AS sum,
     (SELECT COALESCE(SUM(purchase_amount_cents), 0) FROM ppv_offers WHERE script_id = scripts.id) AS counted
   FROM scripts`,
];

test.each([
  [1, 'in the cloud'],
  [2, 'in the cloud'],
  [5, 'in the cloud'],
  [1, 'in files'],
  [2, 'in files'],
])(
  'three devices lose nothing and count each sale once (%i, %s)',
  async (seed, place) => {
    const folder = mkdtempSync(join(tmpdir(), 'dovra-devices-'));
    let value = seed * 7919;
    // A multiplicative generator: seed 1 starts at 7919, the first call makes 382258049 of it, and
    // with three devices that picks index 2. Products stay far below 2 ** 53, so they are exact.
    const random = (below: number) => (value = (value * 48_271) % 2_147_483_647) % below;
    const { state, facts, sold, databases, stop } = await workTogether(
      random,
      100,
      folder,
      place === 'in the cloud',
    );
    try {
      const wrong = facts
        .map(([name, value]) => ({ name, value, found: lookUp(state, name) }))
        // The fields of a deleted script are gone with it.
        .filter(({ name, found }) => found !== undefined || !fields.some((field) => name.startsWith(field)))
        .filter(({ value, found }) => found !== value);
      // Comparing the whole list shows all wrong facts at once.
      expect(wrong).toEqual([]);
      for (const db of databases) {
        expect(db.all('SELECT * FROM pragma_foreign_key_check')).toEqual([]);
        // The queries put a stored sum beside one counted from the rows, and any row where they
        // differ fails.
        for (const sql of sums) expect(db.all(`SELECT * FROM (${sql}) WHERE sum <> counted`)).toEqual([]);
        const until = db.value<string>('SELECT until FROM revenue_coverage') ?? '';
        // Up to `until` the income is what the platform has told, including sales that no device
        // reported; after it, what the device has booked itself. A sale that is in both must count
        // once.
        const told = [...sold].filter(([, at]) => at <= until).reduce((sum, [cents]) => sum + cents, 0);
        const later = 'SELECT COALESCE(SUM(amount_cents), 0) FROM revenue_events WHERE created_at > ?';
        expect(db.value('SELECT SUM(total_cents) FROM daily_stats')).toBe(
          told + db.value<number>(later, [until])!,
        );
        for (const table of ['scripts', 'notes', 'events', 'messages']) {
          // Finds surplus or missing rows that no fact speaks of.
          expect(db.value(`SELECT COUNT(*) FROM ${table}`)).toBe(state[table].length);
        }
      }
    } finally {
      // The services keep their files in the folder, so they stop before it is removed.
      await stop();
      rmSync(folder, { recursive: true });
    }
  },
  120_000,
);
