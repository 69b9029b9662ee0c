import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';

const focusable = [
  'button:not(:disabled)',
  '[href]',
  'input:not(:disabled)',
  'select:not(:disabled)',
  'textarea:not(:disabled)',
  '[tabindex]:not([tabindex="-1"])',
].join();

/** Dialogs lie over each other in the page's order: only the last answers the keyboard. */
const isInFront = (dialog: HTMLElement) =>
  [...document.querySelectorAll('[aria-modal="true"]')].at(-1) === dialog;

/**
 * Keeps the keyboard inside a dialog: the focus moves to its first control, or to the one with `data-autofocus`, Tab
 * goes round, Escape closes it and the focus returns to where it was.
 */
export function useModalFocusTrap<Dialog extends HTMLElement>(onClose: () => void): RefObject<Dialog | null> {
  const ref = useRef<Dialog>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    const dialog = ref.current;
    if (!dialog) return;
    const before = document.activeElement;
    const timer = setTimeout(() => {
      if (!dialog.contains(document.activeElement)) {
        const first =
          dialog.querySelector<HTMLElement>('[data-autofocus]') ??
          dialog.querySelector<HTMLElement>(focusable);
        (first ?? dialog).focus();
        // Whoever types on continues the text that is there.
        if (first instanceof HTMLTextAreaElement)
          first.setSelectionRange(first.value.length, first.value.length);
      }
    });
    const onKey = (event: KeyboardEvent) => {
      if (!isInFront(dialog)) return;
      // The Enter that opened the dialog may still be down: it must not answer it, too.
      if (event.key === 'Enter' && event.repeat && !(event.target instanceof HTMLTextAreaElement)) {
        event.preventDefault();
      }
      if (event.key === 'Escape') {
        event.preventDefault();
        close();
      }
      if (event.key === 'Tab') moveRound(dialog, event);
    };
    window.addEventListener('keydown', onKey);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('keydown', onKey);
      // What opened the dialog may have gone with its work, as a removed row does, or with the dialog around it, which
      // has then given the focus back itself.
      const isLost = document.activeElement === document.body;
      const back = before?.isConnected ? before : isLost && document.querySelector('main');
      if (back instanceof HTMLElement) back.focus();
    };
  }, []);

  return ref;
}

function moveRound(dialog: HTMLElement, event: KeyboardEvent) {
  const stops = [...dialog.querySelectorAll<HTMLElement>(focusable)].filter(isShown);
  const [first, last] = [stops[0] ?? dialog, stops.at(-1) ?? dialog];
  const { activeElement } = document;
  // A click beside the fields leaves the focus on the dialog or the page; the next Tab brings it back.
  const isInside = stops.some((stop) => stop === activeElement);
  const target = event.shiftKey ? last : first;
  const edge = event.shiftKey ? first : last;
  if (isInside && activeElement !== edge) return;
  event.preventDefault();
  target.focus();
}

const isShown = (element: HTMLElement) => element.checkVisibility?.() ?? !element.hidden;
