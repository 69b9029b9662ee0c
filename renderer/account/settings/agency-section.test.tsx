// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { RevenueGoalCard } from '../../analytics/overview/goal-card.tsx';
import { AppSurroundings } from '../../shell/app-root.tsx';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import SettingsWorkspace from './settings-workspace.tsx';
import { createUnsavedProfile } from './use-profile.ts';

// Takes the rendered tree out of the document after each test, so the queries of the next one find
// only its own elements.
afterEach(cleanup);

// Each row is a role and whether that role should find the controls for changing things.
test.each([
  ['owner', true],
  ['manager', false],
])('the %s may change the agency’s name and goal: %s', (role, mayChange) => {
  const app = createAppWindow(fakeEnvironment(), 'dark');
  const { auth } = app.session.state.getState();
  const agency = { id: 1, name: 'North', role } as never;
  // The other fields of auth are carried over; only the sign-in and the agency are replaced before
  // the first render.
  app.session.state.setState({ auth: { ...auth, authenticated: true, agency } });
  // Both components stand in the same window and so read the same role.
  render(
    <AppSurroundings app={app}>
      <SettingsWorkspace initialTab="agency" unsaved={createUnsavedProfile()} />
      <RevenueGoalCard goal={null} scope="all" onChange={() => {}} />
    </AppSurroundings>,
  );
  // The query forms give null for a missing element instead of throwing, so one line can check
  // presence for the owner and absence for the manager.
  expect(screen.queryByLabelText('Agency name') !== null).toBe(mayChange);
  // A query by role passes over elements that are not displayed, so buttons in the settings
  // sections hidden at the moment do not count.
  expect(screen.queryByRole('button', { name: 'Save changes' }) !== null).toBe(mayChange);
  expect(screen.queryByRole('button', { name: 'Create goal' }) !== null).toBe(mayChange);
});

test('a changed name that is not saved yet is still there after a look at another screen', () => {
  const app = createAppWindow(fakeEnvironment(), 'dark');
  const { auth } = app.session.state.getState();
  const agency = { id: 1, name: 'North', role: 'owner' } as never;
  app.session.state.setState({ auth: { ...auth, authenticated: true, agency } });
  // Made once, outside open, because both renders must share it: it is the only thing handed from
  // the first workspace to the second.
  const unsaved = createUnsavedProfile();
  const open = () =>
    render(
      <AppSurroundings app={app}>
        <SettingsWorkspace initialTab="agency" unsaved={unsaved} />
      </AppSurroundings>,
    );
  const { unmount } = open();
  fireEvent.change(screen.getByLabelText('Agency name'), { target: { value: 'Northern' } });
  // Unmounting throws away the component state, so the name found below cannot have come from
  // there.
  unmount();
  open();
  expect(screen.getByLabelText<HTMLInputElement>('Agency name').value).toBe('Northern');
});
