// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { currentScope } from '../../analytics/data/scope.ts';
import { AppSurroundings } from '../../shell/app-root.tsx';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createFanslyPages } from '../pages/pages.ts';
import { createCreatorForm } from './creator-form.ts';
import CreatorsWorkspace from './creators-workspace.tsx';
import { createLinkFlow } from './link/link-flow.ts';

// Takes the rendered page away after each row, so that the next role's buttons aren't counted
// together with the last one's.
afterEach(cleanup);

// Each row holds a role and the captions of all its buttons, in page order: the one in the header,
// those on the single card, then the one after the cards. An extra, missing or moved button fails
// the row.
test.each([
  [
    'owner',
    ['Add a creator', 'Open workspace', 'Manage connection', 'Hide', 'Deactivate', 'Connect a creator'],
  ],
  ['manager', ['Open workspace', 'Manage connection']],
])('the %s is offered %j', (role, offered) => {
  const app = createAppWindow(fakeEnvironment(), 'dark');
  const { auth } = app.session.state.getState();
  app.session.state.setState({ auth: { ...auth, authenticated: true, agency: { id: 1, role } as never } });
  // One active creator gives one card, which the page's starting filter lets through.
  app.workspace.creators.set([{ id: 4, status: 'active', handle: '@mira' } as CreatorWithStats]);
  const form = createCreatorForm();
  render(
    <AppSurroundings app={app}>
      <CreatorsWorkspace form={form} link={createLinkFlow(app, form, createFanslyPages(app))} />
    </AppSurroundings>,
  );
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual(offered);

  // A creator who is an employee's no longer doesn't take the figures away.
  app.navigation.selectCreator(9);
  // Creator 9 isn't in the list. The owner's scope still follows the selection, while the
  // manager's falls back on creator 4, the one in the list.
  expect(currentScope(app)).toBe(role === 'owner' ? '9' : '4');
});
