import { describe, expect, onTestFinished, test } from 'vitest';
import type { CloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type Machine, type Random, randomOf, round, second, startAgency } from './testing/agency.ts';

/** As the workspace is in the cloud. */
const offersIn = (cloud: CloudStandIn): any[] => cloud.workspace('north').state.ppvOffers;

test.each([1, 2, 3])(
  'each message and each purchase gets one answer, and each offer stands in the books once (%i)',
  async (seed) => {
    const random = randomOf(seed);
    const agency = await startAgency(random);
    try {
      const askers = Array.from({ length: 4 }, (_, index) => `40000000${index}`);
      const buyers = Array.from({ length: 4 }, (_, index) => `50000000${index}`);
      for (const fan of askers) agency.asks(fan, 'how was your day?');
      for (const fan of buyers) agency.asks(fan, 'can i buy a video?');
      // Builds the expected number of answers per fan, for instance { '400000000': 1, '400000001':
      // 1 }.
      const each = (fans: string[], count: number) => Object.fromEntries(fans.map((fan) => [fan, count]));
      await agency.passUntilAnswered(each([...askers, ...buyers], 1));
      for (const fan of buyers) agency.buys(fan);
      // One save loses its connection, so a machine can't tell whether the cloud has it. Trying
      // again must not enter an offer twice.
      agency.cloud.next('PUT /desktop-state', { drop: 'after' });
      // The counts are totals since the start: askers stay at 1, while buyers reach 2 with the
      // follow-up to their purchase.
      await agency.passUntilAnswered({ ...each(askers, 1), ...each(buyers, 2) });
      // Every machine saves before the books are compared, so that whatever it alone knows has
      // reached the cloud.
      for (const machine of agency.machines) {
        expect(await agency.save(machine)).toMatchObject({ status: 200, body: { ok: true } });
      }
      const sold = agency.messages.filter(({ isOffer }) => isOffer).map(({ body }) => body);
      // Both lists are sorted since the machines' order doesn't matter. Duplicates stay in, so an
      // offer entered twice or missing makes the comparison fail.
      expect(
        offersIn(agency.cloud)
          .map(({ script_body }) => script_body)
          .sort(),
      ).toEqual(sold.sort());
      const uses = agency.cloud.workspace('north').state.scripts.map((script: any) => script.use_count);
      expect(uses.reduce((sum: number, count: number) => sum + count, 0)).toBe(sold.length);
    } finally {
      await agency.stop();
    }
  },
  120_000,
);

test('each message gets one answer, whatever happens to machines, clocks and lines', async () => {
  const agency = await startAgency(randomOf(15), { modelMs: 2 * second, isRough: true });
  // Registered right after the start, so the services are stopped even when the test fails further
  // down.
  onTestFinished(() => agency.stop());
  const fans = Array.from({ length: 7 }, (_, index) => `40000000${index}`);
  // The ids are compared as text, which works because they have equal length: 400000004 to
  // 400000006 ask for a video, the four before them just chat.
  for (const fan of fans) agency.asks(fan, fan > '400000003' ? 'can i buy a video?' : 'how was your day?');
  await agency.passUntilAnswered(Object.fromEntries(fans.map((fan) => [fan, 1])));
}, 120_000);

// Three real services take a while to start where others are at work.
const slow = { timeout: 60_000 };

describe('with an order given out', () => {
  // Takes the middle of each range, 5 for a range of 10, so the delays are the same in every run.
  const random: Random = (below) => Math.floor(below / 2);
  async function startWithOrder() {
    const agency = await startAgency(random);
    onTestFinished(() => agency.stop());
    const [ada, bo] = agency.machines as [Machine, Machine];
    agency.asks('400000000', 'how was your day?');
    await agency.wait(100 * second);
    // The inbox is read first, because a machine can't give out an order for a message it hasn't
    // seen.
    const look = async (machine: Machine) => {
      await agency.readInbox(machine);
      return agency.askForOrders(machine);
    };
    const [order] = await look(ada);
    expect(order).toMatchObject({ onlyLook: false });
    return { ...agency, ada, bo, look, order: order! };
  }

  test(
    'another machine goes on within two minutes when this one is lost, with the same words',
    slow,
    async () => {
      const { bo, look, wait, order } = await startWithOrder();
      let waited = 0;
      let orders = await look(bo);
      // The loop has no limit of its own; if the other machine never takes over, the test's
      // timeout ends it. Time passes in whole rounds, and the total may be at most 90 seconds.
      for (; !orders.length; orders = await look(bo)) {
        await wait(round);
        waited += round;
      }
      expect(orders).toMatchObject([{ text: order.text, onlyLook: false }]);
      expect(waited).toBeGreaterThan(Date.parse(order.sendBefore) - bo.clock.millis());
      expect(waited).toBeLessThanOrEqual(90 * second);
    },
  );

  test(
    'a second window on this machine has nothing to send, and a person there is told why',
    slow,
    async () => {
      const { ada, askForOrders, openWindow, order } = await startWithOrder();
      // The new window belongs to the same machine and so shares its database. What sets the two
      // apart is which window was given the order.
      const { window } = await openWindow(ada);
      expect(await askForOrders({ ...ada, window })).toEqual([]);
      const refused = await window.post(`/api/agent/drafts/${order.draftId}/prepare`, { body: 'my words' });
      expect(refused).toMatchObject({
        status: 409,
        body: { error: expect.stringMatching(/Another window/) },
      });
      // The window that has it may try again.
      expect(await askForOrders(ada)).toMatchObject([{ draftId: order.draftId }]);
    },
  );
});

