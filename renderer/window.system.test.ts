/*
 * Drives the window in a browser against one shared service, with a local cloud behind it. Most
 * tests open their own browser context through openWindow, either signed in by a session cookie or
 * going through the forms. The database and the cloud are shared by the whole run, so tests use
 * agencies and addresses of their own. Checks go past the screen where it matters: to the
 * database, to the calls the cloud received and to the requests the page made.
 */
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { hashPassword } from '../server/auth/passwords.ts';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import { startCloudStandIn, type CloudStandIn } from '../testing/cloud/stand-in.ts';
import { startTestService, type Member, type TestService } from '../server/testing/test-service.ts';
import { patient } from '../testing/patient.ts';

// The built window in a real browser on the real service, with the product's cloud on a local port.

const password = 'a long enough passphrase';
let service: TestService;
let cloud: CloudStandIn;
let browser: Browser;
/**
 * Contexts opened by the running test. Whoever creates one without openWindow must push it here,
 * or it stays open until the browser closes.
 */
const contexts: BrowserContext[] = [];

beforeAll(async () => {
  cloud = await startCloudStandIn();
  // Needs the cloud's env, so the cloud has to be up before the service starts.
  service = await startTestService({
    env: { ...cloud.env, EMAIL_PROVIDER: 'resend', RESEND_API_KEY: 'key' },
    http: fetch,
  });
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] });
});
afterEach(async () => {
  // splice(0) empties the list while handing out its contents, so the next test does not close the
  // same contexts again.
  await Promise.all(contexts.splice(0).map((context) => context.close()));
});
afterAll(async () => {
  await browser?.close();
  await service?.stop();
  await cloud?.stop();
});

/** A window of its own, with its own session. */
async function openWindow(path = '/', member?: Member, { baseUrl } = service): Promise<Page> {
  // The cookie is set before the first page load, so the window starts signed in. Without a member
  // it starts as a stranger. The default service is read at the moment of the call, after
  // beforeAll has assigned it.
  const context = await browser.newContext({ acceptDownloads: true });
  contexts.push(context);
  context.setDefaultTimeout(patient.timeout);
  if (member) await context.addCookies([{ name: 'crm_session', value: member.token, url: baseUrl }]);
  const page = await context.newPage();
  await page.goto(baseUrl + path);
  return page;
}

/**
 * A string name matches part of the label and ignores case. Where two buttons could match,
 * Playwright refuses to click, and the tests then narrow the search to a dialog or ask for the
 * exact name.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

/** The window opens with the overview; most of what is tested here lies in the settings. */
async function openSettings(page: Page, name = 'Settings', heading = 'General settings') {
  // The heading depends on the language, so callers in a Swedish window pass both texts. Waiting
  // for it also proves that the sign-in before it succeeded.
  await button(page, name).click();
  await page.getByRole('heading', { name: heading }).waitFor();
}

/** The day's first window of an owner with creators begins with yesterday's report. */
async function openTeam(page: Page) {
  // Waits for the report to appear, so it suits only an owner who has a creator and has not closed
  // the report yet. Otherwise the first click times out.
  await button(page, 'Close report').click();
  await button(page, 'Employees').click();
}

/** Registers a new agency and waits for its workspace. */
async function register(page: Page, agency: string, email: string) {
  // Expects the registration form to be open and leaves the new owner in the settings.
  await page.getByLabel('Your name').fill('Siv');
  await page.getByLabel('Agency name').fill(agency);
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.getByLabel('Confirm password').fill(password);
  await page.getByRole('checkbox').check();
  await button(page, 'Create agency workspace').click();
  await openSettings(page);
}

async function signIn(page: Page, email: string) {
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}

