/*
 * Walks one notice along a fake clock: silent for its first 1500 ms, then shown and pushed to the
 * page, and at last told to wait no more.
 */
import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { createLastSaveNotice } from './last-save.ts';

test('a last save that takes long is shown once, and waited for until the computer shuts down', () => {
  const clock = fakeClock();
  const mainWindow = { current: {} as never, focusDesktopApp: vi.fn(async () => undefined), push: vi.fn() };
  const lastSave = createLastSaveNotice({
    channels: { answer: vi.fn() } as never,
    mainWindow,
    clock,
    leaveNow: vi.fn(),
  });
  const mayWait = lastSave.follow();
  const progress = { sent: 1, bytes: 4 };
  expect([mayWait(progress), lastSave.isShown]).toEqual([true, false]);
  // 2000 ms after follow() began counting, the 1500 ms of silence are over.
  clock.advance(2000);
  // Two reports, so that the single focus below proves that a later one leaves the window where it
  // is.
  expect([mayWait(progress), mayWait(progress), lastSave.isShown]).toEqual([true, true, true]);
  expect(mainWindow.focusDesktopApp).toHaveBeenCalledTimes(1);
  expect(mainWindow.push).toHaveBeenCalledWith('app:last-save', progress);
  lastSave.waitNoMore();
  expect(mayWait(progress)).toBe(false);
});
