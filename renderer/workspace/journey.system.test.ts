/*
 * Runs the app against an imitation of the Fansly site and follows one owner from sign-up through
 * linking a creator and sending a priced script to the sale and two restarts. Each step builds on
 * what the former left behind, so they cannot be reordered. One person acts in the app's window
 * and others in the embedded Fansly pages. What the screen shows is checked against the database,
 * where the sale must count once in every table that is read.
 */
import { expect, test, vi } from 'vitest';
import { type AppOnFansly, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { personAt } from '../../testing/person.ts';
import { patient } from '../../testing/patient.ts';

const password = 'a long enough passphrase';

/** The Fansly page in the window: the one to sign in on, or the creator's own. */
const fanslyPage = ({ platform }: AppOnFansly, { toSignIn = false } = {}) =>
  vi.waitUntil(
    () =>
      platform
        .pages()
        .find(
          ({ kind, partition }) => kind === 'embedded' && partition?.name.includes('-link-') === toSignIn,
        ),
    patient,
  );

/** Counts what a purchase makes the window do. */
const listen = `(() => {
  window.heard = { tones: 0, alerts: [] };
  crmDesktop.onPurchaseAlert(({ amountCents }) => heard.alerts.push(amountCents));
  const create = AudioContext.prototype.createOscillator;
  AudioContext.prototype.createOscillator = function () {
    heard.tones++;
    return create.call(this);
  };
})()`;

test('a new owner signs a creator in, sells a script to a fan and finds the sale, all by keyboard', async () => {
  // Starts without a creator, as the owner is to add the first one through the dialog.
  const app = await startAppOnFansly({ creators: 0, screens: true, worksInBackground: true });
  const { site, service, window } = app;
  const { db } = service;
  const mira = site.world.addCreator({ username: 'mira', displayName: 'Mira' });
  mira.addMedium({ filename: 'lake.jpg' });
  const sam = site.world.addFan({ username: 'sam', displayName: 'Sam Berg' });
  const chat = site.world.openChat(mira, sam, { unread: 1 });
  site.world.write(chat, sam, 'Anything new?');
  const me = personAt(window);
  // The order of the names counts: each is looked for once the one before it has been pressed.
  const choose = async (...names: string[]) => {
    for (const name of names) {
      await me.tabTo(name);
      await me.press('Enter');
    }
  };
  const fill = async (fields: Record<string, string>) => {
    for (const [name, text] of Object.entries(fields)) {
      await me.tabTo(name);
      await me.type(text);
    }
  };

  // An age of zero drops the session cookie, so the load after it begins signed out.
  await window.run(`void (document.cookie = 'crm_session=; path=/; max-age=0')`);
  await window.load(service.baseUrl);
  await fill({
    'Your name': 'Siv',
    'Agency name': 'Nordljus',
    Email: 'siv@example.com',
    Password: password,
    'Confirm password': password,
  });
  await me.tabTo('I accept');
  // Space ticks the box, and Enter then sends the form.
  await me.press(' ');
  await me.press('Enter');

  await choose('Creators', 'Add a creator');
  await fill({ 'Creator name': 'Mira', 'Fansly handle': '@mira' });
  await me.press('Enter');
  const login = personAt(await fanslyPage(app, { toSignIn: true }));
  await login.sees('Log in');
  await login.tabTo('Username');
  await login.type('mira');
  await login.tabTo('Password');
  await login.type(mira.password);
  await login.press('Enter');
  await me.sees('Fansly session detected.');
  // Back past the page's own links, to the dialog around it.
  await vi.waitFor(async () => {
    // While the embedded page has the focus, each try sends it one Shift+Tab and throws, which
    // makes `waitFor` try again.
    if (await window.run<boolean>('document.hasFocus()')) return;
    await login.press('Tab', { shift: true });
    throw new Error('The keyboard is still in the Fansly page');
  }, patient);
  await choose('Done, account is linked', 'Skip tour');
  // Looked up anew, because the creator's own page has another partition than the one for signing
  // in.
  const page = await fanslyPage(app);
  const inPage = personAt(page);
  await inPage.sees('Welcome back, Mira');
  // A reload would wipe this mark. It is read after the changes of view to show that the page
  // lived through them.
  await page.run('void (window.mark = 1)');

  await choose('Scripts', 'Add script');
  // The price is typed in whole units and stored as 1500 cents; `{{name}}` goes out as 'Sam Berg'.
  await fill({ Name: 'Lake set', Message: 'For you, {{name}}', 'Require purchase': '15' });
  await choose('Select', 'Sync vault', 'lake.jpg', 'Add medias (1)', 'Save');
  await me.sees('Lake set');

  await choose('Fansly');
  for (const link of ['Messages', 'Sam Berg']) {
    await inPage.tabTo(link);
    await inPage.press('Enter');
  }
  await me.sees('No earnings reported');
  await me.sees('Sam Berg');
  // The chat's own "Scripts" comes after that of the main menu.
  await me.tabTo('Add a creator');
  await choose('Scripts', 'Lake set');
  await choose('Send');
  // A function, so that each retry reads the table again.
  const offers = () => db.all('SELECT status, price_cents FROM ppv_offers');
  await vi.waitFor(() => expect(offers()).toEqual([{ status: 'sent', price_cents: 1500 }]), patient);
  expect(chat.messages.map(({ content }) => content)).toEqual(['Anything new?', 'For you, Sam Berg']);

  // Installed after the window's last load before the sale, as a new load would lose the counters.
  await window.run(listen);
  // The last message is the script just sent. The sale names it, which is what makes an exact
  // attribution possible.
  const message = chat.messages.at(-1)!;
  site.sell({ creator: mira, fan: sam, cents: 1500, message }).everywhere();
  await me.sees('Purchased PPV media');
  await vi.waitFor(() => expect(offers()).toEqual([{ status: 'purchased', price_cents: 1500 }]), patient);
  // The number of the sent copy tells whose sale it is, not the price.
  expect(db.all('SELECT attribution_confidence, attachment_ids FROM ppv_offers')).toEqual([
    {
      attribution_confidence: 'exact',
      attachment_ids: JSON.stringify(message.attachments.map(({ contentId }) => contentId)),
    },
  ]);
  await vi.waitFor(async () => expect(await window.run('heard.alerts')).toEqual([1500]), patient);
  // Long enough for what comes late.
  await new Promise((resolve) => setTimeout(resolve, 4_000));
  // The chime has three notes.
  expect(await window.run('heard')).toEqual({ tones: 3, alerts: [1500] });
  const seen = await window.run<string>('document.body.innerText');
  // Text split at a phrase that occurs once gives two parts, so the sale is listed a single time.
  expect(seen.split('Purchased PPV media')).toHaveLength(2);
  expect(
    db.all('SELECT use_count, sale_count, revenue_cents FROM scripts WHERE title = ?', ['Lake set']),
  ).toEqual([{ use_count: 1, sale_count: 1, revenue_cents: 1500 }]);
  // `julianday` counts in days, so times 24 gives hours. An event stored an hour or more off, as
  // by a mix-up of time zones, fails.
  const hours = '(julianday(?) - julianday(created_at)) * 24';
  expect(
    db.all(`SELECT amount_cents, abs(${hours}) < 1 AS is_fresh FROM events`, [new Date().toISOString()]),
  ).toEqual([{ amount_cents: 1500, is_fresh: 1 }]);
  expect(db.all('SELECT total_spend_cents FROM fans')).toEqual([{ total_spend_cents: 1500 }]);

  // Leaves the Fansly view and returns to it twice.
  for (const view of ['Overview', 'Fansly', 'Scripts', 'Fansly']) await me.click(view);
  expect(await page.run('window.mark')).toBe(1);

  // The sign-in must outlast more than one restart. The person is made anew from `app.window` each
  // time.
  for (let start = 0; start < 2; start++) {
    await app.restart();
    const again = personAt(app.window);
    // The day's first start with a creator begins with yesterday's report.
    if (start === 0) await again.click('Close report');
    await again.click('Fansly');
    await personAt(await fanslyPage(app)).sees('Welcome back, Mira');
  }
}, 300_000);
