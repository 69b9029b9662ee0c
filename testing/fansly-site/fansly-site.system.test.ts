/*
 * Runs the whole app against the site and acts in its pages as a user would. The first test checks
 * that two sessions stay apart and that a sale reaches an open page. The second sends a priced
 * picture through three differently built pages, and the third makes loads, answers and sessions
 * fail on purpose. Pages change asynchronously, so the helpers poll until the expected state
 * appears instead of looking once.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from '../../desktop/platform/platform.ts';
import { startAppOnFansly } from './app.ts';
import type { Look } from './creator.ts';
import { patient } from '../patient.ts';

const shows = (page: Page, text: string) =>
  vi.waitFor(async () => expect(await page.run('document.body.innerText')).toContain(text), patient);

/** Clicks as a user does, on the smallest element with the text or on what the expression finds. */
async function click(page: Page, target: string) {
  // A target that starts with `document` is run as an expression; other targets must equal an
  // element's whole trimmed text. Descendants follow their ancestors in document order, so
  // `at(-1)` picks the span inside a button rather than the button. If the text stands in several
  // places, the last one wins.
  const find = /^document/.test(target)
    ? target
    : `[...document.querySelectorAll('*')].filter((one) => one.textContent.trim() === ${JSON.stringify(target)}).at(-1)`;
  const middle = `(() => {
    const box = ${find}?.getBoundingClientRect();
    return box ? { x: box.left + box.width / 2, y: box.top + box.height / 2 } : null;
  })()`;
  // The expression yields null while the element is missing, which keeps the wait going. A found
  // point is an object and thus truthy, even at 0, 0.
  const { x, y } = await vi.waitUntil(() => page.run<{ x: number; y: number } | null>(middle), patient);
  await page.click(x, y);
}

test('two creators are signed in, each with their own chats, and a sale reaches the open page', async () => {
  const { site, creators, embed } = await startAppOnFansly({ creators: 2 });
  const [first, second] = [creators[0]!, creators[1]!];
  const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
  const chat = site.world.openChat(first.fansly, sam, { unread: 1 });
  site.world.write(chat, sam, 'Hi there');

  const page = await embed(first, `/messages/${chat.groupId}`);
  await shows(page, 'Mark as read (1)');
  await shows(page, 'Hi there');
  const other = await embed(second, '/messages');
  await shows(other, '@creator2');
  expect(await other.run('document.body.innerText')).not.toContain('Sam');

  site.sell({ creator: first.fansly, fan: sam, cents: 1_500 }).everywhere();
  await shows(page, 'Sam has purchased your media for $15');
  // A creator starts with 10_000 cents, and the sale adds 1_500, which makes 11_500 cents or
  // $115.00.
  await shows(page, '$115.00');
});

/**
 * Each entry is laid over `plainLook`, so the empty one tests the defaults. Together they cover
 * the three kinds of message field and the three places for a price.
 */
const looks: Partial<Look>[] = [
  {},
  { composer: 'editable', priceIn: 'composer', language: 'sv' },
  { composer: 'shadow', priceIn: 'permissions', controls: 'div', mediaMenuHears: 'users' },
];

test('whatever the page is made of, a user can send a priced picture', async () => {
  const { site, creators, embed } = await startAppOnFansly({ creators: looks });
  for (const { fansly, ...creator } of creators) {
    const sam = site.world.addFan({ username: 'sam' });
    const chat = site.world.openChat(fansly, sam);
    fansly.addMedium({ filename: 'beach.jpg' });
    const page = await embed({ fansly, ...creator }, `/messages/${chat.groupId}`);
    await shows(page, '@sam');
    await click(page, `document.querySelector('path[d^="M4 4h16"]')`);
    await click(page, 'From Vault');
    await click(page, `document.querySelector('[data-media-id] > span')`);
    await click(page, 'Add 1 Media');
    const { priceIn } = fansly.look;
    // Takes the last input wider than 50 pixels, which passes over checkboxes and hidden fields.
    // Setting `value` from a script fires no event, so `input` is dispatched by hand for the page
    // to notice.
    const type = (text: string) =>
      page.run(`(() => {
        const input = [...document.querySelectorAll('input')].filter((one) => one.offsetWidth > 50).at(-1);
        input.value = ${JSON.stringify(text)};
        input.dispatchEvent(new Event('input'));
      })()`);
    // Where the price isn't part of the upload dialog, the upload has to be confirmed first. In
    // the other case the price goes in before the Upload click further down.
    if (priceIn !== 'upload') await click(page, 'Upload');
    if (priceIn === 'permissions') {
      for (const step of ['Advanced Permissions', 'Add New Permission', 'Add Price']) await click(page, step);
    } else {
      // The look with the price beside the message field is also the Swedish one, hence the second
      // label.
      await click(page, priceIn === 'upload' ? 'Require Purchase' : 'Kräv köp');
    }
    await type('15');
    if (priceIn === 'permissions') await click(page, 'Save');
    if (priceIn === 'upload') await click(page, 'Upload');
    // Waits for the attached picture's thumbnail, since pressing Send earlier could send the
    // message without it.
    await vi.waitFor(
      async () => expect(await page.run(`document.querySelector('img[width="48"]') !== null`)).toBe(true),
      patient,
    );
    await click(page, 'Send');
    await vi.waitFor(() => expect(chat.messages).toHaveLength(1), patient);
    const sent = fansly.media.find(({ id }) => id === chat.messages[0]!.attachments[0]?.contentId);
    // The typed 15 is stored as 15_000, a thousandth of a dollar per unit, whereas the ledger
    // counts in cents.
    expect(sent?.permissions.permissionFlags[0]?.price).toBe(15_000);
  }
});

test('loads fail, answers are lost and sessions end to order', async () => {
  const { site, creators, embed } = await startAppOnFansly();
  const [creator] = creators as [(typeof creators)[0]];
  const page = await embed(creator);
  const path = () => page.run('location.pathname');
  site.faults.answer('/notifications', { abort: true });
  await expect(embed(creator, '/notifications').then(({ url }) => url)).rejects.toThrow();

  const { fansly } = creator;
  const sam = site.world.addFan({ username: 'sam' });
  const chat = site.world.openChat(fansly, sam);
  // The creator's page is already open, so `embed` loads the new address in it and `page` remains
  // usable.
  await embed(creator, `/messages/${chat.groupId}`);
  await shows(page, '@sam');
  site.faults.answer('/message', { method: 'POST', hang: 'headers', times: 1 });
  await page.run(`(() => {
    const field = document.querySelector('textarea');
    field.value = 'Hi';
    field.dispatchEvent(new Event('input'));
  })()`);
  await click(page, 'Send');
  // The message arrives on the site although its answer hangs. The log therefore holds the request
  // with a null status, and matching against a list of one also proves that it wasn't sent twice
  // by then.
  await vi.waitFor(() => expect(chat.messages).toHaveLength(1), patient);
  expect(site.log.to('/message', { method: 'POST' })).toMatchObject([
    { status: null, body: { content: 'Hi' } },
  ]);

  // The open page has to reach `/login` by itself. Loading `/messages` then ends there again, and
  // a visit to `/home` is what brings the session back.
  fansly.endSession({ revivedByHome: true });
  await vi.waitFor(async () => expect(await path()).toBe('/login'), patient);
  await embed(creator, '/messages');
  await vi.waitFor(async () => expect(await path()).toBe('/login'), patient);
  await embed(creator, '/home');
  await shows(page, 'Welcome back');
});
