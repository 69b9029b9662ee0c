import { expect, test } from 'vitest';
import { startTestService } from '../../testing/test-service.ts';

test('what Fansly’s ledger tells of a fan is their spend, with later sales alone on top', async () => {
  const service = await startTestService();
  const owner = service.owner();
  const creatorId = service.creator(owner.agencyId);
  const fan = { platformFanId: '700100200', handle: 'lark' };
  const buy = (sourceHash: string, createdAt: string) =>
    service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 1_500,
      sourceHash: `fansly-ppv:${sourceHash}`,
      createdAt,
      fan,
    });
  const spent = async () => {
    const { topFans, smartLists } = (await owner.get('/api/dashboard')).body;
    const { totals } = (await owner.get(`/api/fan-context?creatorId=${creatorId}&platformFanId=700100200`))
      .body;
    expect(smartLists.whales.map((row: any) => row.total_spend_cents)).toEqual([
      topFans[0].total_spend_cents,
    ]);
    expect(totals.totalCents).toBe(topFans[0].total_spend_cents);
    return totals.totalCents;
  };
  await buy('first', '2026-03-09T10:00:00.000Z');
  const told = { creatorId, fan, tips: [], spentCents: 90_000 };
  expect((await service.shell.post('/api/internal/fan-tips', told)).status).toBe(200);
  expect(await spent()).toBe(90_000);
  // An old sale that is found in the chat only now is in the total already.
  await buy('found later', '2026-03-01T10:00:00.000Z');
  expect(await spent()).toBe(90_000);
  service.clock.advance(3_600_000);
  await buy('new', service.clock.now());
  expect(await spent()).toBe(91_500);
  await service.shell.post('/api/internal/fan-tips', { ...told, spentCents: 91_500 });
  expect(await spent()).toBe(91_500);
  await service.stop();
});
