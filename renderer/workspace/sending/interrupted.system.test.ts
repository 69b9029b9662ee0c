/*
 * Sends scripts from the app's window to a simulated Fansly site and compares three things: what
 * the user reads, which messages the site's chats hold and what the service has booked. The first
 * test interrupts a send at a chosen request, in seven ways. The second opens a chat that the site
 * is slow to draw. Scripts are written straight into the database, and the rest goes through
 * clicks in the window and in the embedded page.
 */
import { expect, test, vi } from 'vitest';
import type { ChromiumPage } from '../../../desktop/platform/chromium/page.ts';
import type { Page } from '../../../desktop/platform/platform.ts';
import { startAppOnFansly } from '../../../testing/fansly-site/app.ts';
import { patient } from '../../../testing/patient.ts';
import { personAt } from '../../../testing/person.ts';

/** What comes in between, while which request runs, and whether the fan gets the message all the same. */
const cases = [
  ['Reload', 'before anything has left', '/account/media', 0],
  ['Reload', 'while the message is on its way', '/message', 1],
  ['a crash', 'while the message is on its way', '/message', 1],
  ['another chat', 'before anything has left', '/account/media', 1],
  ['another creator', 'before anything has left', '/account/media', 1],
  ['a hidden creator', 'while the message is on its way', '/message', 1],
  ['a closed window', 'before anything has left', '/account/media', 1],
] as const;

// All cases share one app and run in their order, so each has two fans of its own. Kim is to get
// the message; Sam's chat is opened after the interruption, as the wrong place where it could
// land. Closing the window comes last, as nothing can be clicked after it.
test('whatever interrupts a send, its fan gets one message or none, nobody else any, and the books agree', async () => {
  const app = await startAppOnFansly({ creators: 2, screens: true });
  const { site, creators, service, owner, platform, window } = app;
  const [{ id, fansly, partition }] = creators as [(typeof creators)[0]];
  const me = personAt(window);
  const medium = fansly.addMedium({ filename: 'lake.jpg' });
  // With a price and a paid medium, the send makes a request to /account/media before the one to
  // /message. That gives the cases their two moments to interrupt.
  const media = [{ account_media_id: medium.id, media_id: medium.mediaId, role: 'paid' }];
  service.db.run(
    `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, media_json)
     VALUES (?, ?, 'Lake set', 'PPV', 'For you, {{name}}', 1500, ?)`,
    [owner.agencyId, id, JSON.stringify(media)],
  );
  // The index in the names keeps the cases apart: for case 3 the query below looks for names that
  // end in " 3".
  const fans = cases.map((_, index) =>
    ['Kim', 'Sam'].map((name) =>
      site.world.openChat(
        fansly,
        site.world.addFan({ username: `${name}${index}`, displayName: `${name} ${index}` }),
      ),
    ),
  );
  // The day's first start with creators begins with yesterday's report.
  await me.click('Close report');
  await me.click('Fansly');
  /** Its row may move under the mouse while the list loads. */
  const bringToFront = (name: string) =>
    vi.waitFor(
      () =>
        window.run(
          `[...document.querySelectorAll('button')].find((one) => one.innerText.includes('${name}')).click()`,
        ),
      patient,
    );
  await bringToFront('creator1');
  // The partition tells this creator's page from that of creator2, which is embedded as well.
  const isPage = (one: Page) => one.kind === 'embedded' && one.partition?.name === partition;
  // Looked up anew for each use, since a page kept from before would be gone once its creator was
  // hidden.
  const findPage = () => vi.waitUntil(() => platform.pages().find(isPage), patient);
  /** A reload that is still under way may undo the first click. */
  const openChat = ({ groupId, fan }: (typeof fans)[0][0]) =>
    vi.waitFor(
      async () => {
        const page = await findPage();
        const click = (path: string) => page.run(`document.querySelector('a[href="${path}"]').click()`);
        const seen = await page.run<string>('document.body.innerText');
        // Done only once the page names the fan. Until then each round clicks its way to the chat
        // and throws, so that waitFor looks again half a second later.
        if (seen.includes(`@${fan.username}`)) return;
        await click('/messages');
        await click(`/messages/${groupId}`);
        throw new Error('The chat is not open yet');
      },
      { ...patient, interval: 500 },
    );
  const interrupt = {
    async Reload() {
      // The first click brings up the question, the second answers it.
      await me.click('Reload');
      await me.sees('A message is still being sent.');
      await me.click('Reload');
    },
    'a crash': async () => {
      // Its process can't answer any more.
      ((await findPage()) as ChromiumPage).session.send('Page.crash').catch(() => undefined);
      // The crash command isn't waited for, so this notice is the sign that the page has really
      // stopped.
      await me.sees('This Fansly page has stopped.');
      await me.click('Reload');
    },
    'another chat': async () => undefined,
    'another creator': async () => {
      // There and back again, so that creator1's page is in front when Sam's chat is looked for.
      await bringToFront('creator2');
      await bringToFront('creator1');
    },
    'a hidden creator': async () => {
      // Looks inside creator1's card, because a button is named alike for every creator.
      const press = (name: string) =>
        window.run(`[...document.querySelectorAll('article')].find((one) => one.innerText.includes('creator1'))
          .querySelectorAll('footer button').forEach((one) => one.innerText === '${name}' && one.click())`);
      await me.click('Creators');
      await vi.waitFor(() => press('Hide'), patient);
      // The send comes to its end although its creator was hidden, and by then the page must be
      // gone.
      await me.sees('Script sent to Fansly chat with media.');
      expect(platform.pages().some(isPage)).toBe(false);
      await press('Show');
      await me.click('Fansly');
      await bringToFront('creator1');
    },
    'a closed window': () => window.run('void crmDesktop.closeWindow()'),
  };

  for (const [index, [what, when, path, messages]] of cases.entries()) {
    const [kim, sam] = fans[index] as [(typeof fans)[0][0], (typeof fans)[0][0]];
    await openChat(kim);
    await me.sees(`Kim ${index}`);
    await vi.waitFor(async () => {
      // Clicks only while the list is closed: a plain click in every round would close it again.
      await window.run(`document.querySelector('button[title="Scripts"][aria-expanded="false"]')?.click()`);
      expect(await window.run('document.body.innerText')).toContain('Lake set');
    }, patient);
    await me.click('Lake set');
    await me.sees(`To Kim ${index}`);
    // Otherwise the wait below could be satisfied by a request of an earlier case.
    site.log.clear();
    // The site holds one such request back for four seconds. The interruption starts as soon as
    // the request is logged, and so falls into that gap.
    site.faults.answer(path, { method: 'POST', delayMs: 4_000, times: 1 });
    await me.click('Send');
    await vi.waitUntil(() => site.log.to(path, { method: 'POST' }).length > 0, patient);

    await interrupt[what]();
    const sending = ['Attaching media', 'Looking whether'];
    // Opened while the outcome may still be unknown: a message that went to whichever chat is open
    // would now reach Sam.
    if (what !== 'a closed window') await openChat(sam);
    await vi.waitFor(async () => {
      if (what === 'a closed window') return;
      const shown = await window.run<string>('document.body.innerText');
      // Either text stands while a send is under way or being looked for. Only when both are gone
      // is its outcome settled.
      if (sending.some((text) => shown.includes(text))) throw new Error('Still at it');
    }, 120_000);
    const offers = () =>
      service.db.all(
        `SELECT fans.display_name AS fan, ppv_offers.status FROM ppv_offers JOIN fans ON fans.id = fan_id WHERE fans.display_name LIKE ?`,
        [`% ${index}`],
      );
    // The books must agree with the chat: no message, no offer. Just the first case expects none.
    const booked = messages ? [{ fan: `Kim ${index}`, status: 'sent' }] : [];
    await vi.waitFor(() => expect(offers(), `${what} ${when}`).toEqual(booked), patient);
    expect([kim.messages.length, sam.messages.length], `${what} ${when}`).toEqual([messages, 0]);
  }
  // The last case asked for the window to close while a send was running; it must still close in
  // the end.
  await vi.waitUntil(() => !platform.pages().some((one) => one.kind === 'window'), patient);
}, 600_000);

