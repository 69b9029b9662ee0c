import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock, Timer } from '../../../shared/clock.ts';

const SHOWN_MS = 6_500;

export interface ScriptToast {
  text: StoreApi<string>;
  /** Takes the place of the last text. An empty one changes nothing. */
  show(text: string): void;
}

export function createScriptToast(clock: Clock): ScriptToast {
  const text = createStore(() => '');
  let hiding: Timer | undefined;
  return {
    text,
    show(next) {
      if (!next) return;
      hiding?.cancel();
      text.setState(next, true);
      hiding = clock.after(SHOWN_MS, () => text.setState('', true));
    },
  };
}
