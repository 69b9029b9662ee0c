import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { PlatformError } from '../platform.ts';
import { Connection } from './connection.ts';
import { freeProfile } from './leftover.ts';

const START_TIMEOUT_MS = 90_000;
const CLOSE_TIMEOUT_MS = 10_000;

export interface BrowserOptions {
  program: string;
  profile: string;
  headless: boolean;
  /** `MAP name:port address`: names that only this browser knows. */
  resolverRules: string;
  /** The key of a certificate to accept although nobody vouches for it; see `LocalSites`. */
  certificate?: string;
}

export interface BrowserProcess {
  connection: Connection;
  /** Settles when the process has ended, with the reason in words. */
  ended: Promise<string>;
  /** Ends the browser in order: a kill would lose the newest cookies. Never fails. */
  close(): Promise<void>;
}

const switches = ({ profile, headless, resolverRules, certificate }: BrowserOptions) => [
  '--remote-debugging-pipe',
  `--user-data-dir=${profile}`,
  `--host-resolver-rules=${resolverRules}`,
  ...(certificate ? [`--ignore-certificate-errors-spki-list=${certificate}`] : []),
  // The host document is an isolated web app in developer mode, and holds the pages in controlled frames.
  '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame,IwaControlledFrame,UnframedIwa',
  '--disable-features=Translate,IntensiveWakeUpThrottling,CalculateNativeWinOcclusion',
  // Pages work while nobody looks at them.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // A sign-in lives in local storage too, which would be on disk only seconds later.
  '--enable-aggressive-domstorage-flushing',
  // A purchase is announced with a sound, whether or not somebody has clicked before.
  '--autoplay-policy=no-user-gesture-required',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-sync',
  '--disable-component-update',
  '--disable-background-networking',
  ...(headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
  // Chromium refuses to run as root with its sandbox on.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
];

export async function startBrowser(options: BrowserOptions): Promise<BrowserProcess> {
  await freeProfile(options.profile);
  // A browser that finds its profile taken hands over to the other one and ends. The other one may be about to end
  // itself, so this is worth a second and a third try.
  for (let attempt = 1; ; attempt++) {
    const browser = launch(options);
    const failure = await readiness(browser);
    if (!failure) return browser;
    await browser.close();
    if (attempt === 3)
      throw new PlatformError('BROWSER_FAILED', `${options.program} did not start: ${failure}`);
    await sleep(700 * attempt);
  }
}

function launch(options: BrowserOptions): BrowserProcess {
  const child = spawn(options.program, switches(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal reaches the whole group; the browser must outlive the shell's own farewell.
    detached: process.platform !== 'win32',
  });
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = endOf(child);
  void ended.then(() => connection.close());
  const hasEnded = (timeoutMs: number) =>
    Promise.race([ended.then(() => true), sleep(timeoutMs, false, { ref: false })]);

  return {
    connection,
    ended,
    async close() {
      connection.browser.send('Browser.close').catch(() => undefined);
      if (await hasEnded(connection.closed ? 1_000 : CLOSE_TIMEOUT_MS)) return;
      connection.hangUp();
      child.kill('SIGTERM');
      if (await hasEnded(2_000)) return;
      child.kill('SIGKILL');
      await hasEnded(1_000);
    },
  };
}

/** Null once the browser answers, else what went wrong. */
async function readiness({ connection, ended }: BrowserProcess): Promise<string | null> {
  const answer = connection.browser.send('Browser.getVersion').then(
    () => null,
    () => ended,
  );
  return Promise.race([answer, ended, sleep(START_TIMEOUT_MS, 'no answer', { ref: false })]);
}

function endOf(child: ChildProcess): Promise<string> {
  let lastWords = '';
  child.stderr?.on('data', (chunk: Buffer) => (lastWords = (lastWords + chunk.toString()).slice(-600)));
  return new Promise((resolve) => {
    child.on('error', (error) => resolve(error.message));
    child.on('exit', (code, signal) => {
      const reason = signal ? `ended by ${signal}` : `ended with code ${code}`;
      resolve(lastWords.trim() ? `${reason}: ${lastWords.trim()}` : reason);
    });
  });
}
