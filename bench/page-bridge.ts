import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chromium, type Browser } from 'playwright-core';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import bridge from '../page-bridge/main.ts?script';
import { type Result, median } from './measure.ts';

const messages = 2_000;
const seconds = 10;
const rounds = 3;

/** What the script in the Fansly pages costs a page whose long chat goes on while somebody looks at it. */
export async function benchPageBridge(): Promise<Result[]> {
  const site = await serveChat();
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  });
  try {
    const costs: Record<'with' | 'without', number[]> = { with: [], without: [] };
    for (let round = 0; round < rounds; round++) {
      costs.without.push(await mainThreadTime(browser, site.address));
      costs.with.push(await mainThreadTime(browser, site.address, scriptOfPage));
    }
    const [loaded, bare] = [median(costs.with), median(costs.without)];
    return [
      {
        name: `main-thread time that the page bridge adds to a busy chat with ${messages} messages ÷ all there is`,
        ratio: (loaded - bare) / 60_000,
        limit: { atMost: 0.02 },
        details: `${loaded.toFixed(0)} ms a minute against ${bare.toFixed(0)} ms`,
      },
    ];
  } finally {
    await browser.close();
    site.close();
  }
}

/** The script with a shell that hears everything and says nothing. */
const scriptOfPage = `((pageHost) => {\n${bridge}\n})({
  send() {}, on() {}, sendToEmbedder(_, message) { JSON.stringify(message); }, request: async () => ({}),
})`;

/** Milliseconds a minute. */
async function mainThreadTime(browser: Browser, address: string, script?: string): Promise<number> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  try {
    if (script) await page.addInitScript(script);
    await page.goto(address);
    const session = await page.context().newCDPSession(page);
    // Processor time, since a busy machine makes everything last longer.
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    const taskTime = async () => {
      const { metrics } = await session.send('Performance.getMetrics');
      return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1_000;
    };
    await page.waitForTimeout(2_000);
    const before = await taskTime();
    await page.waitForTimeout(seconds * 1_000);
    return ((await taskTime()) - before) * (60 / seconds);
  } finally {
    await page.close();
  }
}

/** A chat in which a message comes every second, while somebody scrolls through it. */
async function serveChat() {
  const server = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end(chatPage),
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    address: `http://127.0.0.1:${port}/messages/700000000000000003`,
    close: () => void server.close(),
  };
}

const chatPage = `<!doctype html><title>Messages</title>
<style>
  body { margin: 0; height: 100vh; display: flex; flex-direction: column; font: 14px sans-serif }
  header { height: 60px; display: flex; gap: 16px } main { flex: 1; display: flex; min-height: 0 }
  .list { width: 34%; overflow: auto } .list a { display: flex; height: 64px }
  .chat { flex: 1; display: flex; flex-direction: column } .lines { flex: 1; overflow: auto }
  .line { display: flex; margin: 6px } .text { background: #eee; padding: 6px } textarea { height: 50px }
</style>
<header><a href="/messages">Messages <b>3</b></a><a href="/notifications">Notices</a><span>$100.00</span><span>#12</span></header>
<main><div class="list"></div><div class="chat">
  <div><a href="/user700000000000000002"><strong>Sam</strong> @sam</a></div>
  <div class="lines"></div><textarea placeholder="Message @sam"></textarea>
</div></main>
<script>
  const add = (parent, html) => parent.insertAdjacentHTML('beforeend', html);
  const [list, lines] = ['.list', '.lines'].map((name) => document.querySelector(name));
  for (let id = 0; id < 100; id++)
    add(list, '<a href="/messages/' + id + '"><img alt=""><div><strong>Fan ' + id + '</strong><p>Hello</p></div></a>');
  let count = 0;
  const write = () => add(lines, '<div class="line"><div class="face"><img alt=""></div><div class="text"><div><span>Message ' + count++ +
    ' of a chat that goes on and on</span></div><div class="time"><span>12:30</span><i class="icon"></i></div></div></div>');
  while (count < ${messages}) write();
  setInterval(() => { write(); lines.scrollTop = lines.scrollHeight; }, 1_000);
  const step = () => { lines.scrollTop -= 3; requestAnimationFrame(step); };
  step();
</script>`;
