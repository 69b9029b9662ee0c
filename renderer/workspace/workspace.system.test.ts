import { expect, test, vi } from 'vitest';
import { startAppOnFansly } from '../../testing/fansly-site/app.ts';

const patient = { timeout: 60_000, interval: 200 };

test('creators’ pages stand side by side, live through every change of view, and tell of their chats', async () => {
  const { site, window, platform, creators } = await startAppOnFansly({ creators: 2, screens: true });
  const chats = creators.map(({ fansly }) => {
    const fan = site.world.addFan({ username: `fan-of-${fansly.username}`, displayName: 'Sam' });
    fansly.earn('tip', fan, 2_500, Date.now());
    return site.world.openChat(fansly, fan, { unread: 2 });
  });
  const shows = (text: string) =>
    vi.waitFor(async () => expect(await window.run('document.body.innerText')).toContain(text), patient);
  const press = (name: string) =>
    vi.waitFor(
      () =>
        window.run(`[...document.querySelectorAll('button')]
          .find((button) => (button.getAttribute('aria-label') ?? button.innerText).trim().startsWith(${JSON.stringify(name)}))
          .click()`),
      patient,
    );
  const pageOf = (partition: string) =>
    vi.waitFor(() => {
      const page = platform
        .pages()
        .find((one) => one.partition?.name === partition && one.kind === 'embedded');
      if (!page?.url.includes('/home')) throw new Error('Not open yet');
      return page;
    }, patient);

  await press('Fansly');
  const pages = await Promise.all(creators.map(({ partition }) => pageOf(partition)));
  for (const page of pages) await page.run('void (window.mark = 1)');

  await press('creator1');
  await pages[0]!.run(`document.querySelector('a[href="/messages"]').click()`);
  await vi.waitFor(
    () => pages[0]!.run(`document.querySelector('a[href="/messages/${chats[0]!.groupId}"]').click()`),
    patient,
  );
  // The history of the fan whose chat is open, in the page of the creator in front.
  await shows('$25.00');
  await press('Open emoji picker');
  await press('😀');
  await vi.waitFor(async () => {
    const typed = `document.querySelector('textarea, [contenteditable]').value`;
    expect(await pages[0]!.run(typed)).toContain('😀');
  }, patient);

  for (const view of ['Settings', 'Fansly', 'Employees', 'Fansly', 'creator2', 'creator1']) await press(view);
  await shows('$25.00');
  for (const page of pages) expect(await page.run('window.mark')).toBe(1);
}, 240_000);