describe('the way in', () => {
  test('a registration names every fault, then opens a workspace of its own', async () => {
    const page = await openWindow();
    // The form is sent empty, and the five messages must stand there together and not one after
    // the other.
    await button(page, 'Create agency workspace').click();
    for (const fault of [
      'Enter your name',
      'Enter your agency name',
      'Enter a valid email address',
      'Use 12–128 characters',
      'Accept the Terms and Privacy Policy',
    ]) {
      await page.getByText(fault, { exact: true }).waitFor();
    }
    // Focus goes to the first faulty field. It is polled because it may move a moment after the
    // messages appear.
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.getAttribute('name')))
      .toBe('displayName');

    await page.getByLabel('Your name').fill('Astrid');
    await page.getByLabel('Agency name').fill('Nordljus');
    await page.getByLabel('Email').fill('astrid@example.com');
    await page.getByLabel('Password', { exact: true }).fill(password);
    // The passphrase has 24 characters and this one 25, both within 12 to 128, so the difference
    // between them is the one fault left.
    await page.getByLabel('Confirm password').fill(`${password}!`);
    await page.getByRole('checkbox').check();
    await page.keyboard.press('Enter');
    await page.getByText('Passwords do not match').waitFor();
    await page.getByLabel('Confirm password').fill(password);
    await page.keyboard.press('Enter');

    await openSettings(page);
    // A new agency has no creator, and the button's title explains why the team is still locked.
    expect(await button(page, 'Employees').getAttribute('title')).toBe(
      'Add your first creator to unlock this workspace',
    );
  });

  test('an account with two-factor sign-in asks for its code', async () => {
    cloud.account({ email: 'maja@example.com', password, mfaCode: '123456', agency: 'Fjord' });
    const page = await openWindow('/?auth=login');
    await signIn(page, 'maja@example.com');

    const code = page.getByLabel('Authenticator code');
    await code.waitFor();
    // The next lines type into whatever has the focus, so the test must know first that it is the
    // code field.
    await expect.poll(() => code.evaluate((field) => field === document.activeElement)).toBe(true);
    // Six nines with a space, a dash and a letter among them: a code that is not the account's, so
    // the alert has to come.
    await page.keyboard.type('99 99-99x');
    await page.keyboard.press('Enter');
    await page.getByRole('alert').filter({ hasText: 'Enter your code' }).waitFor();
    // The account's code is 123456. The space must not make it wrong.
    await code.fill('123 456');
    await page.keyboard.press('Enter');
    await openSettings(page);
  });

  test('an outage heals by itself on schedule, and at once when the network returns', async () => {
    // Built by hand, since openWindow would load the page before the clock and the route are in
    // place.
    const context = await browser.newContext();
    contexts.push(context);
    const page = await context.newPage();
    await page.clock.install({ time: 0 });
    // From here the page's timers stand still until runFor moves them, so the waits take no real
    // time.
    await page.clock.pauseAt(1);
    // Counts the session checks. The one made by the page load is the first, which is why the
    // table below begins at 2.
    let checks = 0;
    let isDown = true;
    await page.route('**/api/auth/me', (route) => {
      checks++;
      return isDown ? route.fulfill({ status: 503, body: '' }) : route.continue();
    });
    await page.goto(service.baseUrl);
    await page.getByRole('heading', { name: 'Dovra Cloud is temporarily unavailable' }).waitFor();

    // Seconds until the next check, and the count after it. The pause doubles from 3 to 24 and
    // then stays there. For the first row the clock runs 2 seconds with the count still at 1, then
    // 1 second more, and it becomes 2.
    for (const [seconds, expected] of [
      [3, 2],
      [6, 3],
      [12, 4],
      [24, 5],
      [24, 6],
    ] as const) {
      await page.clock.runFor((seconds - 1) * 1000);
      expect(checks).toBe(expected - 1);
      await page.clock.runFor(1000);
      // The timer fires in the page's own time, but the request reaches the route in real time, so
      // the new count is polled.
      await expect.poll(() => checks).toBe(expected);
    }
    // Set before the network returns, so that the check set off by it reaches the service. The
    // page's clock is not moved again, so the recovery can't come from the schedule.
    isDown = false;
    await context.setOffline(true);
    await context.setOffline(false);
    await page.getByRole('heading', { name: 'Create your Dovra workspace' }).waitFor();
  });
});

