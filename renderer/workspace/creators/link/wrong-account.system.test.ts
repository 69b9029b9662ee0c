/*
 * Checks what happens when a session is signed in to an account that belongs to another creator.
 * The first half plants that state in an existing creator's partition, reads the warnings and
 * repairs it through a new sign-in. The second half tries to link a new creator with an account
 * already taken, is refused, and then succeeds with the right one. Both halves share one app and
 * database, so the final table check covers the results of the two together.
 */
import { expect, test, vi } from 'vitest';
import { type AppCreator, startAppOnFansly } from '../../../../testing/fansly-site/app.ts';
import { signIn } from '../../../../testing/fansly-site/sign-in.ts';
import { patient } from '../../../../testing/patient.ts';
import { personAt } from '../../../../testing/person.ts';

test('whoever is signed in to a colleague’s account reads so, and gets to her own', async () => {
  const app = await startAppOnFansly({ creators: 2, screens: true });
  const { site, service, window, platform } = app;
  const [ada, bea] = app.creators as [AppCreator, AppCreator];
  const me = personAt(window);
  // waitUntil repeats until the result is truthy and then returns it, so callers get the page
  // itself. The name falls back to '' to give the predicate a string even for a page without a
  // partition.
  const pageIn = (isWanted: (partition: string) => boolean) =>
    vi.waitUntil(
      () =>
        platform
          .pages()
          .find(({ kind, partition }) => kind === 'embedded' && isWanted(partition?.name ?? '')),
      patient,
    );
  // The password field shows that the form is there, so nothing is filled in too early. The inputs
  // are taken in document order, name first, and the last button submits.
  const logIn = async (isWanted: (partition: string) => boolean, username: string) => {
    const page = await pageIn(isWanted);
    await vi.waitUntil(() => page.run(`!!document.querySelector('input[type=password]')`), patient);
    await page.run(`(() => {
      const [name, password] = document.querySelectorAll('input');
      name.value = ${JSON.stringify(username)};
      password.value = 'a long password';
      [...document.querySelectorAll('button')].at(-1).click();
    })()`);
  };

  // Somebody has signed in with the wrong account in an earlier run.
  await signIn(platform.partition(bea.partition), ada.fansly);
  await me.click('Open dashboard');
  await me.click('Fansly');
  await me.sees('Wrong account for creator2');
  await me.click('Open Fansly');
  await me.sees('creator2’s page is signed in to @creator1, which is creator1’s account.');
  await me.click('Sign in with another account');
  await logIn((name) => name === bea.partition, 'creator2');
  // Queries anew on every call, which lets the polling below see the account change.
  const accountOf = (id: number) => service.db.value('SELECT account_id FROM creators WHERE id = ?', [id]);
  await vi.waitFor(() => expect(accountOf(bea.id)).toBe(bea.fansly.id), patient);
  expect(await window.run('document.body.innerText')).not.toContain('Wrong account');

  // A new creator can't be linked with it either.
  site.world.addCreator({ username: 'mira' });
  await me.click('Creators');
  await me.click('Connect a creator');
  for (const [field, text] of [
    ['Creator name', 'Mira'],
    ['Fansly handle', 'https://fansly.com/mira'],
  ] as const) {
    await me.tabTo(field);
    await me.type(text);
  }
  await me.click('Next: Link account');
  // The id of a link session isn't known here, so its page is recognised by a part of the
  // partition name.
  const isLink = (name: string) => name.includes('-link-');
  await logIn(isLink, 'creator1');
  await me.sees('Fansly session detected.');
  await me.click('Done, account is linked');
  await me.sees(
    'This Fansly account belongs to creator1. Sign in with another account, or pause creator1 first.',
  );
  // After the refusal the same dialog goes on with another sign-in, without the name and handle
  // being entered again.
  await me.click('Sign in with another account');
  await logIn(isLink, 'mira');
  await me.sees('Fansly session detected.');
  await me.click('Done, account is linked');
  // The two creators made at the start come first in the site's list, so index 2 is mira.
  // Comparing all rows also proves that the refused attempt stored nothing and left the others'
  // accounts alone.
  await vi.waitFor(
    () =>
      expect(service.db.all('SELECT handle, account_id FROM creators ORDER BY id')).toEqual([
        { handle: '@creator1', account_id: ada.fansly.id },
        { handle: '@creator2', account_id: bea.fansly.id },
        { handle: '@mira', account_id: site.world.creators[2]!.id },
      ]),
    patient,
  );
}, 240_000);
