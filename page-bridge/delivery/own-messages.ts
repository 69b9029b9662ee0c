/**
 * The messages that Fansly's own page sends, as the shell sees them leave and be answered. So a send through the composer
 * is proved without a request, and a message that the user was faster to send is noticed.
 */
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import type { OwnMessage } from '../../shared/fansly/page-channels.ts';
import { sleepMs, type PageContext } from '../context.ts';
import { oneLine } from './fansly-answers.ts';

export interface OwnMessageWatch {
  /** The message, once it has left. */
  seen(): OwnMessage | undefined;
  /** Waits for the message to leave, and then for its answer. Answers what is known by then. */
  wait(leavingMs: number, answerMs: number): Promise<OwnMessage | undefined>;
  end(): void;
}

export interface OwnMessages {
  /**
   * Watches for a message with the text, whatever else it says: the user may have typed on. Without a group it may go to
   * any chat.
   */
  watch(groupId: string, text: string): OwnMessageWatch;
  /** The ids of those that Fansly has taken so far. */
  takenIds(): string[];
}

const LOOK_MS = 30;

export function createOwnMessages({ clock, shell }: Pick<PageContext, 'clock' | 'shell'>): OwnMessages {
  const listeners = new Set<(message: OwnMessage) => void>();
  const taken = new Set<string>();
  shell.on('dovra-own-message', (told) => {
    const message = told as OwnMessage;
    const id = firstText(recordOf(message.answer?.payload?.response).id);
    if (id) taken.add(id);
    for (const listener of listeners) listener(message);
  });

  return {
    takenIds: () => [...taken],
    watch(groupId, text) {
      const messages = new Map<number, OwnMessage>();
      const listener = (message: OwnMessage) => {
        const isNew = !message.answer || messages.has(message.id);
        const isMeant = !groupId || message.groupId === groupId;
        if (isNew && isMeant && oneLine(message.content).includes(oneLine(text)))
          messages.set(message.id, message);
      };
      listeners.add(listener);
      const seen = () => messages.values().next().value;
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
        end: () => void listeners.delete(listener),
      };
    },
  };
}
