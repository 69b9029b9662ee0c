/**
 * Whatever this page sends passes here, one send at a time, until it has really ended. Who asks may have stopped
 * waiting long before and ask again for the same: they get the running send's result, and a fan never gets one message
 * twice. How far a send came is stored for all of the creator's pages, since this one may go in the middle of it.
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
  /** Before anything leaves. It mustn't when this throws. */
  note(progress: SendProgress): void;
  /** How far this send has come. */
  state(): SendProgress['state'];
}

export interface SendLock {
  /**
   * Equal keys mean the same message to the same fan. While another send runs, `busy` is answered. `origin` names what
   * the send comes from.
   */
  run<Result>(
    key: string,
    busy: Result,
    send: (attempt: SendAttempt) => Promise<Result>,
    origin?: string,
  ): Promise<Result>;
  /** What has left this page lately from that origin. */
  findSend(origin: string): SendAttempt['before'] | undefined;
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
  origin?: string;
}

/** Whether a message that its chat lacks may yet appear there. */
export const mayStillArrive = ({ state, at }: SendAttempt['before'], now: number): boolean =>
  state === 'accepted' || (state === 'leaving' && now - at < ON_ITS_WAY_MS);

export function createSendLock({ clock, storage }: Pick<PageContext, 'clock' | 'storage'>): SendLock {
  let running: { key: string; result: Promise<unknown> } | null = null;
  let last: { key: string; result: unknown } | null = null;
  /** What the storage didn't take. */
  let unstored: StoredSend[] | null = null;

  const youngerThan = (limitMs: number) =>
    (unstored ?? readSends(storage.local)).filter(({ at }) => clock.millis() - at < limitMs);

  function findEqual(key: string): SendAttempt['before'] {
    const entry = youngerThan(UNPROVED_MS).find((send) => send.key === key);
    const isNews = entry?.state === 'confirmed' && clock.millis() - entry.at >= JUST_SENT_MS;
    return entry && !isNews ? entry : { state: 'unsent', at: 0 };
  }

  function note(key: string, origin: string | undefined, progress: SendProgress) {
    const sends = youngerThan(UNPROVED_MS).filter((send) => send.key !== key);
    if (progress.state !== 'unsent') sends.push({ ...progress, key, origin, at: clock.millis() });
    try {
      storage.local.setItem(STORAGE_KEY, JSON.stringify(sends));
      unstored = null;
    } catch {
      unstored = sends;
    }
  }

  return {
    findSend: (origin) => youngerThan(UNPROVED_MS).find((send) => origin !== '' && send.origin === origin),
    async run<Result>(
      key: string,
      busy: Result,
      send: (attempt: SendAttempt) => Promise<Result>,
      origin?: string,
    ) {
      if (running) return running.key === key ? (running.result as Promise<Result>) : busy;
      const before = findEqual(key);
      if (before.state === 'confirmed' && last?.key === key) return last.result as Result;

      let progress: SendProgress = { state: 'unsent' };
      const work = send({
        before,
        state: () => progress.state,
        note(next) {
          // Whoever asks once it is confirmed wants to know the message too.
          progress = { ...progress, ...next };
          note(key, origin, progress);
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
