import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { FakePage } from '../platform/testing/fake-platform.ts';
import { doesJob, type JobFields } from '../testing/page-jobs.ts';
import { createTestApp } from '../testing/test-app.ts';

const creators = [
  { id: 1, handle: ' @Star ', platform_creator_id: '1' },
  { id: 2, handle: 'other', platform_creator_id: '2' },
].map((creator) => ({ ...creator, agency_id: 1, display_name: null, agency_session_namespace: 'a' }));

async function startAgent(messages: () => Response = () => Response.json({ imported: 3, needsReply: 1 })) {
  const posted: JobFields[] = [];
  const app = createTestApp({
    env: { DOVRA_AGENT_PILOT_HANDLE: 'star' },
    creators,
    service: (_url, { body }) => {
      posted.push(JSON.parse(body as string) as JobFields);
      return messages();
    },
  });
  const window = await app.open();
  await app.clock.pass(0);
  const [pilot, other] = [1, 2].map((id) =>
    window.embeds('https://fansly.com/home', `persist:fansly-crm-a-creator-${id}`)!,
  );
  const log = () => readFileSync(join(app.userData, 'logs/sync.log'), 'utf8');
  return { ...app, window, pilot: pilot!, other: other!, posted, log };
}

const scan = {
  ok: true,
  conversations: [{ groupId: '5' }],
  groupsChecked: 4,
  inboxRowsRead: 9,
  durationMs: 7,
};

test('the agent reads and sends for the pilot creator alone', async () => {
  const { window, other, log } = await startAgent();
  for (const channel of ['fansly:ondi-sync', 'fansly:ondi-send']) {
    expect(await window.page.asks(channel, { creatorId: 2 })).toEqual({
      ok: false,
      reason: 'ondi_creator_not_allowed',
    });
    expect(await window.page.asks(channel, { creatorId: 'x' })).toEqual({
      ok: false,
      reason: 'invalid_creator',
    });
  }
  expect(other.sent).toEqual([]);
  expect(log()).toContain('[ondi-security] Blocked Ondi delivery for creator 2, who');
});

test('the recent chats go to the service, and its counts to the window', async () => {
  const { window, pilot, posted } = await startAgent();
  doesJob(pilot, 'ondi-sync', (fields) => ({ ...scan, scannedAt: JSON.stringify(fields) }));
  expect(await window.page.asks('fansly:ondi-sync', { creatorId: 1, force: true, groupLimit: 500 })).toEqual({
    ok: true,
    imported: 3,
    needsReply: 1,
    groupsChecked: 4,
    inboxRowsRead: 9,
    durationMs: 7,
  });
  expect(posted).toEqual([
    { creatorId: 1, conversations: scan.conversations, scannedAt: '{"force":true,"groupLimit":100}' },
  ]);
});

test('a refusal of the service, and a page that is signed out, reach the window as they are', async () => {
  const { window, pilot, platform, clock } = await startAgent(() => new Response('broken', { status: 500 }));
  doesJob(pilot, 'ondi-sync', () => scan);
  const sync = () => window.page.asks('fansly:ondi-sync', { creatorId: 1 });
  expect(await sync()).toEqual({ ok: false, reason: 'ondi sync HTTP 500' });

  const signedOut = { ok: false, reason: 'fansly_session_not_authenticated' };
  doesJob(pilot, 'ondi-send', () => signedOut);
  expect(await window.page.asks('fansly:ondi-send', { creatorId: 1 })).toEqual(signedOut);

  // The user hears of it when the sync couldn't renew the sign-in either, and of the other creator by the next round.
  expect(platform.desktop.notices).toEqual([]);
  platform.on('page-created', ({ page }) => {
    page.on('load-finished', () => (page as FakePage).navigate('https://fansly.com/login'));
  });
  await clock.pass(30_000);
  expect(platform.desktop.notices).toMatchObject(
    ['@Star', 'other'].map((name) => ({ title: expect.stringContaining(name) as string })),
  );
  expect(await window.page.asks('fansly:session-health')).toMatchObject({
    sessions: [1, 2].map((creatorId) => ({ creatorId, source: 'background_sync' })),
  });
});

test('a send carries two media and a preview, and says what became of it', async () => {
  const { window, pilot, log } = await startAgent();
  const sent: JobFields[] = [];
  doesJob(pilot, 'ondi-send', (fields) => {
    sent.push(fields);
    return { ok: true, messageId: '9' };
  });
  const item = (role: string, id: number) => ({ role, id });
  const mediaItems = [
    item('preview', 1),
    item('paid', 2),
    item('preview', 3),
    item('paid', 4),
    item('paid', 5),
  ];
  const fields = {
    groupId: '5',
    platformFanId: '6',
    text: 'hi',
    action: 'offer',
    priceCents: -1,
    draftId: 7,
    triggerKind: 'inbound',
    readMessages: ['8'],
    orderedAt: '',
    silentSince: '',
    sendBefore: '',
    onlyLook: false,
  };
  expect(await window.page.asks('fansly:ondi-send', { creatorId: 1, ...fields, mediaItems })).toEqual({
    ok: true,
    messageId: '9',
  });
  expect(sent).toEqual([
    { ...fields, priceCents: 0, mediaItems: [mediaItems[1], mediaItems[3], mediaItems[0]] },
  ]);
  expect(log()).toMatch(/Ondi manual send completed for creator 1 after \d+ms/);
});

test('while the agent answers unattended the computer stays awake', async () => {
  const { window, platform, app } = await startAgent();
  const set = (enabled: unknown) => window.page.asks('ondi:background-runtime', enabled);
  expect(await set('true')).toEqual({ ok: true, enabled: false, blockingIdleSleep: false });
  await set(true);
  expect(await set(true)).toEqual({ ok: true, enabled: true, blockingIdleSleep: true });
  expect(platform.desktop.sleepBlockers).toBe(1);
  expect(platform.desktop.loginChanges).toEqual([]);
  await app.quit();
  expect(platform.desktop.sleepBlockers).toBe(0);
});
