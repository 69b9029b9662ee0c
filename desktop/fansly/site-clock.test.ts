import { expect, test } from 'vitest';
import type { FakePage } from '../platform/testing/fake-platform.ts';
import { createTestApp } from '../testing/test-app.ts';

test('the service and the pages hear how far Fansly’s clock is ahead, and no answer from a store misleads them', async () => {
  const told: number[] = [];
  const app = createTestApp({
    service(url, { body }) {
      if (url.pathname !== '/api/internal/fansly-clock') return new Response(null, { status: 404 });
      told.push((JSON.parse(body as string) as { aheadMs: number }).aheadMs);
      return Response.json({ ok: true });
    },
  });
  const window = await app.open();
  const page = window.embeds('https://fansly.com/home', 'persist:fansly-crm-a-creator-7') as FakePage;
  const answers = async (clockAheadMs: number) => {
    const url = 'https://apiv3.fansly.com/api/v1/account';
    const response = { url, status: 200, mimeType: '', contentType: '', resourceType: 'XHR', clockAheadMs };
    for (const observer of page.observers) observer.wants(response);
    await app.clock.pass(10);
    return page.sent.findLast(({ channel }) => channel === 'dovra-fansly-clock')!.payload;
  };
  expect(await answers(-90_000)).toBe(-90_000);
  expect(await answers(-91_500)).toBe(-90_000);
  expect(await answers(-600_000)).toBe(-90_000);
  expect(await answers(-90_800)).toBe(-90_000);
  expect(told).toEqual([-90_000]);

  // Somebody has set the computer's clock.
  await answers(500);
  expect(await answers(-200)).toBe(-200);
  expect(told).toEqual([-90_000, -200]);

  // The service may have started anew.
  await app.clock.pass(60_000);
  await answers(0);
  expect(told).toEqual([-90_000, -200, -200]);
});
