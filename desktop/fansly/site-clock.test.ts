/*
 * Hands made-up answers straight to the network observers of an embedded page, then compares the
 * offset last sent to that page and those posted to the service. The steps share one app and must
 * keep their order, since an offset is judged against the one held before.
 */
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
  // A page that loads may get many answers from a store before the first one of Fansly itself.
  expect(await answers(-600_000)).toBe(-600_000);
  expect(await answers(-90_000)).toBe(-90_000);
  expect(await answers(-91_500)).toBe(-90_000);
  // Stored times lag further as time passes: -606000 and then -612000 each lie more than 3 seconds
  // from the doubtful one before, so the wait of 10 seconds starts anew and -90000 stays.
  for (const age of [0, 10, 6_000, 12_000]) {
    await app.clock.pass(age);
    expect(await answers(-600_000 - age)).toBe(-90_000);
  }
  expect(await answers(-90_800)).toBe(-90_000);
  expect(told).toEqual([-600_000, -90_000]);

  // Somebody has set the computer's clock, back and forward again.
  expect(await answers(500)).toBe(500);
  expect(await answers(-70_000)).toBe(500);
  // After 11 seconds -70200 is still within 3 seconds of the doubtful -70000, so it is taken.
  await app.clock.pass(11_000);
  expect(await answers(-70_200)).toBe(-70_200);
  expect(told).toEqual([-600_000, -90_000, 500, -70_200]);

  // The service may have started anew.
  await app.clock.pass(60_000);
  // More than 30 seconds after the last post the offset is posted again: the held -70200, not the
  // measured -70000.
  await answers(-70_000);
  expect(told.slice(3)).toEqual([-70_200, -70_200]);
});
