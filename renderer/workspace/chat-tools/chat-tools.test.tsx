// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, test } from 'vitest';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { AppWindowProvider } from '../../shell/window-context.tsx';
import { type ChatTool, ChatTools } from './chat-tools.tsx';
import type { Emojis } from './emojis.ts';

// Unmounts what a test rendered, so that a further test's getByTitle would not meet two buttons of
// the same title and throw.
afterEach(cleanup);

test('a panel that closes gives the keyboard back to its button, and to no other', () => {
  function Tools() {
    const [open, setOpen] = useState<ChatTool | null>(null);
    return (
      <ChatTools
        offers={{ scripts: true, emojis: true }}
        composer={{}}
        open={open}
        onOpen={setOpen}
        emojis={{} as Emojis}
        scriptsPanel={
          <section>
            <input />
          </section>
        }
      />
    );
  }
  render(
    <AppWindowProvider value={createAppWindow(fakeEnvironment(), 'dark')}>
      <Tools />
    </AppWindowProvider>,
  );
  const scripts = screen.getByTitle('Scripts');
  fireEvent.click(scripts);
  const field = screen.getByRole('textbox');
  // With the keyboard on a field inside the panel, closing would leave it on a removed element.
  // That is when Panel's cleanup hands it to the button that was expanded.
  field.focus();
  fireEvent.keyDown(field, { key: 'Escape' });
  expect(document.activeElement).toBe(scripts);

  fireEvent.click(scripts);
  const other = screen.getByTitle('Emojis');
  other.focus();
  // fireEvent.click dispatches the event without moving the focus, so the keyboard still rests on
  // the other button when the panel closes.
  fireEvent.click(scripts);
  expect(document.activeElement).toBe(other);
});
