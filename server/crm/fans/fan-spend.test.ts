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
  const tell = (cents: number, until: string) =>
    service.shell.post('/api/internal/fan-tips', { creatorId, fan, tips: [], spent: { cents, until } });
  // This computer's clock is fast, as a sale a minute later shows.
  const until = new Date(service.clock.millis() - 150_000).toISOString();
  expect((await tell(90_000, until)).status).toBe(200);
  expect(await spent()).toBe(90_000);
  // An old sale that is found in the chat only now is in the total already.
  await buy('found later', '2026-03-01T10:00:00.000Z');
  expect(await spent()).toBe(90_000);
  const later = new Date(Date.parse(until) + 60_000).toISOString();
  await buy('new', later);
  expect(await spent()).toBe(91_500);
  // The panel may show, and tell, what it has read before the sale.
  await tell(90_000, until);
  expect(await spent()).toBe(91_500);
  await tell(91_600, later);
  expect(await spent()).toBe(91_600);
  await service.stop();
});
