/*
 * Drives the whole app against a test Fansly site and goes through the linking of one creator
 * twice, first cancelled and then finished. The helpers act on the app's own window, while the
 * sign-in form is filled in on the embedded page that the platform lists. Each pass keeps the name
 * of the partition it signed in with, so the test can still ask about that session once the dialog
 * has gone. The order counts: the cancelled pass must leave neither a sign-in nor a stored creator
 * before the second begins.
 */
import { expect, test, vi } from 'vitest';
import { startAppOnFansly } from '../../../../testing/fansly-site/app.ts';
import { patient } from '../../../../testing/patient.ts';

test('an owner adds a creator, who signs in on Fansly’s own page and stays signed in', async () => {
  const { site, window, platform, service } = await startAppOnFansly({ creators: 0, screens: true });
  site.world.addCreator({ username: 'mira' });
  const shows = (text: string) =>
    vi.waitFor(async () => expect(await window.run('document.body.innerText')).toContain(text), patient);
  // Until the button is rendered, find yields undefined and the click throws, which makes waitFor
  // try again. An aria-label wins over the visible text, and the last match is taken when several
  // buttons share a name.
  const press = (name: string) =>
    vi.waitFor(
      () =>
        window.run(`[...document.querySelectorAll('button')]
          .findLast((button) => (button.getAttribute('aria-label') ?? button.innerText).trim() === ${JSON.stringify(name)})
          .click()`),
      patient,
    );
  /** As a person types it, which the window's framework has to notice. */
  const type = (label: string, text: string) =>
    window.run(`(() => {
      const label = [...document.querySelectorAll('label')].find((each) => each.innerText.startsWith(${JSON.stringify(label)}));
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(label.control, ${JSON.stringify(text)});
      label.control.dispatchEvent(new Event('input', { bubbles: true }));
    })()`);
  // Throws while there is no such page, since waitFor retries on an error and not on an empty
  // result.
  const linkPage = () =>
    vi.waitFor(() => {
      const page = platform
        .pages()
        .find(({ kind, partition }) => kind === 'embedded' && partition?.name.includes('-link-'));
      if (!page) throw new Error('No page to sign in on');
      return page;
    }, patient);
  const logIn = async () => {
    const page = await linkPage();
    await vi.waitFor(
      async () => expect(await page.run(`!!document.querySelector('input[type=password]')`)).toBe(true),
      patient,
    );
    await page.run(`(() => {
      const [username, password] = document.querySelectorAll('input');
      username.value = 'mira';
      password.value = 'a long password';
      [...document.querySelectorAll('button')].at(-1).click();
    })()`);
    // The partition is handed back only after the app itself has noticed the sign-in, so callers
    // can check the session at once.
    await shows('Fansly session detected.');
    return page.partition!;
  };
  const holdsSignIn = (partition: string) =>
    window.run(
      `crmDesktop.checkFanslyPartitionSession(${JSON.stringify(partition)}).then((each) => each.hasAuthSession)`,
    );

  await press('Creators');
  await press('Add a creator');
  await type('Creator name', 'Mira');
  await type('Fansly handle', '@mira');
  await press('Next: Link account');
  const abandoned = await logIn();
  expect(await holdsSignIn(abandoned.name)).toBe(true);
  await press('Cancel');
  // The session is cleared some time after the click, hence the polling.
  await vi.waitFor(async () => expect(await holdsSignIn(abandoned.name)).toBe(false), patient);
  expect(service.db.value(`SELECT COUNT(*) FROM creators WHERE handle = '@mira'`)).toBe(0);

  await press('Add a creator');
  await press('Next: Link account');
  const used = await logIn();
  await press('Done, account is linked');
  const stored = () =>
    service.db.get<{ id: number; connection_status: string }>(
      `SELECT id, connection_status FROM creators WHERE handle = '@mira'`,
    );
  await vi.waitFor(() => expect(stored()).toMatchObject({ connection_status: 'connected' }), patient);
  // A link partition 'x-link-y' gives the namespace 'x', so a creator stored with id 1 is looked
  // up under 'x-creator-1'. The sign-in must have left the first and be found in the second.
  const namespace = used.name.split('-link-')[0];
  await vi.waitFor(async () => expect(await holdsSignIn(used.name)).toBe(false), patient);
  expect(await holdsSignIn(`${namespace}-creator-${stored()!.id}`)).toBe(true);
});
