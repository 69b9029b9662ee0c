import { startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { cloudOnly, sessionCookie } from './cloud-service.ts';
import { createSharedTime } from '../../testing/shared-time.ts';
import { type TestService, caller, startTestService } from './test-service.ts';

const second = 1000;
const pieceBytes = 256 * 1024;

/** Machines of one agency in simulated time, each behind a line of its own, and a workspace of that size. */
export async function startSlowLines(workspaceBytes: number) {
  const time = createSharedTime('2026-09-10T10:00:00.000Z');
  const cloud = await startCloudStandIn(time);
  const services: TestService[] = [];
  /** How many seconds each change needed to reach the cloud, by its title. Until it has, since when it waits. */
  const took = new Map<string, number>();
  const waiting = new Map<string, number>();

  function noteArrivals(): void {
    for (const { title } of cloud.workspace('north').state.scripts as { title: string }[]) {
      if (waiting.has(title)) took.set(title, (time.now() - waiting.get(title)!) / second);
      waiting.delete(title);
    }
  }

  /** It takes that long for the workspace's upload, and a quarter of it for the download. */
  const line =
    (uploadSeconds: number): typeof fetch =>
    async (url, request = {}) => {
      let freeAt = time.now();
      const carry = async (bytes: number) => {
        freeAt += (bytes / workspaceBytes) * uploadSeconds * second;
        if (freeAt - time.now() >= 100) await time.sleep(freeAt - time.now());
        request.signal?.throwIfAborted();
      };
      let { body } = request;
      if (body instanceof ReadableStream) {
        const pieces: Uint8Array[] = [];
        for await (const piece of body as AsyncIterable<Uint8Array>) {
          await carry(piece.length);
          pieces.push(piece);
        }
        body = Buffer.concat(pieces);
      }
      const answer = await time.standStill(fetch(url, { ...request, body }));
      let rest = Buffer.from(await time.standStill(answer.arrayBuffer()));
      if (request.method === 'PUT') noteArrivals();
      let size = 100;
      const arriving = new ReadableStream<Uint8Array>({
        async pull(output) {
          const piece = rest.subarray(0, size);
          [rest, size] = [rest.subarray(size), pieceBytes];
          await carry(piece.length / 4);
          output.enqueue(piece);
          if (!rest.length) output.close();
        },
      });
      return new Response(arriving, answer);
    };

  async function startMachine(uploadSeconds: number, slowBy = 0) {
    const account = { email: `person${services.length}@example.com`, password: 'correct horse battery' };
    cloud.account({ ...account, agency: 'North' });
    const env = { ...cloud.env, ...cloudOnly };
    const service = await startTestService({ env, clock: time.clock(slowBy), http: line(uploadSeconds) });
    services.push(service);
    const { headers } = await time.during(service.stranger.post('/api/auth/login', account));
    const window = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(headers)}` });
    return {
      service,
      async write(title: string): Promise<void> {
        waiting.set(title, time.now());
        await time.standStill(window.post('/api/scripts', { title, body: title, category: 'All' }));
      },
    };
  }

  const founder = await startMachine(0);
  await founder.write('Big');
  founder.service.db.run('UPDATE scripts SET body = ?', ['x'.repeat(workspaceBytes)]);
  while (waiting.size) await time.pass(second);
  took.clear();

  return {
    time,
    took,
    waiting,
    startMachine,
    async stop(): Promise<void> {
      cloud.goAway();
      await time.during(Promise.all(services.map((service) => service.stop())));
      await cloud.stop();
    },
  };
}
