// @vitest-environment happy-dom
import { cleanup, configure, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useCreators, useAppWindow } from '../window-context.tsx';
import { IconUsers } from '../ui/icons.ts';
import { lazyScreen, type CreateScreenGroup } from '../screen-group.ts';
import { PreviewRoot } from './preview-root.tsx';
import { createPreview } from './preview-window.ts';

configure({ asyncUtilTimeout: 10_000 });
afterEach(cleanup);

/**
 * Shows the state it finds as one line of text, so that a single lookup checks creators, chosen
 * creator, language and theme together. Its click tries both to change the view and to sign out,
 * which a preview must ignore.
 */
function Overview() {
  const { navigation, session, preferences } = useAppWindow();
  const { working } = useCreators();
  const { activeCreatorId } = navigation.state.getState();
  const { language, theme } = preferences.state.getState();
  const leave = () => {
    navigation.show('settings');
    void session.logout();
  };
  return <button onClick={leave}>{[working.length, activeCreatorId, language, theme].join(' ')}</button>;
}

/**
 * Filled by the group's work on sign-in and shared by all tests here. It is never emptied, so the
 * test that expects exactly two entries has to run first.
 */
const answers: unknown[] = [];
const group: CreateScreenGroup = ({ service }) => ({
  views: [
    {
      id: 'settings',
      label: ['', ''],
      Icon: IconUsers,
      Screen: lazyScreen(async () => ({ default: () => <p>settings</p> })),
    },
    { id: 'overview', label: ['', ''], Icon: IconUsers, Screen: Overview },
  ],
  // The answer is stored without a query, yet it also serves '/api/dashboard?creatorId=all',
  // because the preview tries the bare path second. A screen is either a component of its own,
  // like 'stage', or the id of a view, like 'control'.
  examples: async () => ({
    answers: { 'GET /api/dashboard': { total: 5 } },
    screens: { stage: () => <p>stage</p>, control: 'settings' },
  }),
  whileSignedIn: () =>
    void Promise.all(
      ['/api/dashboard?creatorId=all', '/api/fans'].map(async (path) => {
        const response = await service.send(path);
        answers.push([response.status, await response.json()]);
      }),
    ),
});

const open = (query: string) =>
  render(<PreviewRoot preview={createPreview([group], new URLSearchParams(query))} />);

test('a preview shows the screen that is asked for, on examples alone', async () => {
  const network = vi.spyOn(globalThis, 'fetch');
  open('screen=nonsense&lang=sv&theme=light&creator=2');
  const overview = await screen.findByText('3 2 sv light');
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  expect(answers).toContainEqual([200, { total: 5 }]);
  expect(answers).toContainEqual([401, { error: 'Authentication required' }]);

  // Had either call taken effect, the line of text would give way to the settings or a sign-in
  // page.
  fireEvent.click(overview);
  await screen.findByText('3 2 sv light');
  expect(network).not.toHaveBeenCalled();
});

// Only the exact values 'sv' and 'light' switch away from English and dark, and without a creator
// the choice is 'all'. 'toString' exists on every plain object by inheritance, so it must count as
// unknown and lead to the overview, which is found by its id although it stands second in the
// group.
test.each([
  ['screen=stage', 'stage'],
  ['screen=control', 'settings'],
  ['lang=SV&theme=Light', '3 all en dark'],
  ['screen=toString', '3 all en dark'],
])('"%s" shows "%s"', async (query, text) => {
  open(query);
  await screen.findByText(text);
});
