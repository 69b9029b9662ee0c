import { readFile } from 'node:fs/promises';
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../../desktop/platform/system/find-browser.mjs';
import { fakeClock } from '../../testing/fake-clock.ts';
import { startTestService, type Member, type TestService } from '../../server/testing/test-service.ts';
import { patient } from '../../testing/patient.ts';

// Every screen tells the same of the same money, and tells it as it comes in.

let service: TestService;
let browser: Browser;
let owner: Member;
let creatorId: number;

beforeAll(async () => {
  service = await startTestService({ clock: fakeClock(new Date().toISOString()) });
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] });
  owner = service.owner();
  creatorId = service.creator(owner.agencyId, 'ada');
});
afterAll(async () => {
  await browser?.close();
  await service?.stop();
});

const sell = (number: number, amountCents: number, type = 'purchase') =>
  service.shell.post('/api/internal/purchase', {
    creatorId,
    type,
    amountCents,
    currency: 'USD',
    sourceHash: `fansly:${number}`,
    rawText: `Lark bought number ${number}`,
    createdAt: service.clock.now(),
    fanslyMediaId: `acc-${number}`,
    fan: { platformFanId: '700100', handle: 'lark7', displayName: 'Lark' },
  });

const panel = (page: Page, title: string) =>
  page
    .locator('section')
    .filter({ has: page.getByRole('heading', { name: title, exact: true }) })
    .last();
const open = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Main navigation' }).getByRole('button', { name }).click();

test('sales show at once and are the same to the cent on every screen', async () => {
  const context = await browser.newContext({ acceptDownloads: true });
  context.setDefaultTimeout(patient.timeout);
  await context.addCookies([{ name: 'crm_session', value: owner.token, url: service.baseUrl }]);
  const page = await context.newPage();
  await page.goto(service.baseUrl);
  await page.getByRole('button', { name: 'Close report' }).click();
  await panel(page, "Today's revenue").getByText('Awaiting sync').waitFor();

  await page.getByRole('button', { name: 'Create goal' }).click();
  await page.keyboard.type('50,00');
  await page.keyboard.press('Enter');
  await page.getByText('$50.00 left of $50.00.').waitFor();

  await sell(1, 2550);
  await panel(page, "Today's revenue").getByText('$25.50', { exact: true }).first().waitFor();
  await sell(2, 1000, 'tip');
  await panel(page, "Today's revenue").getByText('$35.50', { exact: true }).first().waitFor();
  await panel(page, 'Media sales').getByText('$25.50').waitFor();
  await page.getByText('$14.50 left of $50.00.').waitFor();
  await panel(page, 'Live feed').getByText('$10.00').waitFor();

  // The chart answers to the keyboard as it does to the pointer.
  await page.getByRole('button', { name: 'Open detailed revenue analysis' }).focus();
  for (let day = 1; day < 7; day++) await page.keyboard.press('ArrowRight');
  await page.getByRole('status').filter({ hasText: '$35.50' }).waitFor();
  await page.keyboard.press('Enter');

  await page.getByRole('heading', { name: 'Income Details' }).waitFor();
  await page
    .getByText('Synced gross revenue (not balance)')
    .locator('xpath=following::dd[1]')
    .getByText('$35.50')
    .waitFor();

  // The insights open where the last link led.
  await open(page, 'Creator analytics');
  await page.getByRole('navigation', { name: 'Insights' }).getByRole('button', { name: 'Overview' }).click();
  await panel(page, 'Total revenue').getByText('$35.50').waitFor();
  await panel(page, 'Revenue sources')
    .getByRole('listitem')
    .filter({ hasText: 'Tips' })
    .getByText('$10.00')
    .waitFor();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export' }).click();
  const table = await readFile(await (await download).path(), 'utf8');
  expect(table.split('\n').at(-1)).toMatch(
    /^\d{4}-\d\d-\d\d,35\.50,0\.00,25\.50,10\.00,0\.00,0\.00,0\.00,0\.00$/,
  );

  await page.getByRole('navigation', { name: 'Insights' }).getByRole('button', { name: 'Revenue' }).click();
  await page
    .getByText('Transactions')
    .locator('xpath=following::dd[1]')
    .getByText('2', { exact: true })
    .waitFor();
  await page.getByText('AOV').locator('xpath=following::dd[1]').getByText('$17.75').waitFor();

  await open(page, 'Revenue Lab');
  await panel(page, 'Verified PPV revenue').getByText('$25.50', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Lark bought number 1' }).click();
  await page.getByText('EXACT PPV COPY').waitFor();
  expect(service.db.value('SELECT SUM(total_cents) FROM daily_stats')).toBe(3550);
});

test('a manager sees the assigned creator’s figures under that creator’s name', async () => {
  const bea = service.creator(owner.agencyId, 'bea');
  const manager = service.member(owner.agencyId, 'manager', [bea]);
  const context = await browser.newContext();
  context.setDefaultTimeout(patient.timeout);
  await context.addCookies([{ name: 'crm_session', value: manager.token, url: service.baseUrl }]);
  const page = await context.newPage();
  await page.goto(service.baseUrl);
  const chips = page.getByRole('group', { name: 'Creator revenue scope' });
  await chips.getByRole('button', { name: 'bea', pressed: true }).waitFor();
  expect(await chips.getByRole('button').count()).toBe(1);
  await panel(page, "Today's revenue").getByText('$0.00', { exact: true }).first().waitFor();
});

test('a laptop that sleeps through a month’s end wakes with the new day’s figures, by the workspace’s calendar', async () => {
  const evening = '2026-03-31T21:50:00.000Z';
  const other = await startTestService({ clock: fakeClock(evening), env: { TZ: 'Europe/Stockholm' } });
  const member = other.owner();
  const creator = other.creator(member.agencyId, 'ada');
  const rows = [
    { day: '2026-03-30', totals: { total: 100, media: 100 } },
    { day: '2026-03-31', totals: { total: 40, tips: 40 } },
  ];
  const report = { agencyId: member.agencyId, creatorReference: { id: creator }, rows };
  await other.shell.post('/api/revenue/snapshot/batch', report);
  const goal = { targetCents: 50_000, startDay: '2026-03-01', targetDay: '2026-04-05' };
  await member.post('/api/revenue-goals', { creatorId: 'all', ...goal });

  const context = await browser.newContext({ timezoneId: 'America/New_York' });
  context.setDefaultTimeout(patient.timeout);
  await context.addCookies([{ name: 'crm_session', value: member.token, url: other.baseUrl }]);
  const page = await context.newPage();
  await page.clock.install({ time: new Date(evening) });
  await page.goto(other.baseUrl);
  await page.getByRole('button', { name: 'Close report' }).click();
  await page.getByText('5 days left').waitFor();
  await panel(page, "Today's revenue").getByText('$40.00', { exact: true }).first().waitFor();

  other.clock.set('2026-04-01T06:00:00.000Z');
  await page.clock.fastForward('08:10:00');
  await page.getByText('4 days left').waitFor();
  await panel(page, "Today's revenue").getByText('Awaiting sync').waitFor();
  await panel(page, 'Top performer yesterday').getByText('$40.00').waitFor();
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.getByText('Tuesday, March 31, 2026').waitFor();
  await context.close();
  await other.stop();
});
