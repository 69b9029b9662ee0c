/*
 * Starts the window several times on one pretend device and checks which creator it comes up with,
 * and that the creators keep their order. The device's stored preferences and the service's list
 * live outside a single start, so each start sees what the earlier ones left behind.
 */
import { expect, test } from 'vitest';
import { settled } from '../../../testing/fake-clock.ts';
import type { DevicePreferences } from '../../../shared/desktop-bridge.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../app-window.ts';
import { keepCreatorChoice } from './creator-choice.ts';

/** One device, on which the window can be started again and again. */
function device() {
  let stored = {} as DevicePreferences;
  const creators = [1, 2, 3].map((id) => ({ id, status: 'active' }));
  const bridge = {
    getFeaturePreferences: async () => stored,
    setFeaturePreferences: async (patch: object = {}) => (stored = { ...stored, ...patch }),
  };
  return {
    creators,
    async start() {
      // The service lists who has changed last first.
      creators.push(creators.shift()!);
      const app = createAppWindow(
        fakeEnvironment({ bridge, routes: { 'GET /api/creators': { body: creators } } }),
        'dark',
      );
      keepCreatorChoice(bridge, app.navigation, app.workspace);
      await app.workspace.loadCreators();
      await settled();
      const { navigation, workspace } = app;
      return {
        navigation,
        order: () => workspace.creators.state.getState().value.map(({ id }) => id),
        chosen: () => {
          const { activeCreatorId, lastCreatorId } = navigation.state.getState();
          return [activeCreatorId, lastCreatorId];
        },
      };
    },
  };
}

test('creators keep their order, and the chosen one is chosen again after a restart', async () => {
  const own = device();
  const { creators } = own;
  const start = () => own.start();
  let app = await start();
  expect([app.order(), app.chosen()]).toEqual([
    [1, 2, 3],
    ['all', ''],
  ]);
  // Sets both the active and the last creator to '2', and `keepCreatorChoice` stores the pair on
  // the device.
  app.navigation.openFansly(2);
  app = await start();
  expect([app.order(), app.chosen()]).toEqual([
    [1, 2, 3],
    ['2', '2'],
  ]);
  app.navigation.selectCreator('all');
  // 'all' is the id of no creator, so the restore brings back the last creator alone and the
  // window stays on 'all'.
  expect((await start()).chosen()).toEqual(['all', '2']);

  creators.splice(
    creators.findIndex(({ id }) => id === 2),
    1,
  );
  app = await start();
  // The device still holds '2', but a creator who is no longer listed isn't restored.
  expect(app.chosen()).toEqual(['all', '']);
  app.navigation.selectCreator(3);
  app.navigation.reset();
  expect((await start()).chosen()).toEqual(['all', '']);
});
