import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from './stand-in.ts';

let cloud: CloudStandIn;
beforeEach(async () => void (cloud = await startCloudStandIn()));
afterEach(() => cloud.stop());

test('a line carries as much as it can, breaks and stands still', async () => {
  const line = await cloud.line({ up: 4_000_000 });
  const send = (bytes: number, patienceMs = 10_000) =>
    fetch(`${line.env.DOVRA_EMAIL_API_URL}/emails`, {
      method: 'POST',
      body: JSON.stringify('x'.repeat(bytes)),
      signal: AbortSignal.timeout(patienceMs),
    });
  const start = performance.now();
  expect((await send(2_000_000)).status).toBe(200);
  // At 4,000,000 bytes a second, 2,000,000 take about 500 ms; the rest is leeway.
  expect(performance.now() - start).toBeGreaterThan(450);
  expect(line.carried.up).toBeGreaterThan(2_000_000);

  line.halt();
  await expect(send(10, 200)).rejects.toThrow('timeout');
  // Mending only lets new connections in, so without this the last request would still wait at the
  // standstill.
  line.release();
  line.cut();
  await expect(send(10)).rejects.toThrow('fetch failed');
  line.mend();
  expect((await send(10)).status).toBe(200);
});
