/** The whole shell on a platform without a browser, with a service that answers whatever a test wants. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fakeClock } from '../../testing/fake-clock.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import { serviceProof } from '../../shared/service-proof.ts';
import { createDesktopApp, type DesktopAppOptions } from '../app.ts';
import { readConfiguration, type Configuration } from '../configuration.ts';
import { createFakePlatform } from '../platform/testing/fake-platform.ts';

/** How a service that knows the shell's token answers a health check. */
export function healthy(query: URLSearchParams, { internalApiToken, appPort }: Configuration): Response {
  const proof = serviceProof(internalApiToken, appPort, query.get('challenge') ?? '');
  return Response.json({ ok: true, service: 'dovra-crm', databaseReady: true, proof });
}

interface TestAppOptions extends Partial<Pick<DesktopAppOptions, 'system' | 'fanslyPageScript'>> {
  env?: NodeJS.ProcessEnv;
  /** The creators that the service lists. */
  creators?: object[];
  /** Answers whatever else the shell asks of the service, health checks aside. */
  service?: (url: URL, request: RequestInit) => Response | Promise<Response>;
}

export function createTestApp({ env, creators = [], service, ...options }: TestAppOptions = {}) {
  const userData = temporaryFolder();
  const platform = createFakePlatform();
  const clock = fakeClock();
  const configuration = readConfiguration({});
  const ended = { count: 0, code: 0 };
  const app = createDesktopApp({
    platform,
    configuration,
    env: { CRM_SKIP_SERVER: '1', ...env },
    clock,
    http: async (input, init = {}) => {
      const url = new URL(input as string | URL);
      if (url.pathname === '/api/health') return healthy(url.searchParams, configuration);
      if (url.pathname === '/api/internal/creators') return Response.json({ creators });
      return service?.(url, init) ?? new Response(null, { status: 404 });
    },
    system: 'linux',
    home: userData,
    folders: { userData, logs: join(userData, 'logs') },
    appVersion: '1.2.3',
    packaged: false,
    appRoot: userData,
    serviceScript: '',
    site: fanslySite,
    fanslyPageScript: null,
    onEnded: (code) => Object.assign(ended, { count: ended.count + 1, code }),
    ...options,
  });
  return {
    app,
    platform,
    clock,
    userData,
    ended,
    /** A session that an earlier run has left on disk. */
    leavePartition: (folder: string) => {
      mkdirSync(join(userData, 'Partitions', folder), { recursive: true });
      return platform.partition(`persist:${folder}`);
    },
    open: async () => {
      await app.start([]);
      const [window] = platform.windows;
      if (!window) throw new Error('The window did not open');
      // Its user may see every creator.
      window.page.onRun = (script) => (script.includes('/shown') ? 204 : undefined);
      return window;
    },
  };
}
