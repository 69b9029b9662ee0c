import { vi } from 'vitest';
import { type FakeClock, fakeClock } from '../../../testing/fake-clock.ts';
import { calendarOf, machineTimeZone } from '../../../shared/calendar.ts';
import { fanslySite } from '../../../shared/fansly/site.ts';
import { createFakePlatform, type FakePage } from '../../platform/testing/fake-platform.ts';
import type { ServiceAnswer } from '../../service/client.ts';
import { createCreatorDirectory } from '../../service/creators.ts';
import { bareViews } from '../../testing/bare-views.ts';
import { ownAccounts } from '../../testing/own-accounts.ts';
import { createSyncEngine } from '../sync-engine.ts';

export const here = calendarOf(machineTimeZone());
export const api = 'https://apiv3.fansly.com/api/v1/account/wallets/earnings';
export const earningsPage = 'https://fansly.com/creator/earnings/statistics';

export interface Setup {
  creators?: number;
  /** What the service makes of a post. */
  answer?: (path: string, body: object) => Partial<ServiceAnswer> | Promise<Partial<ServiceAnswer>>;
  /** What happens in a hidden view that is led somewhere. */
  visit?: (page: FakePage, url: string) => void;
  text?: (page: FakePage, script: string) => string;
  clock?: FakeClock;
  /** The service's own list, of which the first creator's periods and calendar are taken. */
  listed?: () => Promise<{ told_periods: object[]; time_zone?: string }[]>;
  /** The time on Fansly; this machine's unless its clock is off. */
  now?: () => number;
}

/** The real engine on pages that a test plays. */
export async function setUp({
  creators: count = 1,
  answer = () => ({}),
  visit,
  text = () => '',
  clock = fakeClock(),
  listed = async () => [],
  now = () => clock.millis(),
}: Setup = {}) {
  const platform = createFakePlatform();
  const posts: { path: string; body: Record<string, any>; at: number }[] = [];
  const started = clock.millis();
  const list = Array.from({ length: count }, (_, index) => ({
    id: index + 1,
    agency_id: 1,
    platform_creator_id: `handle:c${index + 1}`,
    handle: `@c${index + 1}`,
    display_name: null,
    agency_session_namespace: 'a',
    time_zone: here.timeZone,
  }));
  const service = {
    async get() {
      const [{ told_periods, time_zone = here.timeZone } = {}] = await listed();
      const creators = list.map((entry) => ({ ...entry, told_periods, time_zone }));
      return { ok: true, status: 200, body: { creators } };
    },
    async post(path: string, body: object) {
      posts.push({ path, body, at: clock.millis() - started });
      return { ok: true, status: 200, body: {}, ...(await answer(path, body)) };
    },
  };
  const creators = createCreatorDirectory(service);
  const open: number[] = [];
  platform.on('page-created', ({ page }) => {
    const fake = page as FakePage;
    open.push(platform.pages().length);
    fake.onRun = (script) => text(fake, script);
    const load = fake.load.bind(fake);
    fake.load = async (url) => {
      await load(url);
      visit?.(fake, url);
    };
  });
  const views = bareViews(platform);
  const onCreatorResult = vi.fn();
  const log = vi.fn();
  const engine = createSyncEngine({
    now,
    site: fanslySite,
    service,
    creators,
    views,
    http: async () => Response.json({ response: [] }),
    accounts: ownAccounts,
    intervalMs: 0,
    apiHeaders: () => ({ authorization: 'token' }),
    checkpointCreatorSession: async () => true,
    onCreatorResult,
    random: () => 0.5,
    clock,
    log,
  });
  await creators.refreshCreators();
  return {
    engine,
    clock,
    platform,
    log,
    onCreatorResult,
    /** How many hidden views there were each time that one was opened. */
    open,
    posts,
    revenue: () => posts.filter(({ path }) => path.startsWith('/api/revenue/')),
    sync: async (reason?: string) => {
      const round = engine.syncAllCreators({ reason });
      await clock.pass(10 * 60_000);
      return round;
    },
  };
}

/** The page asks Fansly's API, and gets an answer. */
export function receives(page: FakePage, url: string, answer: object, status = 200) {
  const response = {
    url,
    status,
    mimeType: 'application/json',
    contentType: 'application/json',
    resourceType: 'XHR',
  };
  for (const observer of page.observers) {
    if (observer.wants(response)) observer.response(response, JSON.stringify(answer));
  }
}
