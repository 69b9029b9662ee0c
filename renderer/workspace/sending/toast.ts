import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock, Timer } from '../../../shared/clock.ts';

const SHOWN_MS = 6_500;

export interface ScriptToast {
  text: StoreApi<string>;
  /** Takes the place of the last text for a moment. An empty one changes nothing. */
  show(text: string): void;
  /** Shows the text until the work that it tells of has ended. Answers how to end it. */
  hold(text: string): () => void;
}

export function createScriptToast(clock: Clock): ScriptToast {
  const text = createStore(() => '');
  let held: { text: string }[] = [];
  let hiding: Timer | undefined;
  const showHeld = () => text.setState(held.at(-1)?.text ?? '', true);

  return {
    text,
    show(next) {
      if (!next) return;
      hiding?.cancel();
      text.setState(next, true);
      hiding = clock.after(SHOWN_MS, () => {
        hiding = undefined;
        showHeld();
      });
    },
    hold(next) {
      const entry = { text: next };
      held.push(entry);
      hiding?.cancel();
      hiding = undefined;
      showHeld();
      return () => {
        held = held.filter((other) => other !== entry);
        if (!hiding) showHeld();
      };
    },
  };
}
