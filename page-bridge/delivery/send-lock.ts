/**
 * Whatever this page sends passes here, one send at a time, until it has really ended. Who asks may have stopped
 * waiting long before and ask again for the same: they get the running send's result, and a fan never gets one message
 * twice. How far a send came is stored, since a page may reload in the middle of it.
 */
import type { PageContext } from '../context.ts';
import type { SentMessage } from './checks.ts';

export interface SendProgress {
  /**
   * `unsent`: nothing has left. `leaving`: it may have arrived or not. `refused`: Fansly failed at it. `accepted`:
   * Fansly took it, which the chat may not show yet. `confirmed`: it has arrived, and the next one is a new message.
   */
  state: 'unsent' | 'leaving' | 'refused' | 'accepted' | 'confirmed';
  /** By what to look for the message. */
  sent?: SentMessage;
}

export interface SendAttempt {
  /** How far an equal send came shortly before, and when. */
  readonly before: SendProgress & { at: number };
  note(progress: SendProgress): void;
  /** How far this send has come. */
  state(): SendProgress['state'];
}

export interface SendLock {
  /** Equal keys mean the same message to the same fan. While another send runs, `busy` is answered. */
  run<Result>(key: string, busy: Result, send: (attempt: SendAttempt) => Promise<Result>): Promise<Result>;
}

/** A person may well send the same again, but not this soon. */
const JUST_SENT_MS = 10_000;
/** While a send without proof is looked for before anything equal is sent. */
const UNPROVED_MS = 600_000;
/** What left without an answer shows up within this time, or never. */
const ON_ITS_WAY_MS = 60_000;
const STORAGE_KEY = 'dovraSends';

interface StoredSend extends SendProgress {
  key: string;
  at: number;
}

/** Whether a message that its chat lacks may yet appear there. */
export const mayStillArrive = ({ state, at }: SendAttempt['before'], now: number): boolean =>
  state === 'accepted' || (state === 'leaving' && now - at < ON_ITS_WAY_MS);

export function createSendLock({ clock, storage }: Pick<PageContext, 'clock' | 'storage'>): SendLock {
  let running: { key: string; result: Promise<unknown> } | null = null;
  let last: { key: string; result: unknown } | null = null;
  let sends = readSends(storage.session);

  function remembered(): StoredSend[] {
    const isFresh = ({ state, at }: StoredSend) =>
      clock.millis() - at < (state === 'confirmed' ? JUST_SENT_MS : UNPROVED_MS);
    return sends.filter(isFresh);
  }

  function note(key: string, progress: SendProgress) {
    sends = remembered().filter((send) => send.key !== key);
    if (progress.state !== 'unsent') sends.push({ ...progress, key, at: clock.millis() });
    try {
      storage.session.setItem(STORAGE_KEY, JSON.stringify(sends));
    } catch {
      // The page's memory holds them too.
    }
  }

  return {
    async run<Result>(key: string, busy: Result, send: (attempt: SendAttempt) => Promise<Result>) {
      if (running) return running.key === key ? (running.result as Promise<Result>) : busy;
      const before = remembered().find((entry) => entry.key === key) ?? { state: 'unsent', at: 0 };
      if (before.state === 'confirmed' && last?.key === key) return last.result as Result;

      let { state }: SendProgress = { state: 'unsent' };
      const work = send({
        before,
        state: () => state,
        note(progress) {
          state = progress.state;
          note(key, progress);
        },
      });
      running = { key, result: work };
      try {
        const result = await work;
        last = { key, result };
        return result;
      } finally {
        running = null;
      }
    },
  };
}

function readSends(storage: Storage): StoredSend[] {
  try {
    const stored = JSON.parse(storage.getItem(STORAGE_KEY) ?? '[]') as unknown;
    return Array.isArray(stored) ? (stored as StoredSend[]) : [];
  } catch {
    return [];
  }
}
