/*
 * Drives the real app in a browser and checks that background news never shifts a button under the
 * user's pointer. Each view is opened and left to settle, and its buttons are marked by their
 * centre points. Then an hour passes on the service's clock with syncs, session changes and sales,
 * and after each round the same points are probed again. `actAsShell` and `markButtons` are sent
 * to the page as source text, so they can use nothing from outside their own bodies.
 */
import { chromium, type Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import { startTestService } from '../server/testing/test-service.ts';
import { patient } from '../testing/patient.ts';

const names = [...'ABCDEFGHIJKLMNOPQRST'].map((letter) => `Model ${letter}`);

/** What the shell would tell the window. Runs before the page's own scripts. */
function actAsShell() {
  // The two events that the page may listen to. `tellWindow` looks them up by these names, and
  // another name would throw.
  const listeners: Record<string, ((payload: unknown) => void)[]> = { sale: [], session: [] };
  const hear = (name: string) => (listener: (payload: unknown) => void) => {
    listeners[name]!.push(listener);
    return () => {};
  };
  Object.assign(window, {
    crmDesktop: { onPurchaseAlert: hear('sale'), onFanslySessionState: hear('session') },
    tellWindow: (name: string, payload: unknown) => listeners[name]!.forEach((listener) => listener(payload)),
  });
}

/** Remembers where each button is, and what it is called. Runs in the page. */
function markButtons() {
  // Counts and amounts may change. Buttons of the same name differ in what describes them, such as a creator's card.
  const nameOf = (button: Element) => {
    const name = button.getAttribute('aria-label') ?? (button as HTMLElement).innerText;
    const of = document.getElementById(button.getAttribute('aria-describedby') ?? '')?.innerText ?? '';
    // "Messages 12" and "Messages 1,300" both become "Messages #", so a new count isn't taken for
    // another button.
    return `${name} ${of}`.replace(/\d[\d.,%]*/g, '#');
  };
  const at = (x: number, y: number) => {
    // `closest` lets a hit on an icon or label count as its button. A point outside the viewport
    // hits nothing and gives "no button".
    const button = document.elementFromPoint(x, y)?.closest('button, a, [role=button]');
    return button ? nameOf(button) : 'no button';
  };
  // Only buttons found at their own centre are kept. Those scrolled out of view or covered by
  // something else would otherwise count as moved from the start.
  const marks = [...document.querySelectorAll('button, a, [role=button]')]
    .map((button) => {
      const { left, top, width, height } = button.getBoundingClientRect();
      const [x, y] = [left + width / 2, top + height / 2];
      return { x, y, name: nameOf(button) };
    })
    .filter(({ x, y, name }) => at(x, y) === name);
  // Left on `window` because the marks live in the page between calls. Marking again replaces the
  // function and with it the old marks.
  Object.assign(window, {
    findMoved: () =>
      marks.filter(({ x, y, name }) => at(x, y) !== name).map(({ x, y, name }) => `${name} → ${at(x, y)}`),
  });
  return marks.length;
}

test.each([
  [1440, 900],
  [1366, 768],
])(
  'an hour of syncs and sales moves no button at %i × %i',
  async (width, height) => {
    const service = await startTestService();
    // Registered before the next step, so the service is stopped even if the browser fails to
    // launch.
    onTestFinished(() => service.stop());
    const owner = service.owner();
    const creators = names.map((name) => service.creator(owner.agencyId, name));
    const browser = await chromium.launch({
      executablePath: findBrowser() ?? undefined,
      args: ['--no-sandbox'],
    });
    onTestFinished(() => browser.close());
    const context = await browser.newContext({ viewport: { width, height } });
    context.setDefaultTimeout(patient.timeout);
    await context.addCookies([{ name: 'crm_session', value: owner.token, url: service.baseUrl }]);
    await context.addInitScript(actAsShell);
    const page = await context.newPage();
    await page.goto(service.baseUrl);
    await page.getByRole('button', { name: 'Close report' }).click();

    const moved: string[] = [];
    const views = await page.locator('[data-view]').evaluateAll((all) => all.map((one) => one.dataset.view!));
    for (const view of views) {
      await page.locator(`[data-view=${view}]`).click();
      // The view is there when its buttons have come to rest.
      await vi.waitFor(async () => {
        // Every retry marks afresh, waits a second and compares, so it passes only once nothing
        // has moved during that second.
        expect(await page.evaluate(markButtons)).toBeGreaterThan(views.length);
        await page.waitForTimeout(1_000);
        expect(await findMoved(page)).toEqual([]);
      }, patient);
      // Ten rounds of six minutes each. The session status alternates, since `minute % 12` is 0 at
      // 0, 12 and 24 (login needed) and 6 at 6, 18 and 30 (active).
      for (let minute = 0; minute < 60; minute += 6) {
        service.clock.advance(6 * 60_000);
        // Spreads the rounds over the list: minutes 0, 6, 12 and 18 pick places 0, 2, 4 and 6 of
        // the 20 creators, and no creator comes twice within a view.
        const id = creators[(minute * 7) % creators.length]!;
        await sync(id);
        await tell(page, 'session', {
          creatorId: id,
          creatorName: 'Model',
          status: minute % 12 ? 'active' : 'login_required',
        });
        await tell(page, 'sale', {
          creatorId: id,
          amountCents: 1500,
          currency: 'USD',
          buyer: 'Sam',
          kind: 'tip',
          rawText: '',
        });
        moved.push(...(await findMoved(page)).map((one) => `${view}: ${one}`));
      }
      // The last push may still be on its way.
      await page.waitForTimeout(500);
      moved.push(...(await findMoved(page)).map((one) => `${view}: ${one}`));
    }
    // Compared as a whole so that a failure lists each moved button once, with its view and what
    // now lies in its place.
    expect([...new Set(moved)]).toEqual([]);

    async function sync(id: number) {
      await service.shell.post(`/api/internal/creators/${id}/connection`);
      await service.shell.post('/api/internal/purchase', {
        creatorId: id,
        amountCents: 1500,
        buyer: 'Sam',
        kind: 'tip',
      });
    }
  },
  300_000,
);

/**
 * Name and payload travel as an argument because a function run in the page can't see this file's
 * variables. The payload must therefore be serializable.
 */
const tell = (page: Page, name: string, payload: object) =>
  page.evaluate(([name, payload]) => (window as any).tellWindow(name, payload), [name, payload] as const);
const findMoved = (page: Page) => page.evaluate<string[]>('findMoved()');
