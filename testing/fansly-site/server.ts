/** The site's web server: one port for all of its hosts. */
import { createServer, type Server } from 'node:https';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { answerApi } from './api/api.ts';
import type { Certificate } from './certificate.ts';
import type { AnswerFault, Faults } from './faults.ts';
import type { Pages } from './pages.ts';
import type { LoggedRequest, RequestLog } from './request-log.ts';
import type { World } from './world.ts';

interface ServerOptions {
  world: World;
  log: RequestLog;
  faults: Faults;
  pages: Pages;
  certificate: Certificate;
  webOrigin: string;
  apiHost: string;
  picture: Buffer;
}

/**
 * Resolves once the server listens. The host of each request decides who answers: the event
 * stream, the API, the pages or, for any other host, the picture.
 */
export async function serveSite(options: ServerOptions): Promise<{ server: Server; port: number }> {
  const { world, log, faults, pages, webOrigin, apiHost, picture } = options;
  const webHost = new URL(webOrigin).host;

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', `https://${request.headers.host}`);
    // Comes before the log and the faults, so event streams are neither recorded nor disturbed.
    if (url.host.startsWith('feed')) return pages.follow(request, response);
    const logged = await entry(request, url, world.now());
    // Logged before a fault can strike, so a delayed or aborted request is on record too. Requests
    // for pictures are left out.
    if (url.host === webHost || url.host === `www.${webHost}` || url.host === apiHost) log.all.push(logged);

    // Preflights never ask for a fault, so one meant for a request can't be spent on the preflight
    // before it.
    const fault = request.method === 'OPTIONS' ? undefined : faults.take(logged);
    if (fault?.delayMs) await sleep(fault.delayMs);
    // The client sees a broken connection instead of a status. A delay in the same fault has
    // passed by then.
    if (fault?.abort) return void request.socket.destroy();
    // Registered before any answer is written. An aborted or hanging response never finishes, so
    // its `status` stays null.
    response.once('finish', () => {
      logged.status = response.statusCode;
      logged.answeredAt = world.now();
    });
    if (url.host === apiHost) return answerApiRequest(logged, response, fault);
    if (url.host !== webHost && url.host !== `www.${webHost}`) return sendPicture(response, picture);
    if (fault) return spoil(response, fault, '');
    return pages.serve(logged, response);
  }

  function answerApiRequest(request: LoggedRequest, response: ServerResponse, fault?: AnswerFault) {
    // The date follows the world's clock, not the machine's. `Retry-After` must be exposed, or a
    // script from another origin couldn't read it.
    response
      .setHeader('date', new Date(world.now()).toUTCString())
      .setHeader('access-control-allow-origin', webOrigin)
      .setHeader('access-control-allow-credentials', 'true')
      .setHeader('access-control-expose-headers', 'Retry-After')
      .setHeader('vary', 'origin');
    // Answered before `answerApi`, so a preflight doesn't act on the world.
    if (request.method === 'OPTIONS') {
      return response
        .setHeader('access-control-allow-methods', 'GET, POST, PUT, DELETE')
        .setHeader('access-control-allow-headers', allowedHeaders(request))
        .writeHead(204)
        .end();
    }
    response.setHeader('content-type', 'application/json');
    // A fault with an error status replaces the answer without calling `answerApi`, so the request
    // has no effect. With other faults, such as a hang, the request is carried out first and only
    // its answer suffers.
    const refused = fault?.status !== undefined && fault.status >= 400;
    const {
      status,
      body,
      headers = {},
    } = refused
      ? { status: fault.status!, body: { success: false, error: { code: fault.status, details: '' } } }
      : answerApi(world, faults, request);
    for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
    // A status or body given by the fault takes precedence over the real one.
    if (fault) return spoil(response, { status, ...fault }, JSON.stringify(fault.body ?? body));
    response.writeHead(status).end(JSON.stringify(body));
  }

  // A failed handler is logged and its response cut off; uncaught, the rejection would by default
  // end the process.
  const server = createServer(options.certificate, (request, response) => {
    handle(request, response).catch((error: Error) => {
      console.error('[fansly-site]', error);
      response.destroy();
    });
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return { server, port: (server.address() as AddressInfo).port };
}

/**
 * A hang in the headers sends nothing and leaves the client waiting. A hang in the body sends the
 * headers and the first half, so 100 characters stop after 50, and never ends; a text too short to
 * halve is replaced by a space, so that something is sent.
 */
function spoil(response: ServerResponse, fault: AnswerFault, text: string) {
  const { status = 200, retryAfter, hang } = fault;
  if (hang === 'headers') return;
  if (retryAfter !== undefined) response.setHeader('retry-after', retryAfter);
  response.writeHead(status);
  if (hang === 'body') response.write(text.slice(0, text.length / 2) || ' ');
  else response.end(text);
}

/** What the site's own pages send, and nothing more. */
const allowedHeaders = ({ headers }: LoggedRequest) =>
  String(headers['access-control-request-headers'] ?? '')
    .split(',')
    .filter((name) => /^(authorization|x-bc|fansly-.*|content-type)$/i.test(name.trim()))
    .join(',');

/**
 * Reads the body to its end before the request is handled. If a query name occurs twice, the last
 * value stays.
 */
async function entry(request: IncomingMessage, url: URL, time: number): Promise<LoggedRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  // Joined before decoding, as a character of several bytes may be split between two chunks.
  const text = Buffer.concat(chunks).toString();
  return {
    time,
    method: request.method ?? 'GET',
    host: url.host,
    path: url.pathname,
    query: Object.fromEntries(url.searchParams),
    headers: request.headers,
    body: text ? parsed(text) : null,
    status: null,
  };
}

/**
 * A body that isn't JSON is kept as its plain text, so a malformed request can still be logged.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

const sendPicture = (response: ServerResponse, picture: Buffer) =>
  response.setHeader('content-type', 'image/png').setHeader('access-control-allow-origin', '*').end(picture);
