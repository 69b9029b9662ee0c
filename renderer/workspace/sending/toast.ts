import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock, Timer } from '../../../shared/clock.ts';

const SHOWN_MS = 6_500;
const MOST_FAILURES = 50;

export interface SendFailure {
  id: number;
  text: string;
}

export interface ScriptToast {
  /** What is under way, or has just gone well. */
  text: StoreApi<string>;
  /** What didn't go out, the newest first. It stands until somebody has seen it: the next send may follow at once. */
  failures: StoreApi<readonly SendFailure[]>;
  /** Answers the failure's number. */
  fail(text: string): number;
  dismiss(id: number): void;
  /** Takes the place of the last text for a moment. An empty one changes nothing. */
  show(text: string): void;
  /**
   * Shows the text until the work that it tells of has ended. Answers how to end it. One that `asks` something of the
   * user gives way to no other.
   */
  hold(text: string, options?: { asks?: boolean }): () => void;
}

export function createScriptToast(clock: Clock): ScriptToast {
  const text = createStore(() => '');
  const failures = createStore<readonly SendFailure[]>(() => []);
  let lastId = 0;
  let held: { text: string; asks: boolean }[] = [];
  let hiding: Timer | undefined;
  const asking = () => held.findLast(({ asks }) => asks);
  const showHeld = () => text.setState((asking() ?? held.at(-1))?.text ?? '', true);

  return {
    text,
    failures,
    fail(next) {
      const failure = { id: ++lastId, text: next };
      failures.setState((earlier) => [failure, ...earlier].slice(0, MOST_FAILURES), true);
      return failure.id;
    },
    dismiss: (id) => failures.setState((shown) => shown.filter((failure) => failure.id !== id), true),
    show(next) {
      if (!next || asking()) return;
      hiding?.cancel();
      text.setState(next, true);
      hiding = clock.after(SHOWN_MS, () => {
        hiding = undefined;
        showHeld();
      });
    },
    hold(next, { asks = false } = {}) {
      const entry = { text: next, asks };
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
