/**
 * All that ever touches the page on behalf of a staging. Before each touch they look whether the staging may still go
 * on: its time isn't up, and the chat is still the one that it began in. So a staging stops at its next step instead of
 * clicking along behind the user's back, and never writes to another fan. They click nothing that opens another page.
 */
import type { PageContext } from '../context.ts';
import { elementAt, leadsAway, sameText, selfAndParents } from './nodes.ts';

export interface Hands {
  readonly document: Document;
  /** Fails when the time is up or another chat is open. Every touch asks this first. */
  mayGoOn(): void;
  pause(delayMs: number): Promise<void>;
  /** Waits for work that touches nothing. When the time is up the wait ends, and the work's result is dropped. */
  waitFor<Result>(work: Promise<Result>): Promise<Result>;
  /** Looks at once and then again and again until the sight is there. False when it never came. */
  see(sight: () => boolean, maxMs: number, everyMs?: number): Promise<boolean>;
  /** One click made of the page's own events. */
  forceClick(element: Element | null | undefined, justBefore?: () => void): boolean;
  /** A real mouse click that the shell makes. False when the shell refuses. */
  nativeClickAt(x: number, y: number): Promise<boolean>;
  /**
   * For buttons of which some heed only the page's events and some only the mouse. The mouse comes second, and only
   * while the button has visibly done nothing: a second press would do its work twice, or hit what lay below it.
   */
  reliableNativeClick(element: Element | null | undefined, hasWorked: () => boolean): Promise<boolean>;
  /** Scrolls the element into sight, and answers where it then stands. */
  show(element: Element): DOMRect;
  /** Scrolls the elements down, or the page without any. */
  scroll(elements: readonly Element[], pixels: number): void;
  setControlledInputValue(input: Element | null | undefined, value: string): boolean;
  /** Replaces all that an editable element holds. */
  rewrite(element: HTMLElement, text: string): void;
  closeTransientUi(): void;
}

export function isSameChat(hands: Pick<Hands, 'mayGoOn'>): boolean {
  try {
    hands.mayGoOn();
    return true;
  } catch {
    return false;
  }
}

interface HandsNeeds {
  document: Document;
  clock: PageContext['clock'];
  shell: Pick<PageContext['shell'], 'request'>;
  signal: AbortSignal;
  /** Fails when another chat is open than at the start. */
  requireSameChat: () => void;
}

export function createHands({ document, clock, shell, signal, requireSameChat }: HandsNeeds): Hands {
  const mayGoOn = () => {
    signal.throwIfAborted();
    requireSameChat();
  };

  const untilTimeIsUp = <Result>(work: Promise<Result>): Promise<Result> =>
    new Promise((resolve, reject) => {
      const stop = () => reject(signal.reason as Error);
      if (signal.aborted) return stop();
      signal.addEventListener('abort', stop);
      work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop));
    });

  const pause = (delayMs: number) =>
    untilTimeIsUp(new Promise<void>((resolve) => void clock.after(delayMs, resolve)));

  const forceClick: Hands['forceClick'] = (element, justBefore) => {
    mayGoOn();
    if (!element || leadsAway(element)) return false;
    justBefore?.();
    clickWithEvents(element);
    return true;
  };

  async function nativeClickAt(x: number, y: number) {
    mayGoOn();
    if (leadsAway(elementAt(document, x, y))) return false;
    const answer = await shell
      .request('fansly:inject-click', { x: Math.round(x), y: Math.round(y) })
      .catch(() => null);
    return (answer as { ok?: unknown } | null)?.ok === true;
  }

  async function see(sight: () => boolean, maxMs: number, everyMs = 90) {
    // Counted in looks, not by the clock: a page that has hung needs its time afterwards.
    for (let looks = Math.ceil(maxMs / everyMs); !sight(); looks -= 1) {
      if (looks <= 0) return false;
      await pause(everyMs);
    }
    return true;
  }

  async function reliableNativeClick(element: Element | null | undefined, hasWorked: () => boolean) {
    const box = element?.getBoundingClientRect();
    if (!element || !box || box.width < 2 || box.height < 2) return false;
    forceClick(element);
    if (await see(hasWorked, 1_200)) return true;
    const [x, y] = [box.left + box.width / 2, box.top + box.height / 2];
    const hit = elementAt(document, x, y);
    if (!hit || !selfAndParents(hit).includes(element as HTMLElement)) return true;
    return nativeClickAt(x, y);
  }

  return {
    document,
    mayGoOn,
    waitFor: untilTimeIsUp,
    pause,
    see,
    forceClick,
    nativeClickAt,
    reliableNativeClick,
    show(element) {
      mayGoOn();
      element.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      return element.getBoundingClientRect();
    },
    scroll(elements, pixels) {
      mayGoOn();
      for (const element of elements) element.scrollTop += pixels;
      if (elements.length === 0) document.defaultView?.scrollBy(0, pixels);
    },
    setControlledInputValue(input, value) {
      mayGoOn();
      if (!input) return false;
      writeValue(input as HTMLInputElement, value);
      return true;
    },
    rewrite(element, text) {
      mayGoOn();
      replaceText(element, text);
    },
    closeTransientUi() {
      mayGoOn();
      (document.activeElement as HTMLElement | null)?.blur?.();
      document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true }));
    },
  };
}

/** Exactly one click: a second one would close again what the first has opened. */
function clickWithEvents(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect();
  const event = {
    bubbles: true,
    cancelable: true,
    composed: true,
    view: element.ownerDocument.defaultView,
    button: 0,
    clientX: left + width / 2,
    clientY: top + height / 2,
  };
  element.dispatchEvent(new PointerEvent('pointerdown', { ...event, isPrimary: true }));
  element.dispatchEvent(new MouseEvent('mousedown', event));
  element.dispatchEvent(new PointerEvent('pointerup', { ...event, isPrimary: true }));
  element.dispatchEvent(new MouseEvent('mouseup', event));
  element.dispatchEvent(new MouseEvent('click', event));
}

/** Past any setter that the page put on the element, or the page's own code wouldn't notice the change. */
function writeValue(input: HTMLInputElement | HTMLTextAreaElement, value: string) {
  input.focus();
  const kind = /^textarea$/i.test(input.tagName) ? HTMLTextAreaElement : HTMLInputElement;
  Reflect.set(kind.prototype, 'value', value, input);
  announceInput(input, 'insertFromPaste', value);
}

function replaceText(element: HTMLElement, text: string) {
  const { ownerDocument: document } = element;
  element.focus();
  const selection = document.defaultView?.getSelection();
  selection?.selectAllChildren(element);
  try {
    // An old command, but the only one that an editor takes for typing.
    document.execCommand('insertText', false, text);
  } catch {
    // What it left undone is done next.
  }
  if (!sameText(element.innerText, text)) element.textContent = text;
  announceInput(element, 'insertText', text);
}

function announceInput(element: Element, inputType: string, data: string) {
  element.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true, inputType, data }));
  element.dispatchEvent(new Event('change', { bubbles: true }));
}
