import { expect, test, vi } from 'vitest';
import type { FanslySessionHealth, SyncRound } from '../../shared/desktop-bridge.ts';
import { type AppCreator, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { signIn } from '../../testing/fansly-site/sign-in.ts';
import { patient } from '../../testing/patient.ts';

test('in another creator’s account nothing is read and nothing is sent, until her own is back', async () => {
  const { site, service, creators, embed, window, platform } = await startAppOnFansly({ creators: 2 });
  const [ada, bea] = creators as [AppCreator, AppCreator];
  const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
  const chat = site.world.openChat(ada.fansly, sam);
  ada.fansly.earn('tip', sam, 50_000);
  bea.fansly.earn('tip', sam, 700);
  ada.fansly.addMedium({ filename: 'beach.jpg' });
  const session = platform.partition(bea.partition);
  await signIn(session, ada.fansly);

  await window.run(`void (window.heard = [], crmDesktop.onPurchaseAlert((sale) => heard.push(sale)))`);
  await window.run('crmDesktop.notifyAuthenticated()');
  const page = await embed(bea, `/messages/${chat.groupId}`);
  await window.run(`void document.querySelectorAll('dovra-page').forEach((page) =>
    page.addEventListener('page-message', ({ detail }) => heard.push(detail)))`);
  const troubles = async () =>
    (await window.run<{ sessions: FanslySessionHealth[] }>('crmDesktop.getFanslySessionHealth()')).sessions;
  await vi.waitFor(
    async () =>
      expect(await troubles()).toMatchObject([
        { creatorId: bea.id, status: 'wrong_account', account: { handle: '@creator1', owner: 'creator1' } },
      ]),
    patient,
  );

  const ask = <Answer>(call: string) => window.run<Answer>(`crmDesktop.${call}`);
  const target = `creatorId: ${bea.id}, partition: '${bea.partition}'`;
  const refused = { ok: false, reason: 'fansly_wrong_account' };
  const earnings = `getFanEarnings({ ${target}, platformFanId: '${sam.id}' })`;
  const staging = `stageFanslyComposer('${bea.partition}', { text: 'Hi', groupId: '${chat.groupId}' }, ${bea.id})`;
  expect(await ask(earnings)).toMatchObject(refused);
  expect(await ask(staging)).toMatchObject(refused);
  expect(await ask(`scanRevenueLab({ ${target} })`)).toMatchObject(refused);
  expect(await ask(`syncFanslyVault({ ${target} })`)).toMatchObject(refused);
  const sync = () =>
    vi.waitUntil(async () => {
      const round = await ask<SyncRound>(`requestCreatorSync(${bea.id})`);
      return round.busy ? null : round.results;
    }, patient);
  expect(await sync()).toMatchObject([refused]);
  site.sell({ creator: ada.fansly, fan: sam, cents: 1_500 }).everywhere();
  await page.run('new Promise((resolve) => setTimeout(resolve, 8_000))');
  expect(await window.run('heard')).toEqual([]);
  expect(site.log.fromApp()).toEqual([]);
  expect(chat.messages).toEqual([]);
  const stored = (table: string) =>
    service.db.value(`SELECT COUNT(*) FROM ${table} WHERE creator_id = ?`, [bea.id]);
  expect(['daily_stats', 'events', 'fans', 'messages', 'vault_items'].map(stored)).toEqual([0, 0, 0, 0, 0]);

  await signIn(session, bea.fansly);
  await page.load('https://fansly.com/messages');
  await vi.waitFor(async () => expect(await troubles()).toEqual([]), patient);
  await vi.waitFor(async () => expect(await window.run('heard.length')).toBeGreaterThan(0), patient);
  expect(await sync()).toMatchObject([{ ok: true }]);
  const income = 'SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ?';
  expect(service.db.value(income, [bea.id])).toBe(bea.fansly.earnings[0]!.totalNet / 10);
  expect(service.db.value('SELECT account_id FROM creators WHERE id = ?', [bea.id])).toBe(bea.fansly.id);
}, 240_000);

test('where the token tells nothing, her chats tell whose account it is; a fan’s name that an earlier build gave her goes', async () => {
  const earningsNews = ['New subscriber @creator2', 'Write to support@fansly.com'];
  const { site, service, creators, window, platform } = await startAppOnFansly({
    creators: [{ tokenTells: false, earningsNews }, { tokenTells: false }],
  });
  const [ada, bea] = creators as [AppCreator, AppCreator];
  const sam = site.world.addFan({ username: 'sam' });
  ada.fansly.earn('tip', sam, 50_000);
  bea.fansly.earn('tip', sam, 700);
  for (const { fansly } of [ada, bea]) {
    const chat = site.world.openChat(fansly, sam);
    site.world.write(chat, fansly, 'hey');
    // In the list of chats only the last message shows.
    site.world.write(chat, sam, 'hi');
  }
  await signIn(platform.partition(bea.partition), ada.fansly);
  await window.run('crmDesktop.notifyAuthenticated()');
  const sync = ({ id }: AppCreator) =>
    vi.waitUntil(async () => {
      const round = await window.run<SyncRound>(`crmDesktop.requestCreatorSync(${id})`);
      return round.busy ? null : round.results![0];
    }, patient);
  expect(await sync(bea)).toMatchObject({ ok: false, reason: 'fansly_wrong_account' });
  expect(await sync(ada)).toMatchObject({ ok: true });
  const income = () =>
    service.db.all('SELECT creator_id, total_cents FROM daily_stats WHERE total_cents <> 0 ORDER BY 1');
  const incomeOf = ({ id, fansly }: AppCreator) => ({
    creator_id: id,
    total_cents: fansly.earnings[0]!.totalNet / 10,
  });
  expect(income()).toEqual([incomeOf(ada)]);

  service.db.run("UPDATE creators SET handle = '@sam' WHERE id = ?", [bea.id]);
  service.db.run("INSERT INTO fans (creator_id, platform_fan_id, handle) VALUES (?, ?, '@sam')", [
    bea.id,
    sam.id,
  ]);
  await signIn(platform.partition(bea.partition), bea.fansly);
  expect(await sync(bea)).toMatchObject({ ok: true });
  expect(income()).toEqual([ada, bea].map(incomeOf));
  expect(service.db.all('SELECT handle, account_id FROM creators ORDER BY id')).toEqual(
    [ada, bea].map(({ fansly }) => ({ handle: `@${fansly.username}`, account_id: fansly.id })),
  );
}, 240_000);
