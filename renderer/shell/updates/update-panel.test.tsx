// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { UpdateState } from '../../../shared/desktop-bridge.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../app-window.ts';
import { TextsProvider } from '../texts/texts.tsx';
import { Look } from '../ui/look.tsx';
import { AppWindowProvider } from '../window-context.tsx';
import { DesktopUpdatePanel } from './update-panel.tsx';

afterEach(cleanup);

/**
 * Every pushed state is laid over this one, not over the state before it. A push must therefore
 * repeat `availableVersion` if the version is still to be known.
 */
const first = {
  status: 'idle',
  currentVersion: '1.2.3',
  availableVersion: null,
  percent: 0,
  error: null,
} as UpdateState;

/**
 * Renders the panel with a bridge whose calls change nothing by themselves: they all answer with
 * the first state. A test moves the panel on by calling `push`.
 */
async function showPanel(noticeOnly = false) {
  let push = (_state: UpdateState) => {};
  const bridge = {
    isDesktop: true as const,
    getUpdateState: async () => first,
    // Keeps the panel's listener, so that `push` can play the shell. Until the panel subscribes,
    // `push` does nothing.
    onUpdateState: (listener: typeof push) => ((push = listener), () => {}),
    checkForUpdates: vi.fn(async () => first),
    downloadUpdate: vi.fn(async () => first),
    installUpdate: vi.fn(async () => ({ ok: true, state: first })),
  };
  const app = createAppWindow(fakeEnvironment({ bridge }), 'light');
  // The asynchronous `act` lets the answer of `getUpdateState` settle before a test goes on.
  await act(async () => {
    render(
      <Look theme="light">
        <TextsProvider language="en">
          <AppWindowProvider value={app}>
            <DesktopUpdatePanel noticeOnly={noticeOnly} />
          </AppWindowProvider>
        </TextsProvider>
      </Look>,
    );
  });
  return { ...bridge, push: (patch: Partial<UpdateState>) => act(() => push({ ...first, ...patch })) };
}

/**
 * Waits for the button to appear, and with `hidden` also finds one that is outside the
 * accessibility tree.
 */
const press = async (name: string) =>
  fireEvent.click(await screen.findByRole('button', { name, hidden: true }));

test('the control leads from a check to the restart', async () => {
  const shell = await showPanel();
  await press('Check updates');
  expect(shell.checkForUpdates).toHaveBeenCalledOnce();
  shell.push({ status: 'available', availableVersion: '1.3.0' });
  await screen.findByText('v1.2.3 -> v1.3.0');
  await press('Update 1.3.0');
  // Still one call: pressing the button that names the version leads on to the download and
  // doesn't check again.
  expect(shell.checkForUpdates).toHaveBeenCalledOnce();
  await press('Download update');
  expect(shell.downloadUpdate).toHaveBeenCalledOnce();
  shell.push({ status: 'downloading', availableVersion: '1.3.0', percent: 38 });
  // `getByRole` throws when nothing matches, so this line is itself the check of the progress
  // text.
  screen.getByRole('button', { name: 'Downloading 38%' });
  shell.push({ status: 'downloaded', availableVersion: '1.3.0', percent: 100 });
  await press('Restart and install');
  expect(shell.installUpdate).toHaveBeenCalledOnce();
});

test('the notice is there only while an update needs the user', async () => {
  const shell = await showPanel(true);
  expect(screen.queryByRole('status')).toBeNull();
  // A failure with no version on offer asks nothing of the user, so the notice stays away. The
  // same status with a version, further down, does show it.
  shell.push({ status: 'error', error: 'No network' });
  expect(screen.queryByRole('status')).toBeNull();
  shell.push({ status: 'available', availableVersion: '1.3.0' });
  await press('Download now');
  expect(shell.downloadUpdate).toHaveBeenCalledOnce();
  shell.push({ status: 'error', availableVersion: '1.3.0', error: 'Damaged' });
  // Trying again starts with a new check, not with the download: this is the first call of
  // `checkForUpdates` in this test.
  await press('Try again');
  expect(shell.checkForUpdates).toHaveBeenCalledOnce();
});