test('a session that ends in mid-sentence is taken up again over the open window', async () => {
  const owner = service.owner();
  service.creator(owner.agencyId);
  // Gives the owner a password that the test knows, as the sign-in over the open window asks for
  // it later.
  service.db.run('UPDATE users SET password_hash = ?, in_cloud = 0 WHERE id = ?', [
    hashPassword(password),
    owner.userId,
  ]);
  const page = await openWindow('/', owner);
  await openTeam(page);
  await page.getByRole('main').getByRole('button').first().click();
  const name = page.getByLabel('Name', { exact: true });
  await name.fill('Half a na');
  await page.getByLabel('Email').fill('eve@example.com');
  await page.getByRole('checkbox').first().check();
  // Ends the session in the service alone. The window learns of it from its next request, which is
  // the invitation sent below.
  service.service.sessions.endSessionsOfUser(owner.userId);
  await button(page, 'Send invite').click();

  await page.getByText('Your session has ended. Sign in again to go on where you were.').waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('name'))).toBe('password');
  // Escape must close neither the sign-in nor the form beneath it; the steps after this need both.
  for (const key of ['Escape', 'Escape']) await page.keyboard.press(key);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
  await page.getByText('Your session has ended').waitFor({ state: 'hidden' });
  // The half-written name shows that the form stayed in place during the sign-in and was not built
  // anew.
  expect(await name.inputValue()).toBe('Half a na');
  await name.fill('Eve');
  await button(page, 'Send invite').click();
  await page.getByText('Pending invite', { exact: true }).waitFor();
});

describe('a forgotten password', () => {
  const next = 'another long passphrase';

  // Expects the form for a new password to be open already. The first try has 9 characters, under
  // the minimum of 12, and must be refused before the real one goes through.
  async function choosePassword(page: Page) {
    await page.getByLabel('New password', { exact: true }).fill('too short');
    await page.getByLabel('Confirm new password').fill('too short');
    await page.keyboard.press('Enter');
    await page.getByText('Use 12–128 characters', { exact: true }).waitFor();
    await page.getByLabel('New password', { exact: true }).fill(next);
    await page.getByLabel('Confirm new password').fill(next);
    await page.keyboard.press('Enter');
    await page.getByText('Password updated. Log in with your new password.').waitFor();
  }

  test('is replaced with a code from the cloud', async () => {
    const page = await openWindow('/?auth=login');
    await button(page, 'Forgot password?').click();
    // Typed without choosing a field, so the form itself has to put the focus on the email
    // address.
    await page.keyboard.type('lost@example.com');
    await page.keyboard.press('Enter');
    await page.getByText('On its way.').waitFor();
    await button(page, 'I have a reset token').click();
    await page.getByLabel('Reset token').fill('from-the-mail');
    // Makes the cloud refuse the confirmation that comes next. The later one, sent from
    // choosePassword, is answered normally.
    cloud.next('POST /password-reset/confirm', { status: 400, body: { error: 'Expired' } });
    await page.getByLabel('New password', { exact: true }).fill(next);
    await page.getByLabel('Confirm new password').fill(next);
    await page.keyboard.press('Enter');
    await page.getByText('Reset link is invalid or expired').waitFor();
    await choosePassword(page);
    // The last call carries the token typed before the refusal, so the form kept it and the user
    // need not enter it again.
    expect(cloud.callsTo('POST /password-reset/confirm').at(-1)?.body).toEqual({
      token: 'from-the-mail',
      password: next,
    });
  });

  test('is replaced through the mailed link, which ends the sessions of every other window', async () => {
    // Without the cloud the service mails and checks the codes itself.
    const { DOVRA_EMAIL_API_URL, DOVRA_BREACHED_PASSWORDS_URL } = cloud.env;
    // A service of its own, which shares just the mail and breached-password addresses with the
    // cloud. Its windows therefore need it as the third argument of openWindow.
    const local = await startTestService({
      env: {
        DOVRA_EMAIL_API_URL,
        DOVRA_BREACHED_PASSWORDS_URL,
        EMAIL_PROVIDER: 'resend',
        RESEND_API_KEY: 'key',
        NODE_ENV: 'development',
      },
      http: fetch,
    });
    onTestFinished(() => local.stop());
    const owner = local.owner();
    // This window stays signed in on the account page while the other one replaces the password.
    const atWork = await openWindow('/', owner, local);
    await openSettings(atWork);
    await button(atWork, 'My account').click();

    const page = await openWindow('/?auth=login', undefined, local);
    await button(page, 'Forgot password?').click();
    await page.getByLabel('Email').fill(owner.email);
    await page.keyboard.press('Enter');
    await page.getByText('If an account exists, password reset instructions are ready.').waitFor();
    // The token is cut out of the mail's text: for "resetToken=ab-12" followed by a quote it gives
    // ab-12. The newest mail is taken, as the cloud collects those of the whole run.
    const mail = JSON.stringify(cloud.callsTo('POST /emails').at(-1)?.body);
    await page.goto(`${local.baseUrl}/?resetToken=${/resetToken=([\w-]+)/.exec(mail)?.[1]}`);
    await choosePassword(page);

    // The first thing the old window asks of the service after the change. Its session is gone, so
    // it ends up at the login.
    await button(atWork, 'Save changes').click();
    await atWork.getByRole('heading', { name: 'Log in to your workspace' }).waitFor();
    await page.getByLabel('Email').fill(owner.email);
    await page.getByLabel('Password', { exact: true }).fill(next);
    await page.keyboard.press('Enter');
    await openSettings(page);
  });
});

