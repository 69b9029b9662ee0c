import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createTestApp } from '../testing/test-app.ts';

const partition = 'persist:fansly-crm-a-creator-1';
const api = 'https://apiv3.fansly.com/api/v1/account';
const settled = () => new Promise((resolve) => setImmediate(resolve));

test('a burst of cookie changes is put on disk once, a second after the last', async () => {
  const { open, platform, clock } = createTestApp();
  const window = await open();
  window.embeds('https://fansly.com/home', partition);
  window.embeds('https://fansly.com/messages', partition);
  const session = platform.partition(partition);
  for (let change = 0; change < 10; change += 1) {
    session.emit('cookies-changed', {});
    clock.advance(50);
  }
  expect(session.flushCount).toBe(0);
  clock.advance(1_000);
  expect(session.flushCount).toBe(1);

  // A page that writes without a pause after a sign-in gets one all the same, within two seconds.
  for (let change = 0; change < 4; change += 1) {
    session.emit('cookies-changed', {});
    clock.advance(500);
  }
  expect(session.flushCount).toBe(2);
});

test('every session on disk is checkpointed at the start, every 90 s, and before the machine goes away', async () => {
  const { open, platform, clock, leavePartition, userData } = createTestApp();
  const good = leavePartition(`fansly-crm-${'long'.repeat(60)}`);
  const bad = leavePartition('fansly-crm-a-creator-2');
  bad.onFlush = () => Promise.reject(new Error('disk full'));
  await open();
  expect(good.flushCount).toBe(1);
  clock.advance(180_000);
  await settled();
  // The cache maintenance, which also flushes first, falls into this time.
  expect(good.flushCount).toBe(1 + 2 + 1);
  platform.emit('suspend', {});
  platform.emit('screen-lock', {});
  await settled();
  expect(good.flushCount).toBe(6);
  const log = readFileSync(join(userData, 'logs/sync.log'), 'utf8');
  for (const reason of ['startup', 'periodic', 'before-cache-maintenance', 'system-suspend', 'screen-lock']) {
    expect(log).toContain(`[session] Could not checkpoint Fansly profile (${reason}): disk full`);
  }
});

test("the headers that sign a creator's API requests reach that creator's pages, later ones too", async () => {
  const { open, platform, userData } = createTestApp();
  const window = await open();
  const first = window.embeds('https://fansly.com/home', partition);
  const other = window.embeds('https://fansly.com/home', 'persist:fansly-crm-a-creator-2');
  const session = platform.partition(partition);

  session.sendsRequest(api, { 'Fansly-Client-Id': '1', 'X-Bc': 'x' });
  session.sendsRequest('https://fansly.com/asset', { Authorization: 'page' });
  session.sendsRequest(api.replace('https', 'http'), { Authorization: 'clear' });
  expect(first?.sent).toEqual([]);

  session.sendsRequest(api, { Authorization: 'one', 'Fansly-Client-Id': '1', Accept: '*/*' });
  session.sendsRequest(api, { Authorization: 'two', 'X-Bc': 'x' });
  const second = window.embeds('https://fansly.com/messages', partition);
  const message = (payload: object) => ({ channel: 'dovra-fansly-api-headers', payload });
  expect(first?.sent).toEqual([
    message({ authorization: 'one', 'fansly-client-id': '1' }),
    message({ authorization: 'two', 'x-bc': 'x' }),
  ]);
  expect(second?.sent).toEqual([message({ authorization: 'two', 'x-bc': 'x' })]);
  expect(other?.sent).toEqual([]);
  expect(existsSync(join(userData, 'logs/sync.log'))).toBe(false);
});

test('the cache maintenance leaves the caches of pages on show alone', async () => {
  const { open, clock, leavePartition } = createTestApp();
  const shown = leavePartition('fansly-crm-a-creator-1');
  const idle = leavePartition('fansly-crm-a-creator-2');
  shown.cacheBytes = idle.cacheBytes = 300 * 1024 * 1024;
  const window = await open();
  window.embeds('https://fansly.com/home', shown.name);
  clock.advance(30_000);
  await settled();
  expect([shown.cacheBytes, idle.cacheBytes]).toEqual([300 * 1024 * 1024, 0]);
});

test('a sign-in for a new creator that was cut off is erased, whatever the agency is called', async () => {
  const { open, clock, leavePartition } = createTestApp();
  const id = '0b8f6a4e-2d51-4c3a-9f7e-5a1c2b3d4e5f';
  const names = [`fansly-crm-a-link-${id}`, 'fansly-crm-the-link-creator-2', 'fansly-crm-the-link-agency'];
  const partitions = names.map(leavePartition);
  await open();
  clock.advance(30_000);
  await settled();
  const erased = partitions.filter(({ cleared }) => cleared.flat().includes('cookies'));
  expect(erased).toEqual([partitions[0]]);
});
