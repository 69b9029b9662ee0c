/*
 * Checks against a running test service that sales are counted for the right script when price,
 * text and fan are the same for all. `startChat` sets up a creator with three scripts and hands
 * back functions that each send one report, so a test decides what is told and in which order. The
 * outcome is then read from the counts in the `scripts` table. Both tests share one service and
 * its clock.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
// `service` is read only when the hook runs; at load time it isn't set yet.
afterAll(() => service.stop());

const second = 1_000;
const lark = { platformFanId: '700100100', handle: 'lark7', displayName: 'Lark' };
/**
 * Eighteen digits are more than a JavaScript number holds exactly, so such numbers stay text. The
 * index must be a single digit to keep the length.
 */
const copyOf = (index: number) => `80000000000000000${index}`;
const messageId = (index: number) => `90000000000000000${index}`;

/** Three scripts of one price, sent to one fan within seconds. The second and the third sell the same file. */
async function startChat() {
  const creatorId = service.creator(owner.agencyId);
  const start = service.clock.millis();
  const iso = (afterMs: number) => new Date(start + afterMs).toISOString();
  const files = ['100000000000000001', '100000000000000002', '100000000000000002'];
  const scripts: number[] = [];
  for (const [index, file] of files.entries()) {
    const { body } = await owner.post('/api/scripts', {
      creatorId,
      title: `Lake ${index}`,
      body: 'Look at this',
      price_cents: 2_500,
      media_items: [],
    });
    service.db.run(
      `INSERT INTO vault_items (creator_id, title, category, media_id, account_media_id, fansly_media_id)
       VALUES (?, 'Lake', 'All', ?, ?, ?)`,
      [creatorId, file, `3${file}`, `3${file}`],
    );
    scripts.push(body.id);
  }
  // An empty `attachmentIds` stands for a use whose copy number wasn't noted.
  const use = (index: number, attachmentIds = [copyOf(index)]) =>
    owner.post(`/api/scripts/${scripts[index]}/use`, {
      creatorId,
      ...lark,
      attachmentIds,
      mediaItems: [{ account_media_id: `3${files[index]}`, role: 'paid' }],
    });
  const message = (index: number) =>
    owner.post('/api/messages/bulk', {
      creatorId,
      fan: lark,
      messages: [
        {
          direction: 'outbound',
          body: 'Look at this',
          createdAt: iso(index * second),
          sourceHash: `fansly-message:1:${messageId(index)}`,
          attachmentIds: [copyOf(index)],
        },
      ],
    });
  // Sales run against the order of sending: script 0 is bought after 20 seconds, script 2 after
  // 18. Going by time alone would mix them up.
  const live = (index: number, more = {}) =>
    service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 2_500,
      sourceHash: `fansly:70000000000000000${index}`,
      createdAt: iso((20 - index) * second),
      fanslyMediaId: copyOf(index),
      fan: lark,
      ...more,
    });
  // The same sale as `live` tells, under another hash and at the time of its message. It must not
  // count twice.
  const read = (index: number) =>
    service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 2_500,
      sourceHash: `fansly-ppv:${messageId(index)}:${copyOf(index)}`,
      createdAt: iso(index * second),
      fanslyMediaId: copyOf(index),
      mediaItems: [{ accountMediaId: copyOf(index), mediaId: files[index] }],
      suppressNotification: true,
      fan: lark,
    });
  const state = () =>
    scripts.map((id) =>
      service.db.get('SELECT use_count, sale_count, revenue_cents FROM scripts WHERE id = ?', [id]),
    );
  return { creatorId, files, use, message, live, read, state };
}
const sold = { use_count: 1, sale_count: 1, revenue_cents: 2_500 };
const unsold = { use_count: 1, sale_count: 0, revenue_cents: 0 };

test('of equally priced scripts each gets its own sales, in whatever order offers, messages and sales are told', async () => {
  let state = 7;
  // A fixed seed gives the same shuffles on every run, so a failing round can be repeated. The
  // products stay far below 2^53 and are exact.
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  for (let round = 0; round < 40; round++) {
    const chat = await startChat();
    // Forty rounds give each of the five cases eight different orders.
    const sales = [[0], [1], [2], [0, 2], [1, 2]][round % 5]!;
    // These are functions, not requests: nothing is sent until the loop below awaits them one by
    // one in shuffled order.
    const reports = [0, 1, 2]
      .flatMap((index) => [
        () => chat.use(index),
        () => chat.message(index),
        ...(sales.includes(index) ? [() => chat.live(index), () => chat.read(index)] : []),
      ])
      .map((report) => ({ report, at: random() }))
      .sort((a, b) => a.at - b.at);
    for (const { report } of reports) expect((await report()).status).toBe(200);
    const expected = [0, 1, 2].map((index) => (sales.includes(index) ? sold : unsold));
    // The round is on both sides only so that a failure names it.
    expect({ round, scripts: chat.state() }).toEqual({ round, scripts: expected });
    service.clock.advance(60 * second);
  }
});

test('a copy whose number nobody has kept is known by the medium that it was made from', async () => {
  const { use, message, live, state, files } = await startChat();
  for (const index of [0, 1]) {
    await use(index, []);
    await message(index);
  }
  // The messages carried copy numbers too, so they are cleared from the offers; only the file can
  // now tell the two apart.
  service.db.run(`UPDATE ppv_offers SET attachment_ids = '[]'`);
  const { body } = await live(0, { mediaItems: [{ accountMediaId: copyOf(0), mediaId: files[0] }] });
  expect(body.ppvAttribution).toMatchObject({ confidence: 'exact', reason: 'media' });
  // The third script was never used, so it is left out.
  expect(state().slice(0, 2)).toEqual([sold, unsold]);
});
