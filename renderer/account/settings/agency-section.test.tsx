// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { RevenueGoalCard } from '../../analytics/overview/goal-card.tsx';
import { AppSurroundings } from '../../shell/app-root.tsx';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import SettingsWorkspace from './settings-workspace.tsx';

afterEach(cleanup);

test.each([
  ['owner', true],
  ['manager', false],
])('the %s may change the agency’s name and goal: %s', (role, mayChange) => {
  const app = createAppWindow(fakeEnvironment(), 'dark');
  const { auth } = app.session.state.getState();
  const agency = { id: 1, name: 'North', role } as never;
  app.session.state.setState({ auth: { ...auth, authenticated: true, agency } });
  render(
    <AppSurroundings app={app}>
      <SettingsWorkspace initialTab="agency" />
      <RevenueGoalCard goal={null} scope="all" onChange={() => {}} />
    </AppSurroundings>,
  );
  expect(screen.queryByLabelText('Agency name') !== null).toBe(mayChange);
  expect(screen.queryByRole('button', { name: 'Save changes' }) !== null).toBe(mayChange);
  expect(screen.queryByRole('button', { name: 'Create goal' }) !== null).toBe(mayChange);
});
