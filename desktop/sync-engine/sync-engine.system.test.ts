/*
 * Runs the app against a simulated Fansly site and a service with a database, and checks what
 * reaches `daily_stats` and what the user is told. The tests prepare sales, refunds or an ended
 * session on the site, then let the app's own round or `requestSync` do the work. They poll for
 * the outcome, since syncs finish in their own time. The site's faults and its log show what a
 * sync does when an answer fails and which pages it opened.
 */
import { expect, test, vi } from 'vitest';
import { calendarOf, machineTimeZone } from '../../shared/calendar.ts';

const localDay = (time: number) => calendarOf(machineTimeZone()).dayOf(time);
import type { SyncRound } from '../../shared/desktop-bridge.ts';
import type { Page } from '../platform/platform.ts';
import { type AppOnFansly, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { patient } from '../../testing/patient.ts';

const DAY = 86_400_000;

/** The user asks for a sync, again while another one runs. */
const requestSync = (window: Page, creatorId = 0) =>
  vi.waitUntil(
    async () => {
      const round = await window.run<SyncRound>(`crmDesktop.requestCreatorSync(${creatorId})`);
      // `waitUntil` goes on as long as it gets null, so a request that was turned down as busy is
      // made again a second later.
      return round.busy ? null : round;
    },
    { timeout: 120_000, interval: 1_000 },
  );

const storedDays = ({ service }: AppOnFansly, creatorId: number) =>
  Object.fromEntries(
    service.db
      .all<{ day: string; total_cents: number }>(
        'SELECT day, total_cents FROM daily_stats WHERE creator_id = ?',
        [creatorId],
      )
      .map(({ day, total_cents }) => [day, total_cents]),
  );

test('the first round stores each day of two creators to the cent, and moves nobody’s page', async () => {
  const app = await startAppOnFansly({ creators: 2, worksInBackground: true });
  const { site, creators, platform, embed } = app;
  const expected = creators.map(({ fansly }, which) => {
    fansly.account.followCount = 1_200;
    const fan = site.world.addFan({ username: `fan${which}` });
    // The first one's history takes two pages.
    fansly.earningsPerAnswer = 100;
    // The sales lie two days apart, so each has a day of its own and nothing has to be added up
    // here.
    const days: Record<string, number> = {};
    for (let count = 0; count < (which ? 40 : 140); count++) {
      const at = Date.now() - count * 2 * DAY;
      const sale = fansly.earn(count % 3 ? 'tip' : 'media', fan, (count + which) * 105 + 25, at);
      // `totalNet` is in thousandths of a dollar, the table in cents: 2,350 becomes 235.
      days[localDay(at)] = sale.totalNet / 10;
      if (count !== 4) continue;
      // One refund brings the first creator's day to 0, two bring the second's to minus the sale's
      // net.
      fansly.refund(sale, { at, times: 1 + which });
      // The second one's takes more than the day had.
      days[localDay(at)] = which ? -sale.totalNet / 10 : 0;
    }
    return days;
  });
  const pages = [await embed(creators[0]!, '/messages'), await embed(creators[1]!, '/notifications')];
  const addresses = pages.map(({ url }) => url);
  const moved = vi.fn();
  for (const page of pages) page.on('navigated', moved);

  // Nobody asks for a sync up to here: the round that the app begins by itself has to bring
  // everything.
  await vi.waitFor(() => expect(creators.map(({ id }) => storedDays(app, id))).toEqual(expected), {
    timeout: 120_000,
    interval: 500,
  });
  expect(pages.map(({ url }) => url)).toEqual(addresses);
  expect(moved).not.toHaveBeenCalled();
  await vi.waitFor(
    () => expect(platform.pages().filter(({ kind }) => kind === 'hidden')).toEqual([]),
    patient,
  );

  // Without the list the month's total has to do.
  const today = () =>
    app.service.db.all('SELECT total_cents, media_cents, tip_cents FROM daily_stats WHERE day = ?', [
      localDay(Date.now()),
    ]);
  // Read with its split into media and tips before the list fails. The month's total knows neither
  // days nor kinds, so a sync that wrote it over them would show in this row.
  const known = today();
  site.faults.answer('/account/wallets/earnings/stats', { status: 500 });
  for (const { id } of creators) await requestSync(app.window, id);
  expect(today()).toEqual(known);
  expect(creators.map(({ id }) => storedDays(app, id))).toEqual(expected);
}, 240_000);

test('an ended session is tried once, told once, and well again after the next sign-in', async () => {
  const { site, creators, window, platform, embed } = await startAppOnFansly();
  const [creator] = creators as [(typeof creators)[0]];
  const { fansly, id } = creator;
  fansly.account.followCount = 1_200;
  const showNotice = vi.spyOn(platform.desktop, 'showNotice').mockReturnValue(() => undefined);
  vi.spyOn(platform.desktop, 'supportsNotices', 'get').mockReturnValue(true);
  const sessions = () => window.run<{ sessions: object[] }>('crmDesktop.getFanslySessionHealth()');
  await requestSync(window, id);
  expect(await sessions()).toMatchObject({ sessions: [] });

  fansly.endSession();
  const visits = site.log.to('/home').length;
  expect(await requestSync(window, id)).toMatchObject({
    results: [{ reason: 'fansly_session_not_logged_in' }],
  });
  // The home page is the one attempt to renew the session, so a second visit would mean that the
  // sync keeps trying.
  expect(site.log.to('/home')).toHaveLength(visits + 1);
  expect(await sessions()).toMatchObject({ sessions: [{ creatorId: id, status: 'login_required' }] });
  expect(showNotice).toHaveBeenCalledOnce();

  fansly.session.alive = true;
  // Her page is believed before a sync has gone through all of hers.
  site.faults.answer('/creator/earnings/statistics', { hang: 'headers' });
  await embed(creator);
  // The creator's page tells so with each look at it.
  await vi.waitFor(async () => {
    await window.run(`crmDesktop.notifyFanslySessionReady(${id})`);
    expect(await sessions()).toMatchObject({ sessions: [] });
  }, patient);
}, 180_000);
