// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { VirtualGrid } from './virtual-grid.tsx';

// These sizes make three columns (300 / 100) in the first test. Its 10,000 items then need 3,334
// rows of 50 pixels, which gives the scroll height of 166,700.
beforeEach(() => {
  // The test's page lays nothing out.
  const sizes = [
    ['offsetWidth', 300],
    ['offsetHeight', 200],
    ['clientWidth', 300],
    ['clientHeight', 200],
    ['scrollHeight', 166_700],
  ] as const;
  for (const [name, size] of sizes) {
    vi.spyOn(HTMLElement.prototype, name, 'get').mockReturnValue(size);
  }
  HTMLElement.prototype.scrollTo = function (this: HTMLElement, options?: unknown) {
    this.scrollTop = (options as ScrollToOptions).top ?? 0;
    setTimeout(() => fireEvent.scroll(this));
  };
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

test('of ten thousand items only those in sight are drawn, and the keyboard reaches them all', async () => {
  const numbers = Array.from({ length: 10_000 }, (_, index) => index);
  render(
    <VirtualGrid items={numbers} keyOf={(item) => item} label="Numbers" rowHeight={50} minColumnWidth={100}>
      {(item, tabIndex) => <button tabIndex={tabIndex}>{item}</button>}
    </VirtualGrid>,
  );
  const focused = () => document.activeElement?.textContent;
  const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });
  // A height of 200 shows four rows; with three more drawn in advance that is about 21 buttons,
  // well under 40.
  expect(screen.getAllByRole('button').length).toBeLessThan(40);
  expect(screen.getAllByRole('button').filter(({ tabIndex }) => tabIndex === 0)).toHaveLength(1);

  // From 0, right adds one and down adds a row of three: 1, then 4.
  screen.getByText('0').focus();
  press('ArrowRight');
  press('ArrowDown');
  expect(focused()).toBe('4');
  // The step is infinite and is clamped to the last index, 9999. Its row isn't drawn yet, so the
  // focus follows after the scroll.
  press('End');
  await vi.waitFor(() => expect(focused()).toBe('9999'));
  expect(screen.queryByText('4')).toBeNull();
  press('Home');
  await vi.waitFor(() => expect(focused()).toBe('0'));
});

test('what the user works with comes into sight, and the Tab key leads to it', async () => {
  const numbers = Array.from({ length: 100 }, (_, index) => index);
  const grid = (chosen: number) => (
    <VirtualGrid items={numbers} keyOf={(item) => item} label="Numbers" rowHeight={50} chosen={chosen}>
      {(item, tabIndex) => <button tabIndex={tabIndex}>{item}</button>}
    </VirtualGrid>
  );
  const { rerender } = render(grid(-1));
  // Without a minimum width there is one column. Item 70 starts at 3,500 pixels, far below the
  // first view; going back to 3 then proves the upward way too.
  for (const chosen of [70, 3]) {
    rerender(grid(chosen));
    await vi.waitFor(() => expect(screen.getByText(chosen).tabIndex).toBe(0));
  }
});
