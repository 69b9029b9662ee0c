/*
 * Runs the whole app against a simulated Fansly site and works it as a user would, by pressing
 * buttons and reading text. Results are checked in three places: the window, the creators'
 * embedded pages, and the service's database or the site's own chats. Since the parts run side by
 * side, nearly every step is retried until it holds, which is why the tests have long timeouts.
 * Setup made through the site or the database comes before the first press.
 */
import { expect, test, vi } from 'vitest';
import { type AppOnFansly, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { priced } from '../../testing/fansly-site/creator.ts';
import { patient } from '../../testing/patient.ts';

/** The window and the creators' pages in it, as somebody at work uses them. */
function worker({ window, platform }: AppOnFansly) {
  return {
    shows: (text: string) =>
      vi.waitFor(async () => expect(await window.run('document.body.innerText')).toContain(text), patient),
    // Takes the first match whose label, or else text, begins with the name. While there is none,
    // the click on undefined throws and the wait tries again. The kind is a CSS selector, for when
    // a name alone is ambiguous.
    press: (name: string, kind = 'button') =>
      vi.waitFor(
        () =>
          window.run(`[...document.querySelectorAll('${kind}')]
            .find((button) => (button.getAttribute('aria-label') ?? button.innerText).trim().startsWith(${JSON.stringify(name)}))
            .click()`),
        patient,
      ),
    pageOf: ({ partition }: { partition: string }) =>
      vi.waitFor(() => {
        const page = platform
          .pages()
          .find((one) => one.partition?.name === partition && one.kind === 'embedded');
        // A page counts as open only once it has reached its home address; throwing makes the wait
        // go on.
        if (!page?.url.includes('/home')) throw new Error('Not open yet');
        return page;
      }, patient),
  };
}

test('creators’ pages stand side by side, live through every change of view, and tell of their chats', async () => {
  const app = await startAppOnFansly({ creators: 2, screens: true });
  const { site, creators } = app;
  const { press, shows, pageOf } = worker(app);
  const chats = creators.map(({ fansly }) => {
    const fan = site.world.addFan({ username: `fan-of-${fansly.username}`, displayName: 'Sam' });
    // The tip of 2,500 cents is the "$25.00" that the window must show once this fan's chat is
    // open.
    fansly.earn('tip', fan, 2_500, Date.now());
    return site.world.openChat(fansly, fan, { unread: 2 });
  });
  await press('Fansly');
  const pages = await Promise.all(creators.map(pageOf));
  // A mark on the page's own window object is lost on any reload, so finding it at the end proves
  // that the page lived on. The void keeps the expression from returning a value.
  for (const page of pages) await page.run('void (window.mark = 1)');

  await press('creator1');
  // Follows the page's own links, first to the list and then to the chat, so that the site changes
  // its address without a reload.
  for (const path of ['/messages', `/messages/${chats[0]!.groupId}`]) {
    await vi.waitFor(() => pages[0]!.run(`document.querySelector('a[href="${path}"]').click()`), patient);
  }
  // The history of the fan whose chat is open, in the page of the creator in front.
  await shows('$25.00');
  await press('Open emoji picker');
  await press('😀');
  await vi.waitFor(async () => {
    expect(await pages[0]!.run(`document.querySelector('textarea').value`)).toContain('😀');
  }, patient);

  // Leaves the pages and returns to them, twice through other views and once through the other
  // creator, ending where it began.
  for (const view of ['Overview', 'Fansly', 'Scripts', 'Fansly', 'creator2', 'creator1']) await press(view);
  await shows('$25.00');
  for (const page of pages) expect(await page.run('window.mark')).toBe(1);
}, 240_000);

test('a script is sent to the fan whose chat is open, once, and is then on offer to them', async () => {
  const app = await startAppOnFansly({ creators: 2, screens: true });
  const { site, creators, service, owner } = app;
  const { press, shows, pageOf } = worker(app);
  const [{ id, fansly }] = creators as [(typeof creators)[0]];
  // Two chats, so that a message sent to the wrong fan would show up in the first, which must stay
  // empty.
  const chats = ['Sam', 'Kim Berg'].map((displayName, index) =>
    site.world.openChat(fansly, site.world.addFan({ username: `fan${index}`, displayName })),
  );
  const medium = fansly.addMedium({ filename: 'lake.jpg' });
  // Script and vault row are written straight to the database, and carry the same media ids as the
  // medium on the site.
  const vaultItem = service.db.run(
    `INSERT INTO vault_items (creator_id, title, category, account_media_id, media_id) VALUES (?, 'Lake', 'All', ?, ?)`,
    [id, medium.id, medium.mediaId],
  ).id;
  const media = [
    { vault_item_id: vaultItem, account_media_id: medium.id, media_id: medium.mediaId, role: 'paid' },
  ];
  service.db.run(
    `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, media_json)
     VALUES (?, ?, 'Lake set', 'PPV', 'For you, {{name}}', 1500, ?)`,
    [owner.agencyId, id, JSON.stringify(media)],
  );

  await press('Fansly');
  await press('creator1');
  const page = await pageOf(creators[0]!);
  await page.run(`location.assign('/messages/${chats[1]!.groupId}')`);
  await shows('Kim Berg');
  // The selector asks for a button that can expand, because "Scripts" is also the name of a view.
  await press('Scripts', 'button[aria-expanded]');
  await press('Lake set');
  await shows('Message preview');
  await press('Send');
  await vi.waitFor(() => {
    expect(service.db.all('SELECT status, price_cents FROM ppv_offers')).toEqual([
      { status: 'sent', price_cents: 1500 },
    ]);
  }, patient);
  // One message, in the open chat only, with the placeholder filled by the fan's full display
  // name. A second press or a retry would show here as a second entry.
  expect(chats.map(({ messages }) => messages.map(({ content }) => content))).toEqual([
    [],
    ['For you, Kim Berg'],
  ]);
  expect(service.db.value('SELECT use_count FROM scripts WHERE title = ?', ['Lake set'])).toBe(1);
}, 240_000);

test('a fan who buys while another chat is open stays one fan, under their own name', async () => {
  const app = await startAppOnFansly({ screens: true });
  const { site, creators, service } = app;
  const { press, shows, pageOf } = worker(app);
  const { fansly } = creators[0]!;
  // The username carries the length of the name, so Ann is "fan-3" and Rafael is "fan-6". The
  // handles looked for below therefore tell which fan the window shows.
  const open = (name: string) => {
    const fan = site.world.addFan({ username: `fan-${name.length}`, displayName: name });
    const chat = site.world.openChat(fansly, fan);
    const { id: contentId } = fansly.offer(fansly.addMedium().media, { permissions: priced(31_000) });
    const attachments = [{ contentType: 1, contentId, pos: 0 }];
    return { fan, chat, message: site.world.write(chat, fansly, 'For you', { attachments }) };
  };
  const [ann, rafael] = [open('Ann'), open('Rafael')];
  await press('Fansly');
  const page = await pageOf(creators[0]!);
  const go = (path: string) =>
    vi.waitFor(() => page.run(`document.querySelector('a[href="${path}"]').click()`), patient);
  await go('/messages');
  await go(`/messages/${ann.chat.groupId}`);
  await shows('@fan-3');

  const spent = () =>
    service.db.all('SELECT display_name, total_spend_cents FROM fans WHERE total_spend_cents > 0');
  // Rafael buys while Ann's chat is in front, which is when the sale could be booked under the
  // wrong name.
  site.sell({ creator: fansly, fan: rafael.fan, cents: 3_100, message: rafael.message }).everywhere();
  await vi.waitFor(() => expect(spent()).toHaveLength(1), patient);
  // The site changes the address first, and shows the fan before for a moment.
  await page.run(`history.replaceState(null, '', '/messages/${rafael.chat.groupId}')`);
  await shows('Rafael');
  await go(`/messages/${rafael.chat.groupId}`);
  await shows('@fan-6');
  const imported = `SELECT count(*) FROM events WHERE source_hash LIKE 'fansly-ppv:%'`;
  // Waits until the purchase has been imported as an event, so that the totals are read after that
  // and not before.
  await vi.waitFor(() => expect(service.db.value(imported)).toBe(1), patient);
  // A single row of 3,100 cents shows two things: the sale wasn't counted twice, which would give
  // 6,200, and no second fan was made for it.
  expect(spent()).toEqual([{ display_name: 'Rafael', total_spend_cents: 3_100 }]);
}, 240_000);
