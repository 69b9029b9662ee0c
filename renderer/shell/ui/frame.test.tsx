// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState, type FormEvent } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { WindowState } from '../../../shared/desktop-bridge.ts';
import { AppErrorBoundary } from './error-boundary.tsx';
import { DateField } from './fields.tsx';
import { Look } from './look.tsx';
import { DesktopModal } from './modal.tsx';
import { WindowsTitleBar } from './title-bar.tsx';
import { WorkButton } from './work-button.tsx';

// The queries search the whole document and the restart screen reads its language from the root
// element, so a leftover tree or 'sv' would leak into the next test.
afterEach(() => {
  cleanup();
  document.documentElement.lang = 'en';
});

test.each([
  ['No such row', 'Dovra behöver startas om'],
  ['Failed to fetch dynamically imported module: /chart.js', 'Dovra har slutat arbeta.'],
])(
  'a screen that can’t be drawn for "%s" gives way to a restart in the page’s language',
  (fault, heading) => {
    document.documentElement.lang = 'sv';
    // The expected failure is logged through console.error; the silent spy keeps it out of the
    // output and records the call.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const Broken = () => {
      throw new Error(fault);
    };
    render(
      <AppErrorBoundary>
        <Broken />
      </AppErrorBoundary>,
    );
    // 'No such row' gets the general heading, while the message about the imported module matches
    // missingCode and gets the title of serviceEnded.
    expect(screen.getByRole('heading').textContent).toBe(heading);
    expect(screen.getByText(fault)).toBeTruthy();
    expect(log).toHaveBeenCalledWith('Dovra render error', expect.any(Error), expect.any(String));
    log.mockRestore();
  },
);

test('the title bar is only there on Windows and follows the shell', async () => {
  const { container, unmount } = render(<WindowsTitleBar bridge={{ platform: 'darwin' }} />);
  expect(container.textContent).toBe('');
  unmount();

  // Holds the listener that the bar hands to onWindowState, so that the test can play the shell by
  // calling push.
  let push = (_state: WindowState) => {};
  // The rejection lets the click below also cover a close that the shell refuses.
  const closeWindow = vi.fn(() => Promise.reject(new Error('gone')));
  const bridge = {
    platform: 'win32',
    closeWindow,
    // The comma expression stores the listener and then returns an unsubscribe function that does
    // nothing.
    onWindowState: (listener: typeof push) => ((push = listener), () => {}),
  };
  const bar = render(<WindowsTitleBar bridge={bridge} />);
  // getByRole throws when nothing matches, so the bare call is itself a check: before a state is
  // pushed, the bar offers to restore the window.
  screen.getByRole('button', { name: 'Restore Dovra to a window' });
  act(() => push({ platform: 'win32', fullscreen: false, minimized: false }));
  screen.getByRole('button', { name: 'Enter fullscreen' });
  fireEvent.click(screen.getByRole('button', { name: 'Close Dovra' }));
  expect(closeWindow).toHaveBeenCalled();
  expect(document.documentElement.className).toContain('dovraWindowsDesktop');
  bar.unmount();
  // The class on the root element must leave together with the bar.
  expect(document.documentElement.className).toBe('');
});

test('a button at work keeps the focus and takes no second press', () => {
  const sent = vi.fn((event: FormEvent) => event.preventDefault());
  const form = (busy: boolean) => (
    <Look theme="dark">
      <form onSubmit={sent}>
        <WorkButton type="submit" busy={busy}>
          Save
        </WorkButton>
      </form>
    </Look>
  );
  // Rerendering the same tree keeps the button's element, so the constant below stays valid once
  // the form is busy.
  const { rerender } = render(form(false));
  const button = screen.getByRole('button');
  button.focus();
  fireEvent.click(button);
  rerender(form(true));
  fireEvent.click(button);
  expect(sent).toHaveBeenCalledTimes(1);
  // A button that is really disabled can't hold the focus, so the busy state is told through
  // aria-disabled alone.
  expect(button.matches(':disabled')).toBe(false);
  expect(button.getAttribute('aria-disabled')).toBe('true');
});

