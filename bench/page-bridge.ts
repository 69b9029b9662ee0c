/*
 * Measures in a real browser what the bridge script costs a person at work, once as processor time
 * and once as frame length. For the chat, two pages of the same creator stand side by side, one
 * with the script and one without, and the difference counts. For the badges a single page is
 * scrolled, and its longest frame is held against a fixed limit. Both first load their whole list,
 * so that loading doesn't fall into the measured time.
 */
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import bridge from '../page-bridge/main.ts?script';
import { fanslySite } from '../shared/fansly/site.ts';
import { sessionCookie } from '../testing/fansly-site/api/api.ts';
import type { Creator } from '../testing/fansly-site/creator.ts';
import { type FanslyStandIn, startFanslySite } from '../testing/fansly-site/site.ts';
import type { Result } from './measure.ts';

const watchedSeconds = 45;
const chatMessages = 2_000;
const chats = 500;

/** What the script in the Fansly pages costs those who work in them. */
export async function benchPageBridge(): Promise<Result[]> {
  const site = await startFanslySite();
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox', `--host-resolver-rules=${site.localSites.resolverRules.join()}`],
  });

  /** A signed-in page of its own process, as the shell has it. */
  async function open(creator: Creator, path: string, withBridge = true): Promise<Page> {
    // A context of its own keeps cookies and storage apart, so the same creator can be open twice,
    // with the bridge and without.
    const context = await browser.newContext({ ignoreHTTPSErrors: true });
    const { webOrigin } = fanslySite;
    const [name, value] = sessionCookie(creator).split(';')[0]!.split('=') as [string, string];
    await context.addCookies([
      { name, value, domain: `.${new URL(webOrigin).host}`, path: '/', secure: true },
    ]);
    const signIn = `localStorage.setItem('session_token', ${JSON.stringify(creator.token)});
      localStorage.setItem('device_id', ${JSON.stringify(creator.deviceId)});`;
    // All of it is one script that runs before the page's own. The session comes first, then
    // `pageHost`, which has to exist by the time the bridge runs.
    await context.addInitScript(withBridge ? `${signIn}\n${pageHost}\n${bridge}` : signIn);
    const page = await context.newPage();
    await page.goto(webOrigin + path);
    return page;
  }

  try {
    // The second measurement starts when the first is over, so that neither slows the other.
    return [await measureBusyChat(site, open), await measureBadges(site, open)];
  } finally {
    await browser.close();
    site.close();
  }
}

type Open = (creator: Creator, path: string, withBridge?: boolean) => Promise<Page>;

/** Nobody listens: only the page's own work counts. */
const pageHost = `const pageHost = {
  send() {}, sendToEmbedder() {}, on: () => () => {}, request: () => Promise.resolve({ ok: false }),
};`;

/** A chat with a long history, in which somebody writes every second. */
async function measureBusyChat({ world }: FanslyStandIn, open: Open): Promise<Result> {
  const ada = world.addCreator({ username: 'ada' });
  const sam = world.addFan({ username: 'sam', displayName: 'Sam' });
  const chat = world.openChat(ada, sam);
  // Counts down so that the oldest message is written first: number 2000 lies 2,000 minutes back,
  // number 1 one minute.
  for (let count = chatMessages; count > 0; count--) {
    const at = world.now() - count * 60_000;
    world.write(chat, count % 2 ? sam : ada, `Message number ${count} of a long talk`, { at });
  }
  const path = `/messages/${chat.groupId}`;
  // Both pages show the same chat at the same time, so each new message and each mood of the
  // machine meets both.
  const pages = await Promise.all([open(ada, path, true), open(ada, path, false)]);
  await Promise.all(pages.map(showWholeChat));
  const talk = setInterval(() => world.write(chat, sam, 'One more'), 1_000);
  const [withBridge, without] = (await Promise.all(pages.map(workIn))) as [number, number];
  clearInterval(talk);
  await Promise.all(pages.map((page) => page.context().close()));
  // The part of the time that the bridge alone keeps the thread busy. With 1.5 s against 1.05 s it
  // is 0.45 ÷ 45 = 0.01; the limit allows 0.9 s.
  return {
    name: `the bridge's main-thread time in a chat of ${chatMessages} messages ÷ the time that passes`,
    ratio: (withBridge - without) / watchedSeconds,
    limit: { atMost: 0.02 },
    details: `${perMinute(withBridge)} a minute with it, ${perMinute(without)} without`,
  };
}

