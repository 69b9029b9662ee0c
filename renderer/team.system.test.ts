/*
 * Plays one long story between an owner and two managers, each with a service and a browser
 * context of their own, joined by a single cloud. What one machine saves is first awaited in the
 * cloud's copy and then fetched by another machine. The steps build on each other: creators,
 * invitation, sign-in, restart, removal and a second invitation. Machines are collected as they
 * open, so that the end of the run can stop their services.
 */
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import { cloudOnly } from '../server/testing/cloud-service.ts';
import { startCloudStandIn, type CloudStandIn } from '../testing/cloud/stand-in.ts';
import { startTestService, type TestService } from '../server/testing/test-service.ts';
import { patient } from '../testing/patient.ts';

// An agency whose people work on machines of their own: one service and one window for each, and the product's cloud
// between them.

const password = 'correct horse battery';
let cloud: CloudStandIn;
let browser: Browser;
const machines: Machine[] = [];

interface Machine {
  service: TestService;
  context: BrowserContext;
  page: Page;
}

beforeAll(async () => {
  cloud = await startCloudStandIn();
  cloud.account({ email: 'ada@example.com', agency: 'North' });
  for (const name of ['Eve', 'Max']) {
    cloud.account({ email: `${name.toLowerCase()}@example.com`, name, agency: 'North', role: 'manager' });
  }
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] });
});
// The optional calls cover a setup that failed halfway, when browser or cloud was never assigned.
afterAll(async () => {
  await browser?.close();
  for (const { service } of machines) await service.stop();
  await cloud?.stop();
});

const startService = () => startTestService({ env: { ...cloud.env, ...cloudOnly }, http: fetch });

/**
 * Returns the same object that goes into the list. restart swaps the service on that object, so
 * afterAll stops the one now running and not the one already stopped.
 */
