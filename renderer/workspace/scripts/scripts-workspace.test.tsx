// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { AppSurroundings } from '../../shell/app-root.tsx';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createScriptList } from './script-list.ts';
import ScriptsWorkspace from './scripts-workspace.tsx';

// Testing Library only cleans up by itself where afterEach is a global. Here it is imported, so
// without this line the dialogs and tables of one test would still be there in the next.
afterEach(cleanup);

/**
 * Number 41 is the only PPV script, so of 41 scripts the Free tab holds 40. What is given in more
 * overrides the defaults, the id included.
 */
const stored = (id: number, more: object = {}) => ({
  id,
  title: `Script ${id}`,
  body: 'Hi',
  category: id === 41 ? 'PPV' : 'Free',
  price_cents: 0,
  internal_notes: '',
  tags: '[]',
  creator_id: null,
  ...more,
});

/**
 * Renders the workspace with scripts numbered from 1 and returns once the first list, or the empty
 * state, is on screen. The array behind the route is returned too, so a test can add to it and see
 * the addition in a later answer.
 */
async function openScripts(count: number) {
  const scripts = Array.from({ length: count }, (_, index) => stored(index + 1));
  const world = fakeEnvironment({ routes: { 'GET /api/scripts': () => ({ body: scripts }) } });
  const app = createAppWindow(world, 'dark');
  const list = createScriptList(app);
  // Following is what makes the list load; the function it returns has to be called when the test
  // is over.
  onTestEnd.push(list.follow());
  render(
    <AppSurroundings app={app}>
      <ScriptsWorkspace scripts={list} />
    </AppSurroundings>,
  );
  await screen.findByText(count ? 'Script 1' : 'No scripts yet');
  return { ...world, app, scripts };
}
const onTestEnd: (() => void)[] = [];
// splice(0) empties the array while handing out its content, so no stop function is called again
// after a later test.
afterEach(() => onTestEnd.splice(0).forEach((stop) => stop()));

const press = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }));
/**
 * The heading is a row too and is not counted.
 */
const rowCount = () => screen.getAllByRole('row').length - 1;

test('scripts are shown by the page; typing alone filters nothing, and a tab begins at its first page', async () => {
  await openScripts(41);
  expect(rowCount()).toBe(20);
  press('Next page');
  press('Next page');
  expect(rowCount()).toBe(1);
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Next page' }).disabled).toBe(true);
  // Only the field changes, so the one row of page three stays.
  fireEvent.change(screen.getByRole('textbox', { name: 'Search' }), { target: { value: 'script 7' } });
  expect(rowCount()).toBe(1);
  // Back to page one, with 20 of the 40 free scripts. The typed text still isn't applied.
  press('Free');
  expect(rowCount()).toBe(20);
  // "script 7" is part of "Script 7" but not of "Script 17", so one row is left.
  press('Filter');
  expect(rowCount()).toBe(1);
  screen.getByText('Script 7');
  // Reset drops the search but keeps the Free tab, hence a full page again.
  press('Reset');
  expect(rowCount()).toBe(20);
});

test('another creator keeps the search and the category, and begins at the first page', async () => {
  const { app, routes } = await openScripts(41);
  // Scripts 100 to 129, all of them free and all matching the search, so the filters hide none.
  routes['GET /api/scripts?creatorId=7'] = { body: Array.from({ length: 30 }, (_, id) => stored(id + 100)) };
  press('Free');
  fireEvent.change(screen.getByRole('textbox', { name: 'Search' }), { target: { value: 'script' } });
  press('Filter');
  press('Next page');
  act(() => app.navigation.selectCreator(7));
  await screen.findByText('Script 100');
  // Page two was open before. Had it been kept, the 30 scripts would show 10 rows here.
  expect(rowCount()).toBe(20);
  expect(screen.getByRole('button', { name: 'Free' }).getAttribute('aria-pressed')).toBe('true');
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: 'Search' }).value).toBe('script');
});

test('a script that was stored is not stored twice, though the list could not be read', async () => {
  const { routes, sent, scripts } = await openScripts(0);
  // Storing succeeds and adds script 9 to the array, while reading the list is made to fail below.
  routes['POST /api/scripts'] = ({ body }) => {
    scripts.push(stored(9, body as object));
    return { body: scripts[0] };
  };
  // The working route is kept aside, to be put back for the second attempt.
  const [list, failing] = [routes['GET /api/scripts']!, { status: 500 }];
  routes['GET /api/scripts'] = failing;
  fireEvent.click(screen.getAllByRole('button', { name: 'Add script' })[0]!);
  const dialog = within(screen.getByRole('dialog'));
  fireEvent.change(dialog.getByLabelText('Name'), { target: { value: ' Opener ' } });
  fireEvent.change(dialog.getByLabelText('Require purchase'), { target: { value: '12,5' } });
  fireEvent.submit(dialog.getByLabelText('Name').closest('form')!);
  // The script is stored by now; what failed is the reading of the list afterwards. The dialog
  // stays open and says so.
  await dialog.findByText('Could not load scripts');
  // The title arrives trimmed, and "12,5" with a decimal comma as 1250 cents.
  expect(sent('POST /api/scripts')[0]!.body).toMatchObject({ title: 'Opener', price_cents: 1250 });

  routes['GET /api/scripts'] = list;
  routes['PATCH /api/scripts/9'] = { body: scripts[0] };
  // The same form is sent again. It must now change script 9 instead of creating another, which
  // the counts of one POST and one PATCH below prove.
  fireEvent.submit(dialog.getByLabelText('Name').closest('form')!);
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect([sent('POST /api/scripts').length, sent('PATCH /api/scripts/9').length]).toEqual([1, 1]);
  screen.getByText('Opener');
});

test('a script goes only when the user says so, and a refusal is told', async () => {
  const { routes, sent } = await openScripts(1);
  routes['DELETE /api/scripts/1'] = { status: 409, body: { error: 'On offer' } };
  press('Delete');
  // A function, because the dialog closes and opens again in between and has to be looked up anew
  // each time.
  const question = () => within(screen.getByRole('dialog', { name: 'Delete this script?' }));
  question().getByText('Script 1');
  fireEvent.click(question().getByRole('button', { name: 'Cancel' }));
  press('Delete');
  fireEvent.click(question().getByRole('button', { name: 'Delete' }));
  // The sentence in the service's answer is shown in the dialog, which stays open.
  await question().findByText('On offer');
  // One request after two openings: the cancelled one sent nothing.
  expect(sent('DELETE /api/scripts/1')).toHaveLength(1);
});
