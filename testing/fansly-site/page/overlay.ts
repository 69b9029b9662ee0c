/** Menus and dialogs: they appear after a moment, and Escape closes them. */
import { h, pause } from './dom.ts';
import { site } from './site.ts';

export interface Overlay {
  close(): void;
  readonly open: boolean;
}

/**
 * Shows a box over the page. It counts as open from the call on, even before it appears.
 */
export function overlay(
  style: Partial<CSSStyleDeclaration>,
  role: string,
  ...children: (Node | string)[]
): Overlay {
  const element = h(
    'div',
    {
      role,
      style: {
        position: 'fixed',
        background: '#fff',
        border: '1px solid #999',
        boxShadow: '0 4px 20px #0004',
        zIndex: '20',
        boxSizing: 'border-box',
        ...style,
      },
    },
    ...children,
  );
  // One signal holds the whole state: aborting it removes the listeners and marks the overlay as
  // closed. Closing twice does no harm.
  const ended = new AbortController();
  const close = () => {
    ended.abort();
    element.remove();
  };
  const escape = ({ key }: KeyboardEvent) => key === 'Escape' && close();
  addEventListener('keydown', escape, { signal: ended.signal });
  if (!site.state.look.overlaysStay) addEventListener('popstate', close, { signal: ended.signal });
  // An overlay that was closed during the wait must not appear afterwards, as nothing would be
  // left to close it.
  void pause(site.state.look.delayMs).then(() => ended.signal.aborted || document.body.append(element));
  return {
    close,
    get open() {
      return !ended.signal.aborted;
    },
  };
}
