import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as reallySleep } from 'node:timers/promises';
import { type Line, type Speed, openLine } from './line.ts';

/** One request as it arrived. Paths of the account service are given without its base, e.g. `PUT /desktop-state`. */
export interface CloudCall {
  route: string;
  query: Record<string, string>;
  headers: IncomingMessage['headers'];
  /** The session in its cookie, decoded. */
  token: string;
  body: any;
  bytes: number;
}

/** What a test wants instead of the usual answer, or on top of it. */
export interface Script {
  status?: number;
  /** An object is sent as JSON, a text as it stands. */
  body?: unknown;
  headers?: Record<string, string | string[]>;
  /** Waits before the request is worked on. */
  delayMs?: number;
  /** Waits for this before the request is worked on. */
  until?: Promise<unknown>;
  /** Breaks the connection: `before` the request is worked on, or `after` it, so that only the answer is lost. */
  drop?: 'before' | 'after';
}

interface Account {
  password: string;
  mfaCode?: string;
  user: Record<string, unknown> & { email: string };
  agency: Record<string, unknown> & { slug: string };
}

interface Workspace {
  revision: number;
  state?: any;
}

const basePath = '/api/mobile';
/** Larger bodies would fill the memory of a test that makes hundreds of them. */
const longestKeptBody = 4_000_000;

/**
 * The product's cloud on a local port: the account service with accounts, sessions and revisioned workspaces, and
 * the support, diagnostics, e-mail and breached-password services beside it. It answers plausibly by itself; `next`
 * and `always` script what a test needs, and `calls` has all that arrived. Machines may reach it through lines of their
 * own, which are slow or break.
 */
