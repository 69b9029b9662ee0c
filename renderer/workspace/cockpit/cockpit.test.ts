/*
 * Runs the cockpit against a fake service and a fake clock, checking what it sends and what its
 * store then holds. Each test opens a cockpit through openCockpit with fan 4 already shown, and
 * changes the routes midway to turn a refusal into a success. The cases centre on timing and
 * failure: a push that comes before its answer, a refused draft, a search typed quickly.
 */
import { expect, test } from 'vitest';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { createCockpit } from './cockpit.ts';

/**
 * One old note is there so that a new one can be seen to land above it.
 */
const sam = { id: 4, display_name: 'Sam', handle: '@sam', notes: [{ id: 1, body: 'Old' }] };

/**
 * The given routes are spread last, so a test can replace a default answer. Waiting for
 * openFanDetail means that the fan is in the store before the test goes on.
 */
async function openCockpit(routes: Record<string, Route> = {}) {
  const world = fakeEnvironment({
    routes: {
      'GET /api/fans': { body: [] },
      'GET /api/inbox': { body: [] },
      'GET /api/dashboard': { body: {} },
      'GET /api/fans/4': { body: sam },
      ...routes,
    },
  });
  const app = createAppWindow(world, 'dark');
  const cockpit = createCockpit(app);
  cockpit.start();
  await cockpit.openFanDetail({ id: 4 });
  return { world, app, cockpit, shown: () => cockpit.state.getState() };
}

test('a note is added on top; one that is refused stays to be mended', async () => {
  const { world, cockpit, shown } = await openCockpit({
    'POST /api/fans/4/notes': { status: 422, body: { error: 'Note can contain at most 2,000 characters' } },
  });
  // A note of blanks alone counts as empty and must not reach the service.
  cockpit.state.setState({ note: '  ' });
  await cockpit.saveFanNote();
  expect(world.sent('POST /api/fans/4/notes')).toEqual([]);
  cockpit.state.setState({ note: 'New' });
  await cockpit.saveFanNote();
  expect(shown()).toMatchObject({ note: 'New', error: 'Note can contain at most 2,000 characters' });
  // The fan is pushed with note 2 before the request for that same note is answered. The note must
  // still appear once, not twice.
  world.routes['POST /api/fans/4/notes'] = () => {
    cockpit.hearFan({ ...sam, notes: [{ id: 2, body: 'New' }, ...sam.notes] });
    return { body: { note: { id: 2, body: 'New' } } };
  };
  await cockpit.saveFanNote();
  expect(shown()).toMatchObject({ note: '', error: '', fan: { notes: [{ body: 'New' }, { body: 'Old' }] } });
});

test('a draft goes to the fan’s own tab or says why not, and a refused fan is never shown', async () => {
  const error = 'Open this fan chat in Fansly and click Sync in the sidebar first.';
  const { world, cockpit, shown } = await openCockpit({
    'POST /api/fans/4/draft': { status: 409, body: { error } },
    'GET /api/fans/5': { status: 404, body: { error: 'Fan not found' } },
  });
  cockpit.state.setState({ reply: 'Hello' });
  await cockpit.sendFanDraftToFansly();
  expect(shown()).toMatchObject({ reply: 'Hello', draftStatus: error });
  world.routes['POST /api/fans/4/draft'] = { body: { fan: sam } };
  await cockpit.sendFanDraftToFansly();
  expect(shown()).toMatchObject({ reply: '', draftStatus: expect.stringContaining('Draft placed') });
  // The refusal leaves the fan shown before in place and only sets the error.
  await cockpit.openFanDetail({ id: 5 });
  expect(shown()).toMatchObject({ fan: { id: 4 }, error: 'Fan not found' });
});

test('the search waits for a pause, and another creator clears the open fan', async () => {
  const { world, app, cockpit, shown } = await openCockpit({
    'GET /api/fans?creatorId=all&q=ann': { body: [sam] },
  });
  // No time passes between the three texts, so each cancels the timer of the one before and a
  // single request goes out, for 'ann'.
  for (const search of ['a', 'an', 'ann']) cockpit.state.setState({ search });
  await world.clock.pass(180);
  expect(world.requests.filter(({ route }) => route.includes('q=')).map(({ route }) => route)).toEqual([
    'GET /api/fans?creatorId=all&q=ann',
  ]);
  expect(cockpit.fans.state.getState().value).toEqual([sam]);
  // The store is cleared within this call, before any loading is done, so there is nothing to wait
  // for.
  app.navigation.selectCreator(7);
  expect(shown().fan).toBeNull();
});
