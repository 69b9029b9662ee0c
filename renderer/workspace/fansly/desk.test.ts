/*
 * Checks how the desk keeps the creator in front and the navigation's chosen creator in step while
 * the list and the view change. The tests run against real window, list and desk objects on a fake
 * environment, and change them as the app would: through the list, the navigation and its state.
 * Each outcome is read as one pair, the front's creator and the navigation's.
 */
import { expect, test } from 'vitest';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { createScriptList } from '../scripts/script-list.ts';
import { createDesk } from './desk.ts';

/**
 * Always gives the same three rows and hides those not named: creators(1, 3) has creator 2 with
 * is_visible 0.
 */
const creators = (...shown: number[]) =>
  [1, 2, 3].map((id) => ({ id, status: 'active', is_visible: shown.includes(id) ? 1 : 0 }) as never);

function setUp() {
  const app = createAppWindow(fakeEnvironment(), 'dark');
  const desk = createDesk(app, createScriptList(app));
  const list = app.workspace.creators;
  list.set(creators(1, 2, 3));
  desk.start();
  // The front holds a number and the navigation a string, hence pairs such as [1, '1'].
  const inFront = () => [desk.front.getState().creatorId, app.navigation.state.getState().activeCreatorId];
  return { list, inFront, navigation: app.navigation };
}

test('a list that comes in another order keeps the one that showed, and the creator in front', () => {
  const { list, inFront, navigation } = setUp();
  navigation.show('fansly');
  const [one, two, three] = creators(1, 2, 3) as [never, never, never];
  // Creator 4 arrives first but ends up last, since the ones already shown keep their places.
  list.set([{ ...(three as object), id: 4 } as never, three, one, two]);
  expect(list.state.getState().value.map(({ id }) => id)).toEqual([1, 2, 3, 4]);
  expect(inFront()).toEqual([1, '1']);
});

test('when the creator in front goes, the next one stays, also when the first returns', () => {
  const { list, inFront, navigation } = setUp();
  navigation.openFansly(2);
  list.set(creators(1, 3));
  expect(inFront()).toEqual([1, '1']);
  list.set(creators(1, 2, 3));
  expect(inFront()).toEqual([1, '1']);
});

test('the creator of the last start comes to the front, also when that is known late', () => {
  const { inFront, navigation } = setUp();
  // Outside the Fansly view the front moves without touching the navigation's choice.
  expect(inFront()).toEqual([1, 'all']);
  navigation.state.setState({ lastCreatorId: '3' });
  expect(inFront()).toEqual([3, 'all']);
  navigation.show('fansly');
  expect(inFront()).toEqual([3, '3']);
});

test('who asks for a hidden creator gets nobody else, and who only returns to Fansly finds it as it was', () => {
  const { list, inFront, navigation } = setUp();
  navigation.openFansly(2);
  list.set(creators(1, 2));
  navigation.openFansly(3);
  // 0 stands for nobody in front.
  expect(inFront()).toEqual([0, '3']);
  navigation.openFansly(2);
  navigation.show('analytics');
  // Choosing a creator in another view leaves the front at 2, and the return to Fansly then writes
  // '2' back.
  navigation.selectCreator(3);
  expect(inFront()).toEqual([2, '3']);
  navigation.show('fansly');
  expect(inFront()).toEqual([2, '2']);
});