async function openMachine(path: string): Promise<Machine> {
  const service = await startService();
  const context = await browser.newContext();
  context.setDefaultTimeout(patient.timeout);
  const page = await context.newPage();
  await page.goto(service.baseUrl + path);
  machines.push({ service, context, page });
  return machines.at(-1)!;
}
/** The service keeps nothing in memory; the window keeps its cookie. */
async function restart(machine: Machine) {
  // The page and its context stay, so the browser's cookies outlive the old service. Read
  // machine.service afresh after this, as a reference taken earlier points to the stopped one.
  await machine.service.stop();
  machine.service = await startService();
  await machine.page.goto(machine.service.baseUrl);
}
/** What others have saved arrives, as it does by itself after a while. */
async function catchUp({ service, page }: Machine) {
  // Six minutes, 360,000 ms, pass on this machine's service before the reload asks it again.
  service.clock.advance(6 * 60_000);
  await page.reload();
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const open = (page: Page, view: string) =>
  page.getByRole('navigation').getByRole('button', { name: view, exact: true }).click();
async function signIn(page: Page, email: string) {
  // The exact label keeps "Password" from also matching "Confirm password" on the invitation form,
  // where this helper is used as well. Enter submits the form, so other fields must be filled
  // before the call.
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}
async function inviteEve(page: Page, creator: RegExp) {
  await button(page, 'Add an employee').click();
  await page.getByLabel('Name', { exact: true }).fill('Eve');
  await page.getByLabel('Email address').fill('eve@example.com');
  await page.getByRole('checkbox', { name: creator }).check();
  await button(page, 'Send invite').click();
}
const closeReport = (page: Page) => button(page, 'Close report').click();
/** What the workspace's copy tells of Eve. The record holds a note on the workspace itself, too. */
const accessOfEve = (): { status: string }[] =>
  cloud
    .workspace('north')
    .state?.creatorAccess?.filter(({ email }: { email: string }) => email === 'eve@example.com') ?? [];
/**
 * Counts Eve's records whatever their status, so a removed one still counts. Polling gives the
 * service time to bring its change to the cloud.
 */
const access = (count: number) => expect.poll(() => accessOfEve().length, patient).toBe(count);
const nobody = (page: Page) => page.getByText('No creator is assigned to you yet.').waitFor();

test('a manager gets to work on a machine of their own, until the owner ends it', async () => {
  const ada = await openMachine('/?auth=login');
  await signIn(ada.page, 'ada@example.com');
  await button(ada.page, 'Settings').waitFor();
  // The request shares the cookies of Ada's browser context and so runs under her session. The
  // open page does not take part in it, hence the reload afterwards.
  for (const handle of ['luna', 'nova']) {
    const body = { handle, displayName: handle };
    const added = await ada.context.request.post(`${ada.service.baseUrl}/api/creators`, { data: body });
    expect(added.status()).toBe(200);
  }
  await ada.page.reload();
  await closeReport(ada.page);
  await open(ada.page, 'Employees');
  await inviteEve(ada.page, /luna/);
  await ada.page.getByText('Pending invite', { exact: true }).waitFor();
  ada.service.clock.advance(2000);
  await access(1);

  // The link in the mail leads to the sign-in, and the sign-in to the creator.
  const eve = await openMachine(`/?invite=${'f'.repeat(64)}`);
  await eve.page.getByLabel('Your name').fill('Eve');
  await eve.page.getByLabel('Confirm password').fill(password);
  await signIn(eve.page, 'eve@example.com');
  await eve.page.getByText('Sign in with this email address to accept the invitation.').waitFor();
  await button(eve.page, 'Back to login').click();
  await signIn(eve.page, 'eve@example.com');
  await open(eve.page, 'Creators');
  await eve.page.getByText('luna', { exact: true }).first().waitFor();
  // Checked after luna is on screen; earlier, an empty list that is still loading would pass too.
  expect(await eve.page.getByText('nova').count()).toBe(0);
  eve.service.clock.advance(2000);

  // Max belongs to the agency but has no creator. Each view must still open under its own heading
  // and say so.
  const max = await openMachine('/?auth=login');
  await signIn(max.page, 'max@example.com');
  const views = [
    'Overview',
    'Fansly',
    'Creators',
    'Scripts',
    'Ondi AI',
    'Revenue Lab',
    'Creator analytics',
    'Income',
  ];
  for (const view of views) {
    await open(max.page, view);
    await max.page.getByRole('heading', { name: view, exact: true }).waitFor();
    await nobody(max.page);
  }

  // Eve's session and her access to luna must both survive the change of service, as she does not
  // sign in again here.
  await restart(eve);
  await open(eve.page, 'Creators');
  await eve.page.getByText('luna', { exact: true }).first().waitFor();
  await restart(ada);
  await closeReport(ada.page);
  await open(ada.page, 'Employees');
  const row = ada.page.getByRole('row', { name: /eve@example\.com/ });
  await row.getByText('Active employee').waitFor();
  // The way to other creators.
  await inviteEve(ada.page, /nova/);
  await ada.page.getByText('remove them here and invite them again').waitFor();
  await button(ada.page, 'Cancel').click();
  await row.getByRole('button', { name: 'Remove' }).click();
  await ada.page.getByRole('dialog').getByRole('button', { name: 'Remove', exact: true }).click();
  await ada.page.getByText('Employee access removed.').waitFor();
  ada.service.clock.advance(2000);
  // Removal keeps the record and changes its status. An empty list gives undefined, which lets the
  // poll go on.
  await expect.poll(() => accessOfEve()[0]?.status, patient).toBe('removed');
  await catchUp(eve);
  await nobody(eve.page);

  await inviteEve(ada.page, /nova/);
  await ada.page.getByText('Pending invite', { exact: true }).waitFor();
  ada.service.clock.advance(2000);
  // Two records: the removed one for luna and the new invitation for nova.
  await access(2);
  await catchUp(eve);
  await open(eve.page, 'Creators');
  await eve.page.getByText('nova', { exact: true }).first().waitFor();
  // The new invitation must not revive the old assignment.
  expect(await eve.page.getByText('luna').count()).toBe(0);
});