export async function startCloudStandIn({
  sleep = reallySleep,
  now = Date.now,
}: { sleep?: (ms: number) => Promise<unknown>; now?: () => number } = {}) {
  const accounts = new Map<string, Account>();
  const sessions = new Map<string, string>();
  const workspaces = new Map<string, Workspace>();
  const calls: CloudCall[] = [];
  const scripts = { next: new Map<string, Script[]>(), always: new Map<string, Script>() };
  const lines: Line[] = [];
  let away = false;

  const server = createServer((request, response) => {
    answer(request, response).catch((error: Error) => {
      response.statusCode = 500;
      response.end(JSON.stringify({ error: error.message }));
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (away) return void request.socket.destroy();
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const content = Buffer.concat(chunks);
    const url = new URL(request.url!, origin);
    const path = url.pathname.startsWith(`${basePath}/`) ? url.pathname.slice(basePath.length) : url.pathname;
    const cookie = /crm_session=([^;]*)/.exec(request.headers.cookie ?? '')?.[1] ?? '';
    const call: CloudCall = {
      route: `${request.method} ${path}`,
      query: Object.fromEntries(url.searchParams),
      headers: request.headers,
      token: decodeURIComponent(cookie),
      body: content.length ? JSON.parse(content.toString()) : undefined,
      bytes: content.length,
    };
    calls.push(call);

    const script = scripts.next.get(call.route)?.shift() ?? scripts.always.get(call.route) ?? {};
    if (script.delayMs) await sleep(script.delayMs);
    await script.until;
    if (script.drop === 'before') return void request.socket.destroy();
    const usual: Script =
      script.status === undefined && script.body === undefined ? serve(call) : { status: 200, body: {} };
    if (call.bytes > longestKeptBody) call.body = undefined;
    if (script.drop === 'after') return void request.socket.destroy();

    const { status = 200, body = {}, headers = {} } = { ...usual, ...script };
    response.setHeader('date', new Date(now()).toUTCString());
    response.writeHead(status, { 'content-type': 'application/json', ...usual.headers, ...headers });
    response.end(typeof body === 'string' ? body : JSON.stringify(body));
  }

  function newSession(account: Account): Script {
    const token = randomUUID();
    sessions.set(token, account.user.email);
    return {
      headers: { 'set-cookie': [`crm_session=${token}; Path=/; HttpOnly`, 'seen=1; Path=/'] },
      body: identity(account),
    };
  }
  const identity = ({ user, agency }: Account) => ({ authenticated: true, user, agency });
  const refused = (status: number, error: string, code?: string): Script => ({
    status,
    body: { error, code },
  });

  function serve({ route, token, body }: CloudCall): Script {
    if (route === 'POST /login') {
      const account = accounts.get(body.email);
      if (!account || account.password !== body.password) return refused(401, 'Wrong email or password');
      if (account.mfaCode && account.mfaCode !== body.mfaCode) {
        return refused(401, 'Enter your code', body.mfaCode ? 'mfa_invalid' : 'mfa_required');
      }
      return newSession(account);
    }
    if (route === 'POST /register') {
      if (accounts.has(body.email)) return refused(409, 'An account with this email already exists');
      return {
        ...newSession(account({ ...body, agency: body.agencyName, name: body.displayName })),
        status: 201,
      };
    }
    if (route === 'POST /password-reset/request') return { body: { ok: true, message: 'On its way.' } };
    if (route === 'POST /password-reset/confirm') return { body: { ok: true, message: 'Password updated.' } };
    if (/ \/api\/| \/emails| \/range\//.test(route)) return beside(route);

    const mine = accounts.get(sessions.get(token) ?? '');
    if (!mine) return refused(401, 'This session is no longer active.', 'session_revoked');
    const { user, agency } = mine;
    const workspace = workspaces.get(agency.slug)!;
    switch (route) {
      case 'GET /me':
        return { body: identity(mine) };
      case 'POST /logout':
        sessions.delete(token);
        return { body: { ok: true } };
      case 'GET /desktop-state':
        return { body: workspace };
      case 'PUT /desktop-state':
        if (body.revision !== workspace.revision) return refused(409, 'Stale revision', 'revision_conflict');
        workspaces.set(agency.slug, { revision: workspace.revision + 1, state: body.state });
        return { body: { ok: true, revision: workspace.revision + 1 } };
      case 'PATCH /profile':
        Object.assign(user, { displayName: body.displayName });
        return { body: identity(mine) };
      case 'PATCH /language':
        Object.assign(user, { preferredLanguage: body.preferredLanguage });
        return { body: identity(mine) };
      case 'POST /mfa/setup':
        return { body: { secret: 'JBSWY3DPEHPK3PXP' } };
      case 'POST /mfa/confirm':
      case 'POST /mfa/disable':
        user.mfaEnabled = route.endsWith('confirm');
        return { body: { ok: true, mfaEnabled: user.mfaEnabled } };
      case 'GET /privacy/export':
        return {
          headers: { 'content-disposition': `attachment; filename="dovra-${agency.slug}-export.json"` },
          body: { schemaVersion: 1, workspace: workspace.state },
        };
      case 'POST /privacy/delete-agency':
        if (body?.password !== mine.password) return refused(401, 'Current password is incorrect.');
        workspaces.delete(agency.slug);
        for (const [email, other] of accounts) if (other.agency.slug === agency.slug) accounts.delete(email);
        return { body: { ok: true, deleted: true } };
      case 'GET /audit-log':
        return { body: { events: [], nextCursor: null, hasMore: false } };
      default:
        return refused(404, `The stand-in has no ${route}`);
    }
  }

  /** The services beside the account service. */
  function beside(route: string): Script {
    if (route.startsWith('GET /range/')) return { headers: { 'content-type': 'text/plain' }, body: '' };
    if (route === 'POST /emails') return { body: { id: randomUUID() } };
    if (route === 'GET /api/support/messages') return { body: { messages: [] } };
    if (route === 'POST /api/agent/draft') {
      return {
        body: { model: 'stand-in', draft: { body: 'missed you today', action: 'reply', confidence: 0.95 } },
      };
    }
    if (route === 'POST /api/agent/voice-preview') {
      return { body: { preview: { message: 'heyy', language: 'en', tone: 'flirty', confidence: 0.9 } } };
    }
    return { body: { ok: true } };
  }

  /** Adds an account. Accounts that name the same agency share its workspace. */
  function account(options: {
    email: string;
    password?: string;
    name?: string;
    agency?: string;
    role?: string;
    mfaCode?: string;
  }): Account {
    const { email, password = 'correct horse battery', name = 'Ada', agency = 'Northern Lights' } = options;
    const slug = agency.toLowerCase().replaceAll(/\W+/g, '-');
    const added: Account = {
      password,
      mfaCode: options.mfaCode,
      user: { email, displayName: name, preferredLanguage: 'en', mfaEnabled: Boolean(options.mfaCode) },
      agency: {
        id: workspaces.size + 100,
        name: agency,
        slug,
        role: options.role ?? 'owner',
        sessionNamespace: `cloud-${slug}`,
        selectedPlatforms: ['fansly'],
        onboardingStep: 'platforms',
        onboardingCompleted: false,
      },
    };
    accounts.set(email, added);
    if (!workspaces.has(slug)) workspaces.set(slug, { revision: 0 });
    return added;
  }

  /** Settings that make the service speak to the stand-in at this address. */
  const settingsFor = (address: string) => ({
    DOVRA_AUTH_API_URL: `${address}${basePath}`,
    DOVRA_SUPPORT_API_URL: `${address}/api/support/chat`,
    DOVRA_TELEMETRY_API_URL: `${address}/api/admin/telemetry`,
    DOVRA_EMAIL_API_URL: address,
    DOVRA_BREACHED_PASSWORDS_URL: address,
  });

  return {
    /** Settings for a machine beside the cloud; add `http: fetch` where the test service has none. */
    env: settingsFor(origin),
    /** A line of one machine's own, with the settings that make its service use it. */
    async line(speed: Partial<Speed> = {}) {
      const line = await openLine(origin, speed);
      lines.push(line);
      return { ...line, env: settingsFor(line.origin) };
    },
    calls,
    callsTo: (route: string) => calls.filter((call) => call.route === route),
    account,
    /** The stored workspace of an agency, by its slug. Tests may change it, as another device would. */
    workspace: (slug: string): Workspace => workspaces.get(slug)!,
    /** Moves an account to another agency, which has to be there already. Its sessions go on, in that one. */
    move(email: string, slug: string): void {
      const there = [...accounts.values()].find(({ agency }) => agency.slug === slug)!;
      accounts.get(email)!.agency = { ...there.agency };
    },
    /** Ends a session as the cloud would: the next check refuses it. */
    revoke: (token: string) => void sessions.delete(token),
    /** Scripts the next answer of a route; several calls queue up. */
    next: (route: string, script: Script) =>
      void scripts.next.set(route, [...(scripts.next.get(route) ?? []), script]),
    /** Scripts every answer of a route, until it is called without a script. */
    always: (route: string, script?: Script) =>
      void (script ? scripts.always.set(route, script) : scripts.always.delete(route)),
    /** Breaks every connection, or takes them again. */
    goAway: () => void (away = true),
    comeBack: () => void (away = false),
    async stop() {
      for (const line of lines) await line.close();
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

export type CloudStandIn = Awaited<ReturnType<typeof startCloudStandIn>>;