test('a text goes to the fan whose chat was opened, though the site still draws the one before', async () => {
  // Ten minutes outlast the test, so the chat that was drawn first stays on the screen after the
  // second is opened.
  const app = await startAppOnFansly({ creators: [{ chatDelayMs: 600_000 }], screens: true });
  const { site, creators, service, owner, platform, window } = app;
  const [{ id, fansly }] = creators as [(typeof creators)[0]];
  const me = personAt(window);
  service.db.run(
    `INSERT INTO scripts (agency_id, creator_id, title, category, body) VALUES (?, ?, 'Greeting', 'All', 'Hi {{name}}')`,
    [owner.agencyId, id],
  );
  const chats = ['Sam', 'Kim'].map((name) =>
    site.world.openChat(fansly, site.world.addFan({ username: name.toLowerCase(), displayName: name })),
  );
  await me.click('Close report');
  await me.click('Fansly');
  const page = await vi.waitUntil(() => platform.pages().find(({ kind }) => kind === 'embedded'), patient);
  const click = (path: string) =>
    vi.waitFor(() => page.run(`document.querySelector('a[href="${path}"]').click()`), patient);
  await click('/messages');

  for (const { groupId, fan } of chats) {
    await click(`/messages/${groupId}`);
    await me.sees(`@${fan.username}`);
    await vi.waitFor(async () => {
      await window.run(`document.querySelector('button[title="Scripts"][aria-expanded="false"]')?.click()`);
      expect(await window.run('document.body.innerText')).toContain('Greeting');
    }, patient);
    await me.click('Greeting');
    await me.sees(`To ${fan.displayName}`);
    // Without this, the wait for Kim's request would be met by Sam's.
    site.log.clear();
    await me.click('Send');
    await vi.waitUntil(() => site.log.to('/message', { method: 'POST' }).length > 0, patient);
  }
  // Counts both chats together, so that a text in the wrong one fails in the comparison below and
  // not by running out of time here.
  await vi.waitUntil(() => chats.flatMap(({ messages }) => messages).length === 2, patient);
  // Shows that the site really was behind: its composer still names Sam after Kim's text has left.
  expect(await page.run('document.querySelector("textarea").placeholder')).toBe('Message @sam');
  expect(chats.map(({ messages }) => messages.map(({ content }) => content))).toEqual([
    ['Hi Sam'],
    ['Hi Kim'],
  ]);
  // Finds the row by its text and reads the fan from it, so a message booked for Sam would show.
  const booked = `SELECT handle FROM messages JOIN fans ON fans.id = fan_id WHERE body = 'Hi Kim'`;
  await vi.waitFor(() => expect(service.db.value(booked)).toContain('kim'), patient);
});