/**
 * Scales the watched time to a minute: 0.9 s of 45 become 1200 ms.
 */
const perMinute = (seconds: number) => `${((seconds / watchedSeconds) * 60_000).toFixed(0)} ms`;

const showWholeChat = (page: Page) =>
  page.waitForFunction(
    (count) => {
      const shown = document.querySelectorAll('[data-message]');
      const list = shown[0]?.parentElement;
      // Goes to the top, or one pixel off it if already there. Each look thus moves the list, and
      // the page gets a scroll event that can make it load older messages.
      list?.scrollTo(0, list.scrollTop ? 0 : 1);
      return shown.length >= count;
    },
    chatMessages,
    { polling: 200, timeout: 60_000 },
  );

/** The seconds of processor time that the page's main thread takes while it is watched. */
async function workIn(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  // With thread ticks the figure is the time the thread really ran, not the time it waited for a
  // processor. It must be set before the first reading.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
  // The metric only adds up, so what loading took is in both readings and drops out.
  const before = await read();
  await new Promise((resolve) => setTimeout(resolve, watchedSeconds * 1_000));
  return (await read()) - before;
}

/** The list of chats is scrolled through while the fans' badges come and go. */
async function measureBadges({ world }: FanslyStandIn, open: Open): Promise<Result> {
  const bea = world.addCreator({ username: 'bea' });
  for (let count = 0; count < chats; count++) {
    const fan = world.addFan({ username: `fan${count}`, displayName: `Fan number ${count}` });
    world.write(world.openChat(bea, fan), fan, 'Hello', { at: world.now() - count * 60_000 });
    bea.earn('tip', fan, count * 10);
  }
  const page = await open(bea, '/messages');
  await page.waitForFunction(
    (count) => {
      // Bringing the last row into view makes the list load the next ones, until all 500 are
      // there.
      const rows = document.querySelectorAll('a[href^="/messages/"]');
      rows[rows.length - 1]?.scrollIntoView();
      return rows.length >= count;
    },
    chats,
    { polling: 300, timeout: 60_000 },
  );
  const list = page.locator('a[href^="/messages/"]').first().locator('..');
  // Loading has left the list at its end, but the scrolling below starts from the top.
  await list.evaluate((element) => element.scrollTo(0, 0));
  const badge = page.locator('.dovra-fan-spend-tag');
  // The sixth badge shows that the bridge has its figures and has begun to mark the rows.
  await badge.nth(5).waitFor({ timeout: 60_000 });
  // Other programs lengthen frames too. What the badges do comes back in every round, so the best one tells it.
  const longest: number[] = [];
  for (let round = 0; round < 5; round++) longest.push(await list.evaluate(scrollAndWatch));
  return {
    name: `the longest frame with badges in a list of ${chats} chats ÷ 50 ms`,
    ratio: Math.min(...longest) / 50,
    limit: { atMost: 1 },
    details: `${longest.map(Math.round).join(', ')} ms`,
  };
}

/** Runs in the page: down and up again, past new fans and known ones. Answers the longest frame in milliseconds. */
async function scrollAndWatch(list: Element): Promise<number> {
  const start = performance.now();
  let longest = 0;
  // Ends with the first frame that reaches seven seconds. This function is sent to the page as
  // text, so it can't use anything declared outside it.
  for (let last = start; last < start + 7_000;) {
    await new Promise(requestAnimationFrame);
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    // A cosine gives a soft start and turn: from 0 to 800 pixels after about 3.5 seconds and back
    // at the top after 6.9, just within the seven.
    list.scrollTo(0, 400 * (1 - Math.cos((now - start) / 1_100)));
  }
  return longest;
}
