import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
afterAll(() => service.stop());

const minute = 60_000;
const at = (offset: number) => new Date(service.clock.millis() + offset).toISOString();
const sam = { platformFanId: '700100100', handle: 'sam' };

async function startCreator() {
  const creatorId = service.creator(owner.agencyId);
  const book = (sourceHash: string, amountCents: number, fan: object, type = 'purchase') =>
    service.shell.post('/api/internal/purchase', {
      creatorId,
      type,
      amountCents,
      sourceHash,
      createdAt: at(-60 * minute),
      rawText: 'K. bought my heart for $500 liked your post',
      fan,
    });
  const state = () => ({
    fans: service.db.all(
      'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE creator_id = ? ORDER BY id',
      [creatorId],
    ),
    ledger: service.db.value('SELECT SUM(amount_cents) FROM revenue_events WHERE creator_id = ?', [
      creatorId,
    ]),
    days: service.db.value('SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ?', [creatorId]),
  });
  return { creatorId, book, state };
}
const text = 'fansly-toast:1abc:2026-03-10T11:00';

test('what only a text told of goes when Fansly says that the fan has paid less, and nothing else ever does', async () => {
  const { creatorId, book, state } = await startCreator();
  await book(text, 50_000, sam);
  await book('fansly:700000000000000001', 1_500, sam);
  const tell = (paidCents?: number) =>
    service.shell.post('/api/internal/fan-tips', { creatorId, fan: sam, tips: [], paidCents });
  for (const paidCents of [undefined, 51_500]) {
    await tell(paidCents);
    expect(state()).toEqual({
      fans: [{ id: sam.platformFanId, cents: 51_500 }],
      ledger: 51_500,
      days: 51_500,
    });
  }
  for (const paidCents of [1_500, 0]) {
    await tell(paidCents);
    expect(state()).toEqual({ fans: [{ id: sam.platformFanId, cents: 1_500 }], ledger: 1_500, days: 1_500 });
  }
});

test('somebody whom only a text has made up goes with it', async () => {
  const { creatorId, book, state } = await startCreator();
  await book(text, 50_000, { platformFanId: 'handle:k.', handle: 'K.' });
  await book('fansly:700000000000000002', 1_500, sam);
  const { body } = await service.shell.post('/api/internal/unproven-sales', { creatorId });
  expect(body.sales).toEqual([
    {
      sourceHash: text,
      text: 'K. bought my heart for $500 liked your post',
      amountCents: 50_000,
      agoMs: 60 * minute,
    },
  ]);
  const hashes = [text, 'fansly:700000000000000002'];
  await service.shell.post('/api/internal/withdrawn-sales', { creatorId, hashes });
  expect(state()).toEqual({ fans: [{ id: sam.platformFanId, cents: 1_500 }], ledger: 1_500, days: 1_500 });
});