test('an invited manager joins and gets only the creators that were chosen', async () => {
  const owner = service.owner('Polaris');
  service.creator(owner.agencyId, 'mira');
  // Of the two creators only ebba is assigned, so her id is kept for the comparison at the end.
  const ebba = service.creator(owner.agencyId, 'ebba');
  const page = await openWindow('/', owner);
  await openTeam(page);
  await button(page, 'Add an employee').click();
  // Matches the field only once it has the focus, so this also checks that the opened form puts
  // the cursor there.
  await page.getByLabel('Name', { exact: true }).and(page.locator(':focus')).fill('Jonas');
  await page.getByLabel('Email address').fill('jonas@example.com');
  // Sent with no creator chosen. The form must refuse and keep what was typed, since just the
  // checkbox is added before the second try.
  await button(page, 'Send invite').click();
  await page.getByText('Choose at least one creator this manager can access.').waitFor();
  await page.getByRole('checkbox', { name: /ebba/ }).check();
  await button(page, 'Send invite').click();
  await page.getByText('Invitation delivered.').waitFor();
  await page.getByRole('cell', { name: 'Assigned to ebba' }).waitFor();

  const mail = JSON.stringify(cloud.callsTo('POST /emails').at(-1)?.body);
  const code = /invite=([\w-]+)/.exec(mail)?.[1];
  const guest = await openWindow(`/?invite=${code}`);
  await guest.getByLabel('Your name').fill('Jonas');
  await guest.getByLabel('Email').fill('jonas@example.com');
  await guest.getByLabel('Password', { exact: true }).fill(password);
  await guest.getByLabel('Confirm password').fill(password);
  await button(guest, 'Accept invite').click();
  await openSettings(guest);
  // The settings are on screen by now, so a count of zero means that a manager does not get these
  // entries, not that they are still to come.
  expect(await button(guest, 'Employees').count()).toBe(0);
  expect(await button(guest, 'Security & activity').count()).toBe(0);
  // Asks the service with the guest's own cookie. A list filtered merely on the screen would not
  // pass, as mira's id must be missing from the answer.
  const creators = await guest.evaluate(
    async () => (await fetch('/api/creators')).json() as Promise<{ id: number }[]>,
  );
  expect(creators.map(({ id }) => id)).toEqual([ebba]);

  // The owner's window learns of the new member through the reload. The report was closed earlier,
  // so openTeam, which waits for it, would not do here.
  await page.reload();
  await button(page, 'Employees').click();
  const row = page.getByRole('row', { name: /Jonas/ });
  await row.getByText('Active employee').waitFor();
  await button(page, 'Remove').click();
  // The question has a Remove button of its own, apart from the one in the table.
  await page.getByRole('dialog').getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByText('Employee access removed.').waitFor();
  expect(await row.count()).toBe(0);
});

