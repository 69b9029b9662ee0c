/*
 * Plays a rush on three machines and checks both speed and the absence of double answers. Each
 * machine gets a pretend page as its bridge and a `fetch` that leads to its own window, and on top
 * of these runs the agent that `createAgent` gives. The scenario's time is read from the agency's
 * and the machines' clocks, so they have to be used for waiting and measuring throughout.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { OndiDeliveryAction } from '../../../shared/agent.ts';
import { every } from '../../../shared/clock.ts';
import { type Machine, startAgency } from '../../../server/agent/testing/agency.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAgent } from '../agent.ts';

// Three machines with their windows, a workspace that takes 13 seconds to upload, and twenty fans who write at once.

const seconds = (count: number) => count * 1000;

test(
  'twenty fans who write at once have one answer each within five minutes',
  { timeout: 120_000 },
  async () => {
    const agency = await startAgency((below) => Math.floor(below / 2), { modelMs: seconds(4) });
    onTestFinished(() => agency.stop());
    const { machines, cloud, sleep } = agency;
    // Has to come before the saves, so that the old chat is part of what the first machine
    // uploads.
    fill(machines[0]!);
    for (const machine of machines) {
      await agency.save(machine);
      await machine.window.get('/api/agent/runtime?creatorId=' + machine.creatorId);
    }
    // The size of the latest upload sets the line speed: 2,600,000 bytes would give 200,000 a
    // second, and thus 13 seconds for a workspace of that size.
    const { bytes } = cloud.callsTo('PUT /desktop-state').at(-1)!;
    for (const machine of machines) machine.lineSpeed = bytes / 13;

    const page = (machine: Machine) => ({
      async syncOndi() {
        await agency.readInbox(machine);
        await sleep(seconds(3));
        return { ok: true };
      },
      /** Looks for the same words, and at the time. Everything else is up to the service. */
      async sendOndiAction(action: object) {
        const { platformFanId: fan = '', text, sendBefore, onlyLook } = action as OndiDeliveryAction;
        // The time passes before the chat is searched and the deadline compared, so an order can
        // expire while it is being sent. Words already in the chat count as delivered and aren't
        // written twice.
        await sleep(seconds(4));
        const find = () => agency.answersTo(fan).find(({ body }) => body === text);
        if (!find() && (onlyLook || machine.clock.now() >= sendBefore)) {
          return { ok: false, reason: 'message_not_delivered' };
        }
        if (!find()) agency.write({ fan, isOurs: true, body: text });
        return { ok: true, messageId: find()!.id };
      },
    });
    const stops = machines.map((machine) => {
      const environment = {
        ...fakeEnvironment({ bridge: page(machine) }),
        clock: machine.clock,
        async fetch(path: string, { method = 'GET', body }: { method?: string; body?: string } = {}) {
          const answer = await machine.window.request(method, path, body);
          return Response.json(answer.body, { status: answer.status });
        },
      };
      const app = createAppWindow(environment as never, 'dark');
      app.workspace.creators.set([{ id: machine.creatorId, status: 'active' }] as never);
      const look = every(machine.clock, 10_000, () => void machine.window.get('/api/creators'));
      const stop = createAgent(app, new EventTarget() as never).run();
      return () => {
        stop();
        look.cancel();
      };
    });
    const fans = Array.from({ length: 20 }, (_, index) => String(400_000_000 + index));
    const start = agency.now();
    for (const fan of fans) agency.asks(fan, 'how was your day?');
    const answered = () => fans.filter((fan) => agency.answersTo(fan).length > 0).length;
    // Gives up after 600 seconds, twice the limit asserted below, so a slow run ends with a
    // measured time instead of going on without end.
    while (answered() < fans.length && agency.now() - start < 600_000) await agency.wait(seconds(1));
    const took = agency.now() - start;
    // Time for a second answer to turn up; without it a late duplicate would escape the count
    // below.
    await agency.wait(seconds(120));
    for (const stop of stops) stop();
    expect(fans.map((fan) => agency.answersTo(fan).length)).toEqual(fans.map(() => 1));
    expect(took).toBeLessThan(300_000);
  },
);

/** Some megabyte of an old chat. */
function fill({ service: { db }, creatorId }: Machine): void {
  const fan = db.run(
    `INSERT INTO fans (creator_id, platform_fan_id, handle) VALUES (?, '300000000', 'old')`,
    [creatorId],
  ).id;
  // 300 messages of 2000 characters make 600,000 characters of text. Each row gets a source hash
  // of its own, from old-0 to old-299.
  for (let index = 0; index < 300; index++) {
    db.run(
      `INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
       VALUES (?, ?, 'outbound', ?, '2026-01-01T10:00:00.000Z', ?)`,
      [creatorId, fan, 'x'.repeat(2000), `old-${index}`],
    );
  }
}
