/*
 * Times the window's lists at two lengths, 10,000 entries against 100, in one headless browser.
 * Both pages talk to the small service, but their script and vault requests are answered with
 * made-up rows, so that the length of the lists is what tells them apart. Three journeys then run
 * one after another on both pages through `compare`, and each ends by undoing what it opened or
 * typed, because its next round starts on the same page.
 */
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import { sessionToken } from './agency.ts';
import type { Bench } from './core.ts';
import { type Result, compare } from './measure.ts';

const lengths = { big: 10_000, small: 100 };
/**
 * That makes 18 runs of a journey on each page: three that don't count, then 15 whose median is
 * the eighth of the sorted times.
 */
const rounds = { rounds: 15, warmUp: 3 };

/** What long lists cost in the window itself: to show them, and to answer a key. The service's part is left out. */
export async function benchLongLists({ small }: Bench): Promise<Result[]> {
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  });
  const open = async (length: number) => {
    const context = await browser.newContext({ viewport: { width: 1360, height: 860 } });
    await context.addCookies([{ name: 'crm_session', value: sessionToken, url: small.service.address }]);
    const page = await context.newPage();
    // The routes must stand before `goto`, or the first requests would reach the service. The
    // answer ignores the query, so a search that asks again gets the full list too.
    await page.route('**/api/scripts?*', (route) => route.fulfill({ json: scripts(length) }));
    await page.route('**/api/vault?*', (route) => route.fulfill({ json: vault(length) }));
    await page.route('**/yesterday-report', (route) => route.fulfill({ json: {} }));
    await page.goto(small.service.address);
    await page.locator('[data-view="scripts"]').click();
    // A vault belongs to one creator: the first below "All creators".
    await page.getByRole('navigation', { name: 'Creators' }).getByRole('button').nth(2).click();
    await page.getByText('Script 1', { exact: true }).waitFor();
    return page;
  };
  try {
    const [big, few] = [await open(lengths.big), await open(lengths.small)];
    // The long list comes first, so the ratio is long ÷ short: 30 ms against 20 ms is 1.5 and just
    // holds.
    const measure = (name: string, work: (page: Page) => Promise<unknown>) =>
      compare(
        `${name}: 10,000 ÷ 100`,
        { atMost: 1.5 },
        () => work(big),
        () => work(few),
        rounds,
      );
    return [
      await measure('the scripts, from another screen to their list', async (page) => {
        await page.locator('[data-view="creators"]').click();
        await page.locator('[data-view="scripts"]').click();
        await page.getByText('Script 1', { exact: true }).waitFor();
      }),
      await measure('the scripts, from a search to its result', async (page) => {
        // Apart from case, this fits one title of the 100 and 111 of the 10,000: 77, 770 to 779
        // and 7700 to 7799. "Script 1" isn't among them, so its going shows the result.
        await page.getByLabel('Search', { exact: true }).last().fill('script 77');
        await page.keyboard.press('Enter');
        await page.getByText('Script 1', { exact: true }).waitFor({ state: 'detached' });
        await page.getByRole('button', { name: 'Reset' }).click();
      }),
      await measure('the vault, from the editor to a chosen medium', async (page) => {
        await page.getByRole('button', { name: 'Add script' }).first().click();
        await page.getByRole('button', { name: 'Select', exact: true }).click();
        // The space after the 1 keeps out "Medium 10" and "Medium 100".
        await page.getByRole('button', { name: /^Medium 1 / }).click();
        await page.getByText('1 selected').waitFor();
        await page.keyboard.press('Escape');
        await page.getByRole('button', { name: 'Discard', exact: true }).click();
        await page.keyboard.press('Escape');
      }),
    ];
  } finally {
    await browser.close();
  }
}

const rows = <Row>(length: number, make: (number: number) => Row) =>
  Array.from({ length }, (_, index) => make(index + 1));

const scripts = (length: number) =>
  rows(length, (id) => ({
    id,
    title: `Script ${id}`,
    body: 'I saved something special for you, {{name}}',
    category: 'PPV',
    price_cents: 1500,
    internal_notes: '',
    tags: '["evening"]',
  }));

/**
 * Everything comes as a single page with no cursor, so no later request for more falls into a
 * round.
 */
const vault = (length: number) => ({
  items: rows(length, (id) => ({ id, fansly_media_id: `${id}`, title: `Medium ${id}`, album_id: '1' })),
  albums: [{ id: '1', name: 'All', count: length, coverUrl: '' }],
  pagination: { total: length, pageSize: length, hasMore: false, nextCursor: null },
});
