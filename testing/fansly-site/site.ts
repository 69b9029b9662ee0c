/**
 * A stand-in of the Fansly site for tests: its pages, its API, its socket and its media, all on this machine, on the
 * addresses that the app really uses. `browserSettings` leads the app's browser there, `fetch` other code.
 *
 *     const site = await startFanslySite();
 *     const ada = site.world.addCreator({ username: 'ada' });
 *     site.faults.answer('/message', { method: 'POST', status: 500 });
 *     site.log.to('/message', { method: 'POST' });
 *
 * `startAppOnFansly` (app.ts) starts the whole app on it.
 */
import { fanslySite } from '../../shared/fansly/site.ts';
import type { LocalSites } from '../../desktop/platform/platform.ts';
import { makeCertificate } from './certificate.ts';
import { type Look, plainLook } from './creator.ts';
import { Faults } from './faults.ts';
import { fetchFrom } from './fetch.ts';
import { noise, plainPicture } from './pictures.ts';
import { Pages } from './pages.ts';
import { RequestLog } from './request-log.ts';
import { type Sale, type SaleOptions, createSale } from './sale.ts';
import { serveSite } from './server.ts';
import { Sockets } from './sockets.ts';
import { World } from './world.ts';

export interface FanslyStandIn {
  world: World;
  faults: Faults;
  log: RequestLog;
  sockets: Sockets;
  pages: Pages;
  /** How the app's browser finds the site. */
  localSites: LocalSites;
  /** `fetch` for code outside the browser: the site's addresses lead here, all others to the network. */
  fetch: typeof fetch;
  sell(sale: SaleOptions): Sale;
  close(): void;
}

interface SiteOptions {
  now?: () => number;
  /** How the pages look to visitors who aren't signed in. */
  look?: Partial<Look>;
  /** How wide and high each picture is. */
  picturePixels?: number;
  /** Whether pictures are as hard to compress as photos. */
  photos?: boolean;
}

export async function startFanslySite({
  now,
  look,
  picturePixels = 64,
  photos = false,
}: SiteOptions = {}): Promise<FanslyStandIn> {
  const { webOrigin, apiOrigin } = fanslySite;
  const host = new URL(webOrigin).host;
  const world = new World(now);
  const [log, faults] = [new RequestLog(), new Faults()];
  const pages = new Pages(
    world,
    { ...plainLook, ...look },
    `default-src 'self'; style-src 'self'; img-src 'self' data: https://*.${host}; ` +
      `media-src https://*.${host}; connect-src 'self' https://*.${host} wss://*.${host}; object-src 'none'`,
  );
  const certificate = await makeCertificate(host);
  const apiHost = new URL(apiOrigin).host;
  const { server, port } = await serveSite({
    world,
    log,
    faults,
    pages,
    certificate,
    webOrigin,
    apiHost,
    picture: (photos ? noise : plainPicture)(picturePixels),
  });
  const sockets = new Sockets(server, pages);
  return {
    world,
    faults,
    log,
    sockets,
    pages,
    localSites: {
      resolverRules: [`MAP ${host}:443 127.0.0.1:${port}`, `MAP *.${host}:443 127.0.0.1:${port}`],
      certificate: certificate.fingerprint,
    },
    fetch: fetchFrom({ host, port, certificate: certificate.cert }),
    sell: (sale) => createSale({ world, pages, sockets }, sale),
    close() {
      server.closeAllConnections();
      server.close();
      sockets.close();
    },
  };
}
