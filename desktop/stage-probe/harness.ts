/**
 * A tool for developers, off unless DOVRA_PROBE_STAGE is "1": it stages messages in an open Fansly page without any
 * help of the window, and writes a report. Some of its settings really send.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { every, type Clock, type Timer } from '../../shared/clock.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { PageExchange } from '../fansly/exchange.ts';
import type { FindFanslyPage } from '../fansly/find-page.ts';
import type { Page, Platform } from '../platform/platform.ts';
import { probePage, type Report } from './probe.ts';
import type { ProbeSettings } from './settings.ts';

const TICK_MS = 2_500;

interface HarnessOptions {
  settings: ProbeSettings | null;
  platform: Pick<Platform, 'pages'>;
  findFanslyPage: FindFanslyPage;
  exchange: PageExchange;
  site: FanslySite;
  databasePath: string;
  clock: Clock;
  quit: () => void;
}

export function scheduleStageProbeIfRequested(options: HarnessOptions): void {
  const { settings, platform, findFanslyPage, exchange, site, databasePath, clock, quit } = options;
  if (!settings) return;
  const { currentChat, groupId, timeoutMs, outputPath, exit } = settings;
  const startedAt = clock.millis();
  let running = false;
  const ticks: Timer = every(clock, TICK_MS, () => void runStageProbeTick());

  async function runStageProbeTick() {
    if (running) return;
    running = true;
    try {
      const page = findFanslyPage('', '');
      if (clock.millis() - startedAt > timeoutMs) return finish(await timeoutReport(page));
      if (!page || !(await showsChat(page))) return;
      finish(await probePage(page, { exchange, settings: settings!, databasePath, clock }));
    } catch (error) {
      const { message } = error as Error;
      if (!/target closed|destroyed/i.test(message)) {
        console.warn(`[dovra-probe] execute failed: ${message}`);
      }
    } finally {
      running = false;
    }
  }

  /** False when the page had to be led elsewhere first, or the user has yet to open a chat. */
  async function showsChat(page: Page): Promise<boolean> {
    const inMessages = /\/messages/i.test(page.url);
    if (currentChat || (inMessages && page.url.includes(groupId))) return inMessages;
    await page.load(`${site.webOrigin}/messages${groupId && `/${groupId}`}`).catch(() => undefined);
    return false;
  }

  async function timeoutReport(page: Page | null): Promise<Report> {
    return {
      ok: false,
      reason: 'probe_timeout',
      waitedMs: timeoutMs,
      diagnostics: (await page?.run(diagnose).catch(() => ({}))) ?? {},
      pages: platform
        .pages()
        .map(({ kind, url, partition }) => ({ type: kind, url, partition: partition?.name ?? '' })),
    };
  }

  function finish(report: Report) {
    mkdirSync(dirname(outputPath), { recursive: true });
    writeFileSync(outputPath, JSON.stringify(report, null, 2), { mode: 0o600 });
    console.log(`[dovra-probe] ${JSON.stringify(report)}`);
    ticks.cancel();
    if (exit) quit();
  }
}

/** Runs in the page. */
const diagnose = `({
  bodyPreview: document.body.innerText.replace(/\\s+/g, ' ').trim().slice(0, 320),
  isolatedBridge: true,
  hasComposer: [...document.querySelectorAll('[contenteditable="true"], textarea, [role="textbox"]')]
    .some((node) => node.getBoundingClientRect().height > 14),
})`;
