import type { ControlledFrame } from './controlled-frame.ts';

/**
 * A window's own document has nothing to type into: the keyboard belongs to a page in it, or to a dialog above. A press
 * on the title bar leaves it to nobody, and Ctrl+A would then mark the whole window. So the page that had it gets it back.
 */
export function keepKeyboardWithPages(owner: Document, pageInFront: () => ControlledFrame | null): void {
  let last: Element | null = null;
  const isNobodys = () => owner.activeElement === null || owner.activeElement === owner.body;
  const giveBack = () => {
    if (!isNobodys() || owner.querySelector('dialog[open]')) return;
    const page = last?.isConnected ? (last as ControlledFrame) : pageInFront();
    page?.focus();
  };
  owner.addEventListener('focusin', ({ target }) => {
    if (target instanceof Element && target.localName === 'controlledframe') last = target;
  });
  // At the time of the event the browser hasn't finished moving the keyboard yet.
  owner.addEventListener('focusout', () => void setTimeout(giveBack));
  owner.addEventListener('pointerup', giveBack);
  owner.addEventListener('keydown', (event) => {
    if (!isNobodys()) return;
    event.preventDefault();
    giveBack();
  });
}