test('a dialog keeps the keyboard, closes as its caller now wants, and gives the focus back', async () => {
  const closed: number[] = [];
  function Page() {
    // Each round gives the dialog a new onClose. It closes from round 2 on, so a dialog that still
    // called the one from round 1 would record 1 and stay open.
    const [round, setRound] = useState(0);
    return (
      <main tabIndex={-1}>
        <button onClick={() => setRound(round + 1)}>open</button>
        {round > 0 && (
          <DesktopModal title="Team" onClose={() => (closed.push(round), round > 1 && setRound(0))}>
            <button onClick={() => setRound(2)}>work</button>
          </DesktopModal>
        )}
      </main>
    );
  }
  render(<Page />);
  const opener = screen.getByText('open');
  opener.focus();
  fireEvent.click(opener);
  const close = screen.getByRole('button', { name: 'Close Team' });
  await vi.waitFor(() => expect(document.activeElement).toBe(close));
  const work = screen.getByText('work');
  // The close button comes first and "work" last, so Shift+Tab from the first wraps to the last
  // and Tab wraps back. A fired key event moves no focus by itself; the dialog has to do it.
  fireEvent.keyDown(close, { key: 'Tab', shiftKey: true });
  expect(document.activeElement).toBe(work);
  fireEvent.keyDown(work, { key: 'Tab' });
  expect(document.activeElement).toBe(close);

  // Pressing the mouse inside the dialog must not count as pressing beside it.
  fireEvent.mouseDown(work);
  expect(closed).toEqual([]);
  fireEvent.click(work);
  fireEvent.keyDown(window, { key: 'Escape' });
  expect(closed).toEqual([2]);
  expect(document.activeElement).toBe(opener);

  // A row that is removed takes its button along.
  fireEvent.click(opener);
  opener.remove();
  fireEvent.click(screen.getByText('work'));
  fireEvent.keyDown(window, { key: 'Escape' });
  // The opener is gone from the document, so the focus goes to the main element, which its
  // tabIndex of -1 lets a script focus.
  expect(document.activeElement?.tagName).toBe('MAIN');
});

test('a filled form is only thrown away by someone who says so, and not by the key that opened the question', async () => {
  function Page() {
    const [open, setOpen] = useState(true);
    const [text, setText] = useState('');
    return open ? (
      <DesktopModal title="Script" draft={{ text }} onClose={() => setOpen(false)}>
        <input aria-label="Name" value={text} onChange={(event) => setText(event.target.value)} />
      </DesktopModal>
    ) : (
      <p>closed</p>
    );
  }
  const show = () =>
    render(
      <Look theme="dark">
        <Page />
      </Look>,
    );
  // With the draft unchanged, Escape closes the form at once and no question is asked.
  const untouched = show();
  fireEvent.keyDown(window, { key: 'Escape' });
  screen.getByText('closed');
  untouched.unmount();

  show();
  const name = screen.getByLabelText('Name');
  fireEvent.change(name, { target: { value: 'Opener' } });
  // The dialog's parent is the area around it; a mouse press there asks to close, and the changed
  // text brings up the question.
  const beside = screen.getByRole('dialog').parentElement!;
  fireEvent.mouseDown(beside);
  const keep = screen.getByRole('button', { name: 'Keep editing' });
  await vi.waitFor(() => expect(document.activeElement).toBe(keep));
  // fireEvent returns false when the event's default was prevented. A repeated Enter comes from a
  // key still held down and must not press the newly focused button, while a fresh Enter may.
  expect(fireEvent.keyDown(keep, { key: 'Enter', repeat: true })).toBe(false);
  expect(fireEvent.keyDown(keep, { key: 'Enter' })).toBe(true);
  // Escape now answers the question with no: the question goes, and the form stays with its text.
  fireEvent.keyDown(window, { key: 'Escape' });
  expect(screen.queryByRole('button', { name: 'Keep editing' })).toBeNull();
  expect(screen.getByLabelText<HTMLInputElement>('Name').value).toBe('Opener');

  fireEvent.keyDown(window, { key: 'Escape' });
  fireEvent.click(screen.getByRole('button', { name: 'Discard' }));
  await screen.findByText('closed');
});

test('a year is told once it is typed, and what is no date goes when the field is left', () => {
  const told: string[] = [];
  function Page() {
    const [day, setDay] = useState('2025-12-24');
    return <DateField label="Day" value={day} onChange={(next) => (told.push(next), setDay(next))} />;
  }
  render(<Page />);
  const field = screen.getByLabelText<HTMLInputElement>('Day');
  const type = (value: string) => fireEvent.change(field, { target: { value } });
  // These are the dates that the field passes through while 2026 is typed. Their years don't begin
  // with 20, so they stay in the field and onChange isn't called.
  for (const value of ['0002-12-24', '0020-12-24', '0202-12-24']) {
    type(value);
    expect(field.value).toBe(value);
  }
  expect(told).toEqual([]);
  type('2026-12-24');
  expect(told).toEqual(['2026-12-24']);
  // Year 2 is again kept in the field alone; leaving the field drops it, and the last date told
  // shows again.
  type('0002-12-24');
  fireEvent.blur(field);
  expect(field.value).toBe('2026-12-24');
});
