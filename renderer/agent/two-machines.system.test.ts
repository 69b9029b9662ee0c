import { expect, onTestFinished, test, vi } from 'vitest';
import type { FanslyPageScript } from '../../desktop/fansly/pages.ts';
import type { Page } from '../../desktop/platform/platform.ts';
import { createRealApp } from '../../desktop/testing/real-app.ts';
import bridge from '../../page-bridge/main.ts?script';
import { cloudOnly, sessionCookie } from '../../server/testing/cloud-service.ts';
import { startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { fakeClock } from '../../testing/fake-clock.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { caller, internalToken, startTestService } from '../../server/testing/test-service.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import { signIn } from '../../testing/fansly-site/sign-in.ts';
import { startFanslySite } from '../../testing/fansly-site/site.ts';
import { patient } from '../../testing/patient.ts';

// Two people's machines, each with its own service, shell and signed-in Fansly page, work for one creator by themselves.

const script: FanslyPageScript = { source: bridge, address: 'file:///page-bridge' };
const longAgo = 120_000;
const inTwoMinutes = { timeout: 120_000, interval: 500 };
/** A busy computer may need another round of the window or two. */
const onceTheOtherIsLost = { timeout: 180_000, interval: 500 };

interface Machine {
  window: Page;
  creatorId: number;
  /** What would have been saved isn't any more. */
  lose: () => Promise<void>;
}

async function startAgency() {
  const cloud = await startCloudStandIn();
  onTestFinished(() => cloud.stop());
  const site = await startFanslySite();
  onTestFinished(() => site.close());
  const fansly = site.world.addCreator({ username: 'creator1' });
  const media = ['lake.jpg', 'boat.jpg'].map((filename) => fansly.addMedium({ filename }));
  let answers = 0;

  async function startMachine(email: string): Promise<Machine> {
    cloud.account({ email, agency: 'North' });
    const clock = fakeClock(new Date().toISOString());
    const timer = setInterval(() => clock.set(new Date().toISOString()), 20);
    let isLost = false;
    const env = {
      ...cloud.env,
      ...cloudOnly,
      DOVRA_AGENT_PILOT_HANDLE: 'creator1',
      DOVRA_FANSLY_AUTOMATION_APPROVED: '1',
    };
    const service = await startTestService({
      clock,
      env,
      http: async (url, request) => {
        if (isLost) throw new TypeError('no network');
        if (!(url as string).endsWith('/agent/draft')) return site.fetch(url, request);
        const letters = String.fromCharCode(97 + (answers % 26), 97 + ((answers++ * 7) % 26));
        const { messages } = JSON.parse(request!.body as string) as { messages: { body: string }[] };
        const action = messages.some(({ body }) => body.includes('video')) ? 'offer' : 'reply';
        const draft = { body: `missed you ${letters}`, action, confidence: 0.95, riskLevel: 'low' };
        return Response.json({ draft });
      },
    });
    const { app, platform } = createRealApp({
      userData: temporaryFolder(),
      sites: { appUrl: service.baseUrl, site: fanslySite },
      script,
      internalToken,
      localSites: site.localSites,
      env,
      http: site.fetch,
    });
    await app.start([]);
    const window = platform.pages().find(({ kind }) => kind === 'window')!;
    let isOver = false;
    const end = async () => {
      if (isOver) return;
      isOver = true;
      await app.quit();
      await service.stop();
      clearInterval(timer);
    };
    onTestFinished(end);

    const account = { email, password: 'correct horse battery' };
    const login = await service.stranger.post('/api/auth/login', account);
    const token = sessionCookie(login.headers);
    const owner = caller(service.baseUrl, { cookie: `crm_session=${token}` });
    let creatorId = (await owner.get('/api/creators')).body[0]?.id;
    if (!creatorId) {
      await owner.post('/api/creators', { handle: 'creator1', displayName: 'Ada' });
      creatorId = (await owner.get('/api/creators')).body[0].id;
      for (const { id, mediaId } of media) {
        const item = { account_media_id: id, media_id: mediaId, role: 'paid' };
        const vaultItem = service.db.run(
          `INSERT INTO vault_items (creator_id, title, category, account_media_id, media_id)
           VALUES (?, 'Lake', 'All', ?, ?)`,
          [creatorId, id, mediaId],
        ).id;
        service.db.run(
          `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, media_json)
           VALUES (?, ?, 'Lake', 'All', '', 2500, ?)`,
          [login.body.agency.id, creatorId, JSON.stringify([{ ...item, vault_item_id: vaultItem }])],
        );
      }
      const hours = { quietHoursStart: '00:00', quietHoursEnd: '00:00' };
      await owner.put('/api/agent/settings', { creatorId, mode: 'auto', ...hours });
      await service.shell.post('/api/cloud/sync', { agencyId: login.body.agency.id });
    }
    const namespace = service.db.value<string>('SELECT session_namespace FROM agencies WHERE id = ?', [
      login.body.agency.id,
    ]);
    const partition = `persist:fansly-crm-${namespace}-creator-${creatorId}`;
    await signIn(platform.partition(partition), fansly);
    const hasLoaded = `location.href.startsWith('${service.baseUrl}') && document.readyState === 'complete'`;
    await vi.waitUntil(() => window.run<boolean>(hasLoaded), patient);
    await window.run(`void (document.cookie = 'crm_session=${token}; path=/')`);
    await window.load(service.baseUrl);
    await window.run(`{
      const page = document.createElement('dovra-page');
      page.setAttribute('partition', '${partition}');
      page.setAttribute('src', '${fanslySite.webOrigin}/home');
      page.style.cssText = 'position: fixed; inset: 60px 40px 40px';
      document.body.append(page);
    }`);
    return {
      window,
      creatorId,
      lose: () => {
        isLost = true;
        return end();
      },
    };
  }

  const machines = [await startMachine('ada@example.com'), await startMachine('bo@example.com')] as const;
  return {
    machines,
    offers: () => (cloud.workspace('north').state as { ppvOffers: unknown[] }).ppvOffers.length,
    fanWrites: (name: string, text = 'how was your day?') => {
      const fan = site.world.addFan({ username: name.toLowerCase(), displayName: name });
      const chat = site.world.openChat(fansly, fan, { unread: 1 });
      site.world.write(chat, fan, text, { at: Date.now() - longAgo });
      const answers = () => chat.messages.filter(({ senderId }) => senderId === fansly.id).length;
      const buy = () =>
        site.sell({ creator: fansly, fan, cents: 2500, message: chat.messages.at(-1)! }).unlock();
      return Object.assign(answers, { buy });
    },
    /** Both begin a round of their work at the same moment. */
    look: () =>
      Promise.all(machines.map(({ window }) => window.run(`window.dispatchEvent(new Event('focus'))`))),
  };
}

test('each fan gets one answer from two machines, and the second one goes on alone', async () => {
  const { machines, fanWrites, look, offers } = await startAgency();
  const first = ['Sam', 'Kim', 'Jo', 'Robin'].map((name) => fanWrites(name));
  const buyer = fanWrites('Max', 'can i buy a video?');
  await look();
  await vi.waitFor(() => expect(first.map((answers) => answers())).toEqual([1, 1, 1, 1]), inTwoMinutes);
  await vi.waitFor(() => expect([buyer(), offers()]).toEqual([1, 1]), inTwoMinutes);
  buyer.buy();
  // Both hear of the sale and follow it up at once.
  await Promise.all(
    machines.map(({ window, creatorId }) =>
      window.run(`crmDesktop.scanRevenueLab({ creatorId: ${creatorId}, groupLimit: 25 })`),
    ),
  );
  await vi.waitFor(() => expect([buyer(), offers()]).toEqual([2, 2]), inTwoMinutes);
  const later = ['Alex', 'Charlie'].map((name) => fanWrites(name));
  await machines[0].lose();
  await vi.waitFor(() => expect(later.map((answers) => answers())).toEqual([1, 1]), onceTheOtherIsLost);
  expect([...first, buyer].map((answers) => answers())).toEqual([1, 1, 1, 1, 2]);
}, 400_000);