test('a team that can’t be read is never shown as empty', async () => {
  const owner = service.owner('Lyra');
  service.creator(owner.agencyId, 'mira');
  // Opens a plain file of the service first, so that the page exists and the failing route can be
  // set before the window starts.
  const page = await openWindow('/favicon.svg', owner);
  await page.route('**/api/employees', (route) => route.fulfill({ status: 500, json: {} }));
  await page.goto(service.baseUrl);
  await openTeam(page);
  await page.getByText('Your team could not be loaded.').waitFor();
  // Looked at after the error is shown. A failed request must not read as a team without members.
  expect(await page.getByText('No employees yet.').count()).toBe(0);
  // With the route gone, the window's own Reload button has to be enough to bring the team in.
  await page.unroute('**/api/employees');
  await button(page, 'Reload').click();
  await page.getByRole('cell', { name: owner.email }).waitFor();
});

test('an owner protects the account, renames the agency and sees the first creator arrive', async () => {
  cloud.account({ email: 'liv@example.com', password, agency: 'Vega' });
  const page = await openWindow('/?auth=login');
  await signIn(page, 'liv@example.com');
  await openSettings(page);
  const employees = button(page, 'Employees');
  await expect.poll(() => employees.getAttribute('title')).toMatch(/Add your first creator/);
  // The account was made in the cloud, so its ids in the service are looked up after the sign-in
  // has created the rows.
  const owner = service.db.value<number>("SELECT id FROM users WHERE email = 'liv@example.com'")!;
  const agency = service.db.value<number>('SELECT agency_id FROM agency_memberships WHERE user_id = ?', [
    owner,
  ])!;
  const id = service.creator(agency, 'nova');
  // Reports the new creator's connection as the desktop shell would. The open page is not
  // reloaded, yet the button must unlock.
  await service.shell.post(`/api/internal/creators/${id}/connection`);
  await expect.poll(() => employees.getAttribute('title')).toBe('Employees');

  // The settings that were open still are.
  await button(page, 'Agency').click();
  await page.getByLabel('Agency name').fill('');
  await button(page, 'Save changes').click();
  // The text can be on the page more than once, so the search is narrowed to what is visible.
  await page.getByText('Agency name is required').locator('visible=true').waitFor();
  await page.getByLabel('Agency name').fill('Vega Studio');
  await button(page, 'Save changes').click();
  await page.getByText('Settings saved.').locator('visible=true').waitFor();

  await button(page, 'Security & activity').click();
  await page.getByText('auth · profile updated').waitFor();
  await page.getByLabel('Confirm current password').fill(password);
  await page.keyboard.press('Enter');
  await page.getByText('JBSWY3DPEHPK3PXP').waitFor();
  // Six digits with a space and a dash between them, which must not stand in the way.
  await page.getByLabel('Six-digit code').fill('12 34-56');
  await button(page, 'Verify and enable').click();
  await page.getByText('ACTIVE', { exact: true }).waitFor();
  // A single Tab must reach the next field, so the focus may not get lost when the form changes to
  // its active state.
  await page.keyboard.press('Tab');
  await page.getByLabel('Current password').and(page.locator(':focus')).waitFor();

  await button(page, 'My account').click();
  await button(page, 'Switch account / log out').click();
  await page.getByRole('heading', { name: 'Create your Dovra workspace' }).waitFor();
});