test(
  'who has nothing to send waits for no save, and who gets none through in a minute stands back',
  slow,
  async () => {
    const agency = await startAgency((below) => Math.floor(below / 2));
    onTestFinished(() => agency.stop());
    const ada = agency.machines[0]!;
    const route = 'PUT /desktop-state';
    let goOn!: () => void;
    const until = new Promise<void>((resolve) => (goOn = resolve));
    // Holds every save open until goOn() is called, like a cloud that takes the request and
    // doesn't answer.
    agency.cloud.always(route, { until });
    ada.service.db.run("UPDATE creators SET gender = 'other'");
    const saving = agency.save(ada);
    await agency.wait(second);
    // Asked without letting time pass: with no fan waiting there is nothing to agree on with the
    // other machines, so the hanging save must not delay this answer.
    expect(await agency.askForOrders(ada)).toEqual([]);

    agency.asks('400000000', 'how was your day?');
    await agency.wait(100 * second);
    await agency.readInbox(ada);
    const asked = agency.now();
    // Now there is something to send, and the machine must first get a save through. It gives up
    // within a minute with no order, as others may have taken the chat meanwhile.
    expect(await agency.during(agency.askForOrders(ada))).toEqual([]);
    expect(agency.now() - asked).toBeLessThanOrEqual(60 * second);
    goOn();
    // Called without a script, this puts the route back to normal. The held save finishes first,
    // and the order that was withheld then comes out.
    agency.cloud.always(route);
    await agency.during(saving);
    await agency.wait(round);
    expect(await agency.during(agency.askForOrders(ada))).toHaveLength(1);
  },
);

test('a person whose draft has given way to another machine’s is told to look again', slow, async () => {
  const agency = await startAgency((below) => Math.floor(below / 2));
  onTestFinished(() => agency.stop());
  const [ada, bo] = agency.machines as [Machine, Machine];
  agency.asks('400000000', 'how was your day?');
  await agency.wait(20 * second);
  const drafts = [];
  // Both machines draft for the same chat before either has saved, so two drafts exist for one
  // message.
  for (const machine of [ada, bo]) {
    const { service, window, creatorId } = machine;
    await agency.readInbox(machine);
    const fanId = service.db.value('SELECT id FROM fans');
    drafts.push((await window.post('/api/agent/drafts', { creatorId, fanId })).body.draft);
  }
  // This save comes first, so Ada's draft is the one that counts. Bo's own is then refused, while
  // Ada's can be approved from Bo's window.
  await agency.save(ada);
  const approve = (id: number) => bo.window.post(`/api/agent/drafts/${id}/prepare`, { body: 'my words' });
  expect(await approve(drafts[1].id)).toMatchObject({
    status: 409,
    body: { error: expect.stringMatching(/Another computer/) },
  });
  expect((await approve(drafts[0].id)).body.action).toMatchObject({ text: 'my words' });
});

test('without the cloud the agent writes to nobody, and a person does', slow, async () => {
  const agency = await startAgency((below) => Math.floor(below / 2));
  onTestFinished(() => agency.stop());
  const ada = agency.machines[0]!;
  agency.asks('400000000', 'how was your day?');
  await agency.wait(20 * second);
  await agency.readInbox(ada);
  const fanId = ada.service.db.value('SELECT id FROM fans');
  const { body } = await ada.window.post('/api/agent/drafts', { creatorId: ada.creatorId, fanId });
  await agency.wait(80 * second);
  // The draft was made while the cloud still answered; from here on each save fails with 503. The
  // agent gives out no order, since it can't rule out that another machine has answered, but a
  // person may still approve.
  agency.cloud.always('PUT /desktop-state', { status: 503 });
  expect(await agency.askForOrders(ada)).toEqual([]);
  expect(ada.service.db.value('SELECT code FROM ondi_runtime_events ORDER BY id DESC')).toBe(
    'cloud_unavailable',
  );
  const approved = await ada.window.post(`/api/agent/drafts/${body.draft.id}/prepare`);
  expect(approved.body.action).toMatchObject({ text: body.draft.body, orderedAt: '' });
  agency.cloud.always('PUT /desktop-state');
});

test('a machine that may not send leaves the fans to one that may, though it was first', slow, async () => {
  const agency = await startAgency((below) => Math.floor(below / 2), { approved: ['bo@example.com'] });
  onTestFinished(() => agency.stop());
  const [ada, bo] = agency.machines as [Machine, Machine];
  const fans = ['400000000', '400000001', '400000002'];
  // Collects the fans across the rounds. In each one the machine without approval reads, asks and
  // saves before the other, and its saved state must not claim the fan.
  const ordered = new Set<string>();
  for (const fan of fans) {
    agency.asks(fan, 'how was your day?');
    await agency.wait(100 * second);
    await agency.readInbox(ada);
    expect(await agency.askForOrders(ada)).toEqual([]);
    await agency.save(ada);
    await agency.readInbox(bo);
    for (const { platformFanId } of await agency.during(agency.askForOrders(bo))) ordered.add(platformFanId);
    expect(ordered).toContain(fan);
  }
});
