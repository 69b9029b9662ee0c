import { findAppRoot } from '../base/env-files.ts';
import type { Log } from '../base/log.ts';
import { readSettings } from '../base/settings.ts';
import { createService } from '../core/service.ts';
import type { Store } from '../store/database.ts';
import { freePort } from '../../testing/free-port.ts';
import { type FakeClock, fakeClock } from '../../testing/fake-clock.ts';

export const internalToken = 'test-internal-token';

export interface Answer<Body = any> {
  status: number;
  body: Body;
  headers: Headers;
}

/** Sends requests as one caller: the shell with its token, a member with a session, or a stranger. */
export interface Caller {
  request(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Answer>;
  get(path: string, headers?: Record<string, string>): Promise<Answer>;
  post(path: string, body?: unknown): Promise<Answer>;
  put(path: string, body?: unknown): Promise<Answer>;
  patch(path: string, body?: unknown): Promise<Answer>;
  delete(path: string, body?: unknown): Promise<Answer>;
}

export interface Member extends Caller {
  userId: number;
  agencyId: number;
  token: string;
  email: string;
}

/**
 * The real service with its whole pipeline on a free port, over an empty database in memory. Each test file starts
 * its own; `env` takes the settings as the environment would give them.
 */
export async function startTestService(
  options: { env?: NodeJS.ProcessEnv; clock?: FakeClock; http?: typeof fetch } = {},
) {
  const clock = options.clock ?? fakeClock();
  const port = await freePort();
  const env = {
    PORT: String(port),
    NODE_ENV: 'production',
    CRM_DATABASE_PATH: ':memory:',
    DOVRA_INTERNAL_API_TOKEN: internalToken,
    ...options.env,
  };
  const warnings: string[] = [];
  const record = (message: string, details?: unknown) => {
    warnings.push(details === undefined ? message : `${message} ${JSON.stringify(details)}`);
  };
  const log: Log = { info: () => {}, warn: record, error: record };
  const settings = readSettings(env, findAppRoot(import.meta.dirname), record);
  const noNetwork: typeof fetch = async () => {
    throw new TypeError('no network in this test');
  };
  const service = await createService({ settings, clock, log, http: options.http ?? noNetwork });
  const baseUrl = `http://127.0.0.1:${await service.listen()}`;
  const { db } = service;

  /** An agency with its owner, signed in. Its days are those of this machine, or of `TZ` in `env`. */
  function owner(name = 'Northern Lights'): Member {
    const slug = `${name.toLowerCase().replaceAll(/\W+/g, '-')}-${count(db, 'agencies')}`;
    const agencyId = db.run('INSERT INTO agencies (name, slug, session_namespace) VALUES (?, ?, ?)', [
      name,
      slug,
      `namespace${slug}`,
    ]).id;
    db.run('INSERT INTO workspace_calendar (agency_id, time_zone) VALUES (?, ?)', [
      agencyId,
      settings.timeZone || settings.machineTimeZone,
    ]);
    return member(agencyId, 'owner');
  }

  /** One more member of an agency, signed in. */
  function member(agencyId: number, role = 'manager', creatorIds: number[] = []): Member {
    const email = `${role}${count(db, 'users')}@example.com`;
    const userId = db.run("INSERT INTO users (email, password_hash, display_name) VALUES (?, '', ?)", [
      email,
      role,
    ]).id;
    db.run('INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, ?, ?)', [
      agencyId,
      userId,
      role,
    ]);
    for (const creatorId of creatorIds) {
      db.run('INSERT INTO creator_employee_assignments (creator_id, user_id) VALUES (?, ?)', [
        creatorId,
        userId,
      ]);
    }
    const { token } = service.sessions.createSession(userId, agencyId);
    return { ...caller(baseUrl, { authorization: `Bearer ${token}` }), userId, agencyId, token, email };
  }

  function creator(agencyId: number, handle = `creator${count(db, 'creators')}`): number {
    return db.run(
      'INSERT INTO creators (agency_id, platform_creator_id, handle, display_name) VALUES (?, ?, ?, ?)',
      [agencyId, `handle:${handle}`, `@${handle}`, handle],
    ).id;
  }

  return {
    db,
    clock,
    baseUrl,
    warnings,
    service,
    owner,
    member,
    creator,
    stranger: caller(baseUrl, {}),
    /** The desktop shell: it carries the internal token and no session. */
    shell: caller(baseUrl, { 'x-dovra-internal-token': internalToken }),
    stop: () => service.stop(),
  };
}

export type TestService = Awaited<ReturnType<typeof startTestService>>;

/** How many rows the table ever had, so that names made from it stay unique after a deletion. */
const count = (db: Store, table: string) =>
  db.value<number>('SELECT seq FROM sqlite_sequence WHERE name = ?', [table]) ?? 0;

export function caller(baseUrl: string, ownHeaders: Record<string, string>): Caller {
  const request: Caller['request'] = async (method, path, body, headers = {}) => {
    const answer = await fetch(`${baseUrl}${path}`, {
      method,
      headers: {
        ...(body === undefined ? {} : { 'content-type': 'application/json' }),
        ...ownHeaders,
        ...headers,
      },
      body: body === undefined ? undefined : typeof body === 'string' ? body : JSON.stringify(body),
      redirect: 'manual',
    });
    const text = await answer.text();
    const isJson = answer.headers.get('content-type')?.includes('json');
    return { status: answer.status, headers: answer.headers, body: isJson && text ? JSON.parse(text) : text };
  };
  return {
    request,
    get: (path, headers) => request('GET', path, undefined, headers),
    post: (path, body = {}) => request('POST', path, body),
    put: (path, body = {}) => request('PUT', path, body),
    patch: (path, body = {}) => request('PATCH', path, body),
    delete: (path, body) => request('DELETE', path, body),
  };
}
