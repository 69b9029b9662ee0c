import { calendarOf } from '../../../shared/calendar.ts';
import { expect, test } from 'vitest';
import { settled } from '../../../testing/fake-clock.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { progressOf } from './brief-figures.ts';
import { createDailyBrief } from './daily-brief.ts';

test('the brief follows the sync while it shows, and stays closed afterwards', async () => {
  let totalCents = 57_900;
  let shouldShow = true;
  const world = fakeEnvironment({
    routes: {
      'GET /api/dashboard/yesterday-report': () => {
        const body = { shouldShow, report: { reportDay: '2026-03-01', totals: { totalCents } } };
        shouldShow = false;
        return { body };
      },
    },
  });
  const app = createAppWindow(world, 'dark');
  const brief = createDailyBrief(app);
  const sync = async () => {
    app.workspace.creators.set([{ id: 1, status: 'active' } as never]);
    await settled();
    return brief.state.getState().report?.totals.totalCents;
  };
  const stop = brief.offer();
  expect(await sync()).toBe(57_900);
  totalCents = 81_900;
  expect(await sync()).toBe(81_900);

  // An answer that is on its way doesn't open it again.
  app.workspace.creators.set([{ id: 1, status: 'active' } as never]);
  brief.close();
  await settled();
  expect(await sync()).toBeUndefined();
  stop();
});

test('left open over midnight, the window offers the brief at the first focus of the new day, and once', async () => {
  const reportDay = () =>
    world.clock.millis() < Date.parse('2026-03-10T23:00:00Z') ? '2026-03-09' : '2026-03-10';
  const shown = new Set<string>();
  const world = fakeEnvironment({
    routes: {
      'GET /api/dashboard/yesterday-report': () => {
        const shouldShow = !shown.has(reportDay());
        shown.add(reportDay());
        return { body: { shouldShow, report: { reportDay: reportDay() } } };
      },
    },
  });
  const app = createAppWindow(world, 'dark');
  const brief = createDailyBrief(app);
  app.workspace.creators.set([{ id: 1, status: 'active' } as never]);
  brief.offer();
  const focus = async () => {
    brief.noteFocus();
    await settled();
    const day = brief.state.getState().report?.reportDay;
    brief.close();
    return day;
  };
  await settled();
  expect(await focus()).toBe('2026-03-09');
  expect(await focus()).toBeUndefined();
  // Midnight in Stockholm, by which the workspace counts.
  world.clock.set('2026-03-10T23:00:01Z');
  await settled();
  expect(brief.state.getState().report).toBeNull();
  expect([await focus(), await focus()]).toEqual(['2026-03-10', undefined]);
});

test('a day’s brief is offered once, also by a service that has forgotten it over a restart', async () => {
  let kept = {};
  const bridge = {
    getFeaturePreferences: async () => kept as never,
    setFeaturePreferences: async (patch?: object) => (kept = { ...kept, ...patch }) as never,
  };
  const start = async (reportDay: string) => {
    const answer = { body: { shouldShow: true, report: { reportDay } } };
    const world = fakeEnvironment({ bridge, routes: { 'GET /api/dashboard/yesterday-report': answer } });
    const app = createAppWindow(world, 'dark');
    const brief = createDailyBrief(app);
    app.preferences.start();
    app.workspace.creators.set([{ id: 1, status: 'active' } as never]);
    brief.offer();
    await settled();
    return brief.state.getState().report !== null;
  };
  expect([await start('2026-03-01'), await start('2026-03-01'), await start('2026-03-02')]).toEqual([
    true,
    false,
    true,
  ]);
});

test('figures are complete once they were read after the end of the workspace’s day, and tell who is signed out', () => {
  const times = [null, '2026-03-01T22:59:59.000Z', '2026-03-01T23:00:00.000Z', '2026-03-02T09:00:00.000Z'];
  const creators = times.map((last_sync_at, id) => ({ id, last_sync_at }));
  const progress = progressOf({ reportDay: '2026-03-01' }, creators, [1, 3], calendarOf('Europe/Stockholm'));
  expect(progress).toEqual({ all: 4, synced: 2, signedOut: 1 });
});
