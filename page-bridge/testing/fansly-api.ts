/**
 * A page's gateway on the stand-in of Fansly's API, without a server or a browser, on a clock that the test moves:
 *
 *     const fansly = fanslyApi();
 *     const result = await fansly.finish(send(…));
 *     expect(fansly.chat.messages).toHaveLength(1);
 */
import { settled, fakeClock } from '../../testing/fake-clock.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import type { PageHost } from '../../shared/page-host.ts';
import { answerApi, failure } from '../../testing/fansly-site/api/api.ts';
import { Faults } from '../../testing/fansly-site/faults.ts';
import { RequestLog, type LoggedRequest } from '../../testing/fansly-site/request-log.ts';
import { World } from '../../testing/fansly-site/world.ts';
import { createFanslyClock } from '../delivery/fansly-clock.ts';
import { createGateway } from '../gateway/gateway.ts';
import { memoryStorage } from './memory-storage.ts';

export function fanslyApi() {
  const clock = fakeClock();
  const world = new World(() => clock.millis());
  const [faults, log] = [new Faults(), new RequestLog()];
  const ada = world.addCreator({ username: 'ada' });
  const sam = world.addFan({ username: 'sam', displayName: 'Sam' });
  const chat = world.openChat(ada, sam);
  const storage = { local: memoryStorage(), session: memoryStorage() };

  async function answer(address: string, init: RequestInit = {}): Promise<Response> {
    const url = new URL(address);
    const request: LoggedRequest = {
      time: clock.millis(),
      method: init.method ?? 'GET',
      host: url.host,
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers: Object.fromEntries(new Headers(init.headers)),
      body: typeof init.body === 'string' ? JSON.parse(init.body) : null,
      status: null,
    };
    log.all.push(request);
    const fault = faults.take(request);
    if (fault?.abort) throw new TypeError('Failed to fetch');
    if (fault?.delayMs) await new Promise<void>((resolve) => void clock.after(fault.delayMs!, resolve));
    const refused = (fault?.status ?? 200) >= 400;
    const { status, body } = refused ? failure(fault!.status!, 0, '') : answerApi(world, faults, request);
    if (fault?.hang) {
      return new Promise((_resolve, reject) =>
        init.signal?.addEventListener('abort', () => reject(init.signal!.reason as Error)),
      );
    }
    const headers = new Headers(fault?.retryAfter ? { 'retry-after': String(fault.retryAfter) } : undefined);
    return Response.json(fault?.body ?? body, { status, headers });
  }

  /** As a page has it after a load: what is stored stays. */
  function openPage() {
    const gateway = createGateway({
      clock,
      storage,
      site: fanslySite,
      fetch: answer as typeof fetch,
      log: () => undefined,
    });
    gateway.rememberFanslyApiHeaders({ authorization: ada.token, 'x-bc': ada.deviceId });
    // The header that tells Fansly's time knows no parts of a second.
    const shell: Pick<PageHost, 'on'> = {
      on(_channel, listener) {
        listener(-900);
        return () => undefined;
      },
    };
    const fanslyClock = createFanslyClock({ clock, shell });
    return { clock, storage, site: fanslySite, gateway, fanslyClock };
  }

  /** Lets time pass until the work has ended. */
  async function finish<Result>(work: Promise<Result>): Promise<Result> {
    let ended = false;
    work.then(
      () => (ended = true),
      () => (ended = true),
    );
    for (await settled(); !ended; await settled()) await clock.pass(100);
    return work;
  }

  return { clock, world, faults, log, ada, sam, chat, openPage, finish };
}