test('the language changes every text at once, stays with the account and outlasts a reload', async () => {
  cloud.account({ email: 'aurora@example.com', password, agency: 'Aurora' });
  const page = await openWindow('/?auth=login');
  await signIn(page, 'aurora@example.com');
  await openSettings(page);
  await button(page, 'SV').click();
  await page.getByRole('heading', { name: 'Allmänna inställningar' }).waitFor();
  expect(await page.evaluate(() => document.documentElement.lang)).toBe('sv');
  const stored = "SELECT preferred_language FROM users WHERE email = 'aurora@example.com'";
  // The texts change at once and the account is saved after that, hence the poll.
  await expect.poll(() => service.db.value(stored)).toBe('sv');
  await button(page, 'Mörkt läge').click();
  await page.reload();
  // Both language and theme were chosen before the reload. The Swedish names find nothing if the
  // language was lost.
  await openSettings(page, 'Inställningar', 'Allmänna inställningar');
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  // Nothing of it is left on the disk.
  expect(await page.evaluate(() => localStorage.length + sessionStorage.length)).toBe(0);

  // A new context has no cookies from the first window, so the language can only come with the
  // account.
  const another = await openWindow('/?auth=login');
  await signIn(another, 'aurora@example.com');
  await openSettings(another, 'Inställningar', 'Allmänna inställningar');
});

test('an owner takes the data along and then deletes the workspace', async () => {
  const page = await openWindow();
  await register(page, 'Brief Agency', 'siv@example.com');
  await button(page, 'Agency').click();

  // Listening starts before the click, or a quick download could be missed. It is awaited only
  // afterwards, because nothing arrives until the button is pressed.
  const download = page.waitForEvent('download');
  await button(page, 'Download my data').click();
  expect((await download).suggestedFilename()).toBe('dovra-brief-agency-export.json');
  await page.getByRole('status').filter({ hasText: 'Your secure data export was downloaded.' }).waitFor();

  await button(page, 'Permanently delete workspace').click();
  const dialog = page.getByRole('dialog');
  const confirm = dialog.getByRole('button', { name: 'Delete everything permanently' });
  await dialog.getByLabel('Current password').fill('not my password');
  // The name to confirm is the agency's short form, brief-agency. A capital B is enough to keep
  // the button disabled, although the password field and the checkbox are filled in.
  await dialog.getByLabel('Type brief-agency to confirm').fill('Brief-agency');
  await dialog.getByRole('checkbox').check();
  expect(await confirm.isDisabled()).toBe(true);
  await dialog.getByLabel('Type brief-agency to confirm').fill('brief-agency');
  await confirm.click();
  // The button does not know whether the password is right; the answer to the request does. The
  // dialog stays open for another try.
  await dialog.getByText('Current password is incorrect.').waitFor();
  await dialog.getByLabel('Current password').fill(password);
  await confirm.click();
  await page.getByRole('heading', { name: 'Create your Dovra workspace' }).waitFor();
  expect(service.db.value('SELECT count(*) FROM agencies WHERE slug = ?', ['brief-agency'])).toBe(0);
});

test('the preview shows a screen that works, without an account and without a request', async () => {
  // The page must exist before its requests can be recorded, but the window must not have started
  // yet. A plain file gives both.
  const page = await openWindow('/favicon.svg');
  const requests: string[] = [];
  page.on('request', (request) => requests.push(new URL(request.url()).pathname));
  await page.goto(`${service.baseUrl}/?marketingPreview&screen=feature-control&theme=light`);
  const panel = page.getByRole('switch', { name: 'Customer earnings panel: on' });
  // Worked from the keyboard, so the switch has to respond to focus and the space bar.
  await panel.focus();
  await page.keyboard.press('Space');
  await page.getByText('Control center updated.').waitFor();
  await page.getByRole('switch', { name: 'Customer earnings panel: off' }).waitFor();
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('light');
  await page.reload();
  // This locator asks for the switch in its "on" state. It was turned off above, so finding it
  // shows that the preview starts afresh with each load.
  await panel.waitFor();
  // Covers both loads, as the listener stays with the page through the reload.
  expect(requests.filter((path) => /api|socket/.test(path))).toEqual([]);
});
