/*
 * Runs a whole test service on a fake computer clock that is 150 s fast, right or 150 s slow
 * against Fansly's. The shell first reports the difference, then a script is used and a purchase
 * comes ten seconds later. The offer must be stored in Fansly's time and still take the purchase.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { startTestService } from '../../testing/test-service.ts';

const second = 1_000;
const noon = Date.parse('2026-03-10T12:00:00.000Z');

test.each([
  ['150 s fast', 150],
  ['right', 0],
  ['150 s slow', -150],
])(
  'a sale joins its offer, and a message has its true age, on a computer whose clock is %s',
  async (_name, fast) => {
    const clock = fakeClock(new Date(noon + fast * second).toISOString());
    const service = await startTestService({ clock });
    const owner = service.owner();
    const creatorId = service.creator(owner.agencyId);
    expect(await service.shell.post('/api/internal/fansly-clock', { aheadMs: 'soon' })).toMatchObject({
      status: 400,
    });
    // The sign is turned round, as this tells how far Fansly is ahead of the computer.
    // Uncorrected, a clock 150 s fast would date the offer 140 s after its purchase, beyond the
    // minute of slack in offer-match.ts.
    await service.shell.post('/api/internal/fansly-clock', { aheadMs: -fast * second });
    const onFansly = (afterMs: number) => new Date(noon + afterMs).toISOString();

    const fan = { platformFanId: '700100100', handle: 'sam' };
    const { body: script } = await owner.post('/api/scripts', {
      creatorId,
      title: 'Lake',
      body: 'The lake?',
      price_cents: 2_500,
    });
    await owner.post(`/api/scripts/${script.id}/use`, { creatorId, ...fan });
    await owner.post('/api/messages/bulk', {
      creatorId,
      fan,
      messages: [{ direction: 'outbound', body: 'The lake?', sourceHash: 'fansly-message:1:1' }],
    });
    clock.advance(10 * second);
    const { body } = await service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 2_500,
      sourceHash: 'fansly:700000000000000001',
      createdAt: onFansly(10 * second),
      fan,
    });
    // The purchase names no medium, so only the equal price of 2500 can join the two.
    expect(body.ppvAttribution).toMatchObject({ confidence: 'medium' });
    expect(service.db.all('SELECT created_at, sent_at FROM ppv_offers')).toEqual([
      { created_at: onFansly(0), sent_at: onFansly(0) },
    ]);
    await service.stop();
  },
);
