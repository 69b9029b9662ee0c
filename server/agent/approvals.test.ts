/*
 * Checks that a draft is sent once although two machines can approve it, and that approvals close
 * together share uploads. Each test starts an agency whose drafts are already known to both
 * machines, slows down one cloud route, and then looks at the statuses or at the number of saves.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { type Machine, startAgency } from './testing/agency.ts';

// People at several machines, behind lines on which a save takes longer than anybody's patience.

const slow = { timeout: 60_000 };
const route = 'PUT /desktop-state';

/** Fans with a draft each that only a person may send, known to every machine. */
async function startWithDrafts(count: number) {
  // Always picks the middle, so the runs don't differ by chance here: 10 gives 5, and 7 gives 3.
  const agency = await startAgency((below) => Math.floor(below / 2));
  onTestFinished(() => agency.stop());
  const [ada, bo] = agency.machines as [Machine, Machine];
  const { creatorId } = ada;
  await ada.window.put('/api/agent/settings', { creatorId, mode: 'approval' });
  const fans = Array.from({ length: count }, (_, index) => String(400_000_000 + index));
  for (const fan of fans) agency.asks(fan, 'how was your day?');
  await agency.wait(20_000);
  await agency.readInbox(ada);
  const ids = [];
  for (const { id } of ada.service.db.all<{ id: number }>('SELECT id FROM fans ORDER BY id')) {
    ids.push((await ada.window.post('/api/agent/drafts', { creatorId, fanId: id })).body.draft.id as number);
  }
  for (const machine of [ada, bo, bo]) await agency.save(machine);
  await agency.wait(31_000);
  const knows = () => bo.service.db.value('SELECT COUNT(*) FROM ai_agent_drafts') === count;
  // The tests approve on bo's machine by the ids made on ada's, so they can't start before bo's
  // own database holds every draft.
  await vi.waitUntil(async () => (await bo.window.get('/api/creators')) && knows(), { timeout: 10_000 });
  const saves = () => agency.cloud.callsTo(route).length;
  // Saves made during the setup are subtracted later, so uploads counts only what the test itself
  // causes.
  const before = saves();
  const approve = ({ window }: Machine, id: number) => window.post(`/api/agent/drafts/${id}/prepare`);
  return { ...agency, ada, bo, ids, approve, uploads: () => saves() - before };
}

test(
  'of two people who approve the same draft at the same moment, however slow the line, one sends it',
  slow,
  async () => {
    const { ada, bo, ids, approve, cloud, during } = await startWithDrafts(1);
    cloud.always(route, { delayMs: 10_000 });
    const answers = await during(Promise.all([approve(ada, ids[0]!), approve(bo, ids[0]!)]));
    // Sorted because either of the two may win; what matters is one 200 and one 409.
    expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  },
);

test(
  'who approves a draft while a colleague’s approval is being downloaded doesn’t send it too',
  slow,
  async () => {
    const { ada, bo, ids, approve, cloud, during, wait } = await startWithDrafts(1);
    expect((await during(approve(ada, ids[0]!))).status).toBe(200);
    // The download takes 10 seconds and bo approves after 5, so the approval is meant to fall in
    // the middle of it.
    cloud.always('GET /desktop-state', { delayMs: 10_000 });
    await bo.window.post('/api/scripts', { title: 'New', body: 'Hi', category: 'All' });
    await wait(5000);
    expect((await during(approve(bo, ids[0]!))).status).toBe(409);
  },
);

test('five approvals within moments share two uploads', slow, async () => {
  const { ada, ids, approve, cloud, uploads, during, sleep } = await startWithDrafts(5);
  cloud.always(route, { delayMs: 5000 });
  const answers = await during(
    Promise.all(
      ids.map(async (id, index) => {
        // The approvals start at 0, 500, 1000, 1500 and 2000 ms, while a single upload takes 5000.
        await sleep(index * 500);
        return approve(ada, id);
      }),
    ),
  );
  expect(answers.map(({ status, body }) => [status, body.action?.onlyLook])).toEqual(
    ids.map(() => [200, false]),
  );
  // The first approval starts an upload, and the other four arrive while it is under way and go
  // together in the next one.
  expect(uploads()).toBe(2);
});
