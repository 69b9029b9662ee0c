/*
 * Drives the window of a running app against a simulated Fansly site, and checks that work is done
 * in the page of the creator it names, or not at all. Requests go through the window's crmDesktop
 * functions, while sent messages are read from the site's own chats, so one counts only when it
 * has arrived there.
 */
import { expect, test, vi } from 'vitest';
import { startAppOnFansly } from '../testing/fansly-site/app.ts';
import { patient } from '../testing/patient.ts';

test('the window has messages sent in the page of the right creator, or in none', async () => {
  const { site, window, creators, embed } = await startAppOnFansly({
    creators: 2,
    env: { DOVRA_AGENT_PILOT_HANDLE: 'creator1' },
  });
  const [ada, eve] = creators;
  const chats = creators.map(({ fansly }) =>
    site.world.openChat(fansly, site.world.addFan({ username: `fan-of-${fansly.username}` })),
  );
  // The arguments travel as a JSON array that the page spreads: ask('f', 1, 'a') runs
  // crmDesktop.f(...[1,"a"]). Only what survives JSON can be passed.
  const ask = <Answer>(call: string, ...args: unknown[]) =>
    window.run<Answer>(`crmDesktop.${call}(...${JSON.stringify(args)})`);
  const said = () => chats.map(({ messages }) => messages.map(({ content }) => content));

  const page = await embed(ada!, `/messages/${chats[0]!.groupId}`);
  await vi.waitFor(
    async () => expect(await page.run('document.body.innerText')).toContain('@fan-of'),
    patient,
  );
  const staged = { text: 'Hi there', stageMode: 'quick' };
  // Only Ada's page is open, and it must not stand in for Eve's.
  expect(await ask('stageFanslyComposer', eve!.partition, staged, eve!.id)).toEqual({
    ok: false,
    reason: 'no_webview',
  });
  expect(await ask('stageFanslyComposer', ada!.partition, staged, ada!.id)).toMatchObject({ ok: true });
  await vi.waitFor(() => expect(said()).toEqual([['Hi there'], []]), patient);

  const reply = (creator: number, index: number) => ({
    creatorId: creator,
    groupId: chats[index]!.groupId,
    platformFanId: chats[index]!.fan.id,
    text: 'From the agent',
    action: 'reply',
  });
  // Asked again until it succeeds. The last check of the chats would show a second reply if an
  // earlier try had sent one after all.
  await vi.waitFor(
    async () => expect(await ask('sendOndiAction', reply(ada!.id, 0))).toMatchObject({ ok: true }),
    patient,
  );
  // The pilot handle given at the start names creator1, so the agent may not write for the second
  // creator.
  expect(await ask('sendOndiAction', reply(eve!.id, 1))).toEqual({
    ok: false,
    reason: 'ondi_creator_not_allowed',
  });
  expect(said()).toEqual([['Hi there', 'From the agent'], []]);
});

test("the vault is read without the creator's page being open, in a page that nobody sees", async () => {
  const { window, creators, platform } = await startAppOnFansly();
  const [{ fansly, partition }] = creators as [(typeof creators)[0]];
  for (let count = 0; count < 60; count += 1) fansly.addMedium();
  const vault = await window.run<{ items: unknown[] }>(
    `crmDesktop.syncFanslyVault({ partition: ${JSON.stringify(partition)} })`,
  );
  expect(vault).toMatchObject({ ok: true, reason: null });
  expect(vault.items).toHaveLength(60);
  // The page that did the reading must be gone again, leaving just the window.
  expect(platform.pages().map(({ kind }) => kind)).toEqual(['window']);
});
