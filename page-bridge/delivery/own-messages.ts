/**
 * The messages that Fansly's own page sends, as the shell sees them leave and be answered. So a send through the composer
 * is proved without a request, and a message that the user was faster to send is noticed.
 */
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import type { OwnMessage } from '../../shared/fansly/page-channels.ts';
import { sleepMs, type PageContext } from '../context.ts';
import { fateOfPost, oneLine } from './fansly-answers.ts';

export interface OwnMessageWatch {
  /** The message, once it has left. Of several the one that fared best: the user may have pressed Send once more. */
  seen(): OwnMessage | undefined;
  /** Waits for the message to leave, and then for its answer. Answers what is known by then. */
  wait(leavingMs: number, answerMs: number): Promise<OwnMessage | undefined>;
  /** Whether a message that says just this has left and wasn't refused. */
  has(text: string): boolean;
  end(): void;
}

export interface OwnMessages {
  /**
   * Watches for a message with the text, whatever else it says: the user may have typed on. Without a group it may go to
   * any chat.
   */
  watch(groupId: string, text: string): OwnMessageWatch;
  /** Waits for the answers to those that have only just left. The page empties its composer when they come. */
  settled(): Promise<void>;
  /** The ids of those that Fansly has taken so far in a chat and that say just this: they could pass for a new one. */
  takenIds(groupId: string, text: string): string[];
}

const LOOK_MS = 30;
/** The best first. */
const FATES = ['accepted', 'unknown', 'failed', 'refused'] as const;
/** Whoever has no answer by then won't get one soon. */
const ANSWER_MS = 8_000;

const fateOf = ({ answer }: OwnMessage) => (answer ? fateOfPost(answer.status, answer.payload) : 'unknown');

export function createOwnMessages({ clock, shell }: Pick<PageContext, 'clock' | 'shell'>): OwnMessages {
  const listeners = new Set<(message: OwnMessage) => void>();
  /** By their ids, which chat they are in and what they say. */
  const taken = new Map<string, string>();
  const placeOf = (groupId: string, text: string) => `${groupId} ${oneLine(text)}`;
  const underWay = new Map<number, number>();
  shell.on('dovra-own-message', (told) => {
    const message = told as OwnMessage;
    const id = firstText(recordOf(message.answer?.payload?.response).id);
    if (id) taken.set(id, placeOf(message.groupId, message.content));
    if (message.answer) underWay.delete(message.id);
    else underWay.set(message.id, clock.millis());
    for (const listener of listeners) listener(message);
  });

  return {
    async settled() {
      const isRecent = (leftAt: number) => clock.millis() - leftAt < ANSWER_MS;
      while ([...underWay.values()].some(isRecent)) await sleepMs(clock, LOOK_MS);
    },
    takenIds(groupId, text) {
      const place = placeOf(groupId, text);
      return [...taken].filter(([, other]) => other === place).map(([id]) => id);
    },
    watch(groupId, text) {
      const messages = new Map<number, OwnMessage>();
      const listener = (message: OwnMessage) => {
        const isNew = !message.answer || messages.has(message.id);
        const isMeant = !groupId || message.groupId === groupId;
        if (isNew && isMeant && oneLine(message.content).includes(oneLine(text)))
          messages.set(message.id, message);
      };
      listeners.add(listener);
      const seen = () =>
        FATES.flatMap((fate) => [...messages.values()].filter((message) => fateOf(message) === fate))[0];
      // Counted in looks, not by the clock: a page that has hung needs its time afterwards.
      const until = async (sight: () => boolean, maxMs: number) => {
        for (let looks = maxMs / LOOK_MS; looks > 0 && !sight(); looks -= 1) await sleepMs(clock, LOOK_MS);
      };
      return {
        seen,
        async wait(leavingMs, answerMs) {
          await until(() => seen() !== undefined, leavingMs);
          if (seen()) await until(() => seen()?.answer !== undefined, answerMs);
          return seen();
        },
        has: (wanted) =>
          [...messages.values()].some(
            (message) =>
              /accepted|unknown/.test(fateOf(message)) && oneLine(message.content) === oneLine(wanted),
          ),
        end: () => void listeners.delete(listener),
      };
    },
  };
}
