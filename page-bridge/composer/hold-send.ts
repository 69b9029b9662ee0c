/**
 * While something of a staging stands in the composer, the user's own press of Send does nothing: half of the script would
 * go out with their words, perhaps without its price. Their words stay in the field.
 */
import { findComposer } from './finder.ts';
import { isSameChat, type Hands } from './hands.ts';
import { findComposerSendButton } from './message.ts';

const PRESSES = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'keydown', 'keypress'];

/** Answers how to end it. */
export function holdSend(hands: Hands, isStaged: () => boolean): () => void {
  const { document } = hands;
  const holding = new AbortController();
  const hold = (event: Event) => {
    // The staging's own presses are made of events, and in another chat the user may do as they like.
    if (!event.isTrusted || !isSending(event) || !isStaged() || !isSameChat(hands)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const isSending = (event: Event) => {
    const { key, shiftKey } = event as KeyboardEvent;
    const path = event.composedPath();
    if (key === 'Enter' && !shiftKey && path.includes(findComposer(document)!)) return true;
    const isPress = event instanceof MouseEvent || key === 'Enter' || key === ' ';
    return isPress && path.includes(findComposerSendButton(document)!);
  };
  for (const press of PRESSES)
    document.defaultView?.addEventListener(press, hold, { capture: true, signal: holding.signal });
  return () => holding.abort();
}
