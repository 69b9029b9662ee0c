import { fakeClock } from '../../testing/fake-clock.ts';
import type { DesktopBridge } from '../../shared/desktop-bridge.ts';
import type { Environment } from '../shell/environment.ts';
import { createMemoryStorage } from '../shell/memory-storage.ts';

/** What a fake service answers: a body, or a status with a body, or a network failure. */
type Answer = { status?: number; body?: unknown; headers?: Record<string, string> } | 'no network';
export type Route = Answer | ((request: { path: string; body: any }) => Answer | Promise<Answer>);

interface World {
  /** The service's answers by method and path, with or without the query. */
  routes?: Record<string, Route>;
  bridge?: DesktopBridge;
  /** What the window's memory holds from the page before. */
  stored?: Record<string, string>;
}

/** A world for the window's state: scripted answers, time that a test moves and a page that only records what happens to it. */
export function fakeEnvironment(options: World = {}) {
  const { routes = {}, bridge = {}, stored = {} } = options;
  const requests: { route: string; body: any }[] = [];
  const visits: string[] = [];
  const online = new Set<() => void>();
  const memory = createMemoryStorage({ name: '' });
  for (const [key, value] of Object.entries(stored)) memory.setItem(key, value);
  const clock = fakeClock();

  const fetch: Environment['fetch'] = async (input, init) => {
    const path = input as string;
    const route = `${init?.method ?? 'GET'} ${path}`;
    const body: unknown = typeof init?.body === 'string' ? JSON.parse(init.body) : undefined;
    requests.push({ route, body });
    const scripted = routes[route] ?? routes[route.split('?')[0]!] ?? { status: 404, body: {} };
    const answer = typeof scripted === 'function' ? await scripted({ path, body }) : scripted;
    init?.signal?.throwIfAborted();
    if (answer === 'no network') throw new TypeError('Failed to fetch');
    const text = typeof answer.body === 'string' ? answer.body : JSON.stringify(answer.body ?? {});
    return new Response(text, { status: answer.status ?? 200, headers: answer.headers });
  };

  const environment: Environment = {
    fetch,
    clock,
    memory,
    bridge,
    showsShell: true,
    navigator: { platform: 'Win32', userAgent: '' },
    page: {
      reload: () => visits.push('reload'),
      leaveFor: (address) => visits.push(address),
      onOnline(listener) {
        online.add(listener);
        return () => online.delete(listener);
      },
    },
  };
  return {
    ...environment,
    clock,
    routes,
    requests,
    visits,
    sent: (route: string) => requests.filter((request) => request.route === route),
    networkReturns: () => [...online].forEach((listener) => listener()),
  };
}
