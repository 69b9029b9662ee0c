/*
 * Starts the app against a simulated site and a tiny local service, then times how long a sale on
 * the site's socket takes to raise an alert in the window. The order matters: the app opens its
 * window, the creator is signed in, the window reports the login, and the socket must be connected
 * before the first sale. Each sale is followed by an empty script call, whose median time is taken
 * off the median alert.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { interactivePartitionForCreator } from '../shared/fansly/partitions.ts';
import { serviceProof } from '../shared/service-proof.ts';
import { signIn } from '../testing/fansly-site/sign-in.ts';
import { startFanslySite } from '../testing/fansly-site/site.ts';
import { createBenchApp } from './fansly-app.ts';
import { type Result, median } from './measure.ts';
import { internalToken } from './service.ts';

const sales = 15;
const creator = {
  id: 1,
  agency_id: 1,
  platform_creator_id: null,
  handle: 'ada',
  display_name: 'Ada',
  agency_session_namespace: 'bench',
};

/** How long it takes until the window tells of a sale that Fansly has put on its socket. */
export async function benchSales(): Promise<Result[]> {
  const folder = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  // The app enters itself in the user's list of apps, which is no matter of a benchmark.
  Object.assign(process.env, { XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder });
  const site = await startFanslySite();
  const service = await serveWindow();
  const { platform, app } = createBenchApp(site, service.address, folder);
  try {
    await app.start([]);
    const window = platform.pages().find(({ kind }) => kind === 'window')!;
    const ada = site.world.addCreator({ username: 'ada' });
    const sam = site.world.addFan({ username: 'sam' });
    await signIn(platform.partition(interactivePartitionForCreator(creator)), ada);
    await window.run('crmDesktop.notifyAuthenticated()');
    // The sale is sent over the creator's socket, so selling waits until there is one.
    while (site.sockets.count(ada) === 0) await pause(200);
    await pause(2_000);

    const [alerts, roundTrips]: [number[], number[]] = [[], []];
    // Amounts run from 100 to 1500 cents in steps of 100, which makes 15 sales of different size.
    for (let cents = 100; cents <= sales * 100; cents += 100) {
      const start = performance.now();
      // The window is asked to listen before the sale is made, and the promise is awaited after
      // it. The other way round, a quick alert could pass unheard.
      const heard = window.run('nextAlert()');
      site.sell({ creator: ada, fan: sam, cents }).socket();
      await heard;
      const middle = performance.now();
      // Evaluating 0 does no work in the window, so its time is the bare cost of a call.
      await window.run('0');
      alerts.push(middle - start);
      roundTrips.push(performance.now() - middle);
    }
    // Medians of 240 ms and 5 ms would give (240 - 5) / 1000 = 0.235.
    const [alert, roundTrip] = [median(alerts), median(roundTrips)];
    return [
      {
        name: 'from the socket to the window, beyond a round trip to the window ÷ one second',
        ratio: (alert - roundTrip) / 1_000,
        limit: { atMost: 1 },
        details: `${alert.toFixed(0)} ms against ${roundTrip.toFixed(0)} ms`,
      },
    ];
  } finally {
    // The app quits first, while the service and the site still answer, and its folder goes last.
    await app.quit();
    service.close();
    site.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** The least that the shell takes for its service, and a window that waits for alerts. */
async function serveWindow() {
  const page = `<!doctype html><script>
    const nextAlert = () => new Promise((resolve) => {
      const stop = crmDesktop.onPurchaseAlert(() => (stop(), resolve()));
    });
  </script>`;
  const answers: Record<string, string> = {
    '/': page,
    '/api/internal/creators': JSON.stringify({ creators: [creator] }),
  };
  const server = createServer(({ url = '', socket }, response) => {
    // A health request with a challenge gets a proof made from the token, the port it came in on
    // and the challenge. Without one, the path falls through to {}, as other unlisted paths do.
    const challenge = /^\/api\/health\?challenge=(\w+)/.exec(url)?.[1];
    const health = () => {
      const proof = serviceProof(internalToken, socket.localPort ?? 0, challenge ?? '');
      return JSON.stringify({ service: 'dovra-crm', databaseReady: true, proof });
    };
    response.setHeader('content-type', 'text/html').end(challenge ? health() : (answers[url] ?? '{}'));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}`, close: () => void server.close() };
}
