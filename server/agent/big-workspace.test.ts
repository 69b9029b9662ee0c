/*
 * Runs two machines of one workspace through 21 steps while a script of four million characters
 * weighs on every save. In each step one machine adds a small script, then both in turn read the
 * inbox, fetch their orders and report deliveries. Leases and scripts in the cloud are noted after
 * each step; waits, lease holders and drafts are compared at the end.
 */
import { expect, onTestFinished, test } from 'vitest';
import { type Machine, round, second, startAgency } from './testing/agency.ts';

// As in a small workspace: the agent takes its time, like a person, and in quiet hours it only drafts.
test.each([
  ['at work', {}, [3 * round]],
  ['in quiet hours', { quietHoursStart: '00:00', quietHoursEnd: '23:59' }, []],
])(
  'the pauses of a big workspace keep no fan waiting, and move no answers to another machine (%s)',
  async (_name, settings, answeredAfter) => {
    // Half of whatever bound is asked for, the same in each run, so that a wait of exactly three
    // rounds can be expected.
    const agency = await startAgency((below) => Math.floor(below / 2));
    onTestFinished(() => agency.stop());
    const { cloud, machines, messages, wait, during, readInbox, askForOrders } = agency;
    const [ada, bo] = machines as [Machine, Machine];
    const write = ({ window }: Machine, title: string) =>
      window.post('/api/scripts', { title, body: 'Hi', category: 'All' });
    await ada.window.put('/api/agent/settings', {
      creatorId: ada.creatorId,
      mode: 'auto',
      quietHoursStart: '08:00',
      quietHoursEnd: '08:00',
      ...settings,
    });
    await write(ada, 'Big');
    ada.service.db.run(`UPDATE scripts SET body = ? WHERE title = 'Big'`, ['x'.repeat(4_000_000)]);
    await during(agency.save(ada));

    const holders = new Set<string>();
    let heldBack = 0;
    for (let step = 0; step < 21; step++) {
      // Asks at steps 1, 6, 11 and 16, each time as another fan. A step waits one round in all, so
      // even the last question has time for its three rounds.
      if (step % 5 === 1) agency.asks(`4000000${10 + step}`, 'how was your day?');
      await write(bo, `Step ${step}`);
      for (const machine of [ada, bo]) {
        await machine.window.get('/api/creators');
        await readInbox(machine);
        const asked = agency.now();
        const orders = await during(askForOrders(machine));
        expect(agency.now() - asked).toBeLessThanOrEqual(second);
        for (const { draftId, platformFanId, text } of orders) {
          agency.write({ fan: platformFanId, isOurs: true, body: text });
          // The reply written just above is the newest message, so its id belongs in the report.
          const delivery = { ok: true, messageId: messages.at(-1)!.id };
          await machine.window.post(`/api/agent/drafts/${draftId}/delivery`, delivery);
        }
        await wait(round / 2);
      }
      const { ondiLeases, scripts } = cloud.workspace('north').state;
      for (const { held_by } of ondiLeases) holders.add(held_by.split(':')[0]);
      if (!scripts.some(({ title }: any) => title === `Step ${step}`)) heldBack++;
    }

    // At least one script must have been missing from the cloud when its step ended. Otherwise no
    // save was held back, and the checks below would say nothing about pauses.
    expect(heldBack).toBeGreaterThan(0);
    expect(holders.size).toBe(1);
    const asked = messages.filter(({ isOurs }) => !isOurs);
    const waits = asked.map(({ fan, at }) => agency.answersTo(fan).map((answer) => answer.at - at));
    expect(waits).toEqual(asked.map(() => answeredAfter));
    expect(cloud.workspace('north').state.aiAgentDrafts).toHaveLength(asked.length);
  },
  120_000,
);
