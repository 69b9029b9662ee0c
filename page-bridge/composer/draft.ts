/**
 * What the chatter has half written in the message field. A staging needs the field for its own text, and only until
 * that has left: then their words stand there again, as do letters that they typed meanwhile. So nobody sends the staged
 * text once more, and nothing is lost with a change of chat.
 */
import type { OwnMessages } from '../delivery/own-messages.ts';
import { findComposer } from './finder.ts';
import { isSameChat, type Hands } from './hands.ts';
import { fillComposerText, textInField } from './message.ts';
import { sameText, textAfter } from './nodes.ts';

export interface Draft {
  /** Puts the staged text into the field. False when the page doesn't take it. */
  fill(): boolean;
  /** Once Send was pressed. Words are the user's again when the message has left, or the page has emptied the field. */
  follow(hasLeft: () => boolean): void;
  /** Ends it. A staged text that is `kept` stands in the field where the user has written nothing. */
  end(kept: boolean): void;
}

export interface Drafts {
  take(hands: Hands, stagedText: string): Draft;
}

const LOOK_MS = 30;
/** Pages empty the field at the press, with the answer, or at both. */
const EMPTYING_MS = 1_500;
/** After Enter or a click the field may be empty because the user has sent their words. Their request shows that soon. */
const SENDING_LOOKS = 5;

export function createDrafts(ownMessages: OwnMessages): Drafts {
  /** A text of ours that was left in the field is nobody's draft. */
  let ours = '';
  let last = new AbortController();

  return {
    take(hands, stagedText) {
      const { document } = hands;
      last.abort();
      const following = (last = new AbortController());
      let field = findComposer(document);
      const held = () => {
        if (!field?.isConnected) field = findComposer(document);
        return (field && textInField(field)) ?? '';
      };
      const atFirst = held();
      /** The user's own words. */
      let own = sameText(atFirst, ours) || sameText(atFirst, stagedText) ? '' : atFirst;
      ours = '';
      let isFilled = false;
      let isBack = false;

      const noteTyped = () => (own += textAfter(held(), stagedText) ?? held());
      let isPutting = false;
      const put = (text: string) => {
        if (sameText(held(), text)) return;
        const focused = document.activeElement as HTMLElement | null;
        isPutting = true;
        try {
          fillComposerText(hands, text);
        } finally {
          isPutting = false;
        }
        // Whoever writes elsewhere by now goes on there.
        if (document.activeElement !== focused) focused?.focus();
      };
      let looksToWait = 0;
      /** Undoes what the page has done to the field by itself. */
      const restore = () => {
        const isPagesDoing = sameText(held(), '') || sameText(held(), stagedText);
        if (isPagesDoing && looksToWait === 0) put(own || ours);
      };
      const noteWriting = () => {
        own = held();
        ours = '';
      };
      const listen = (event: string, hear: (event: Event) => void) =>
        document.addEventListener(
          event,
          (it) => {
            // What is written in another chat is none of it.
            if (!isSameChat(hands)) following.abort();
            else if (it.isTrusted && !isPutting) hear(it);
          },
          { capture: true, signal: following.signal },
        );
      const giveBack = () => {
        if (isBack) return;
        hands.mayGoOn();
        if (isFilled) noteTyped();
        isBack = true;
        put(own);
        // A letter must not be the first of an emptied field.
        listen('beforeinput', restore);
        listen('input', noteWriting);
        listen('pointerdown', () => (looksToWait = SENDING_LOOKS));
        listen('keydown', (event) => {
          if ((event as KeyboardEvent).key === 'Enter') looksToWait = SENDING_LOOKS;
        });
      };

      async function follow(hasLeft: () => boolean) {
        while (!following.signal.aborted && !isBack) {
          if (hasLeft() || sameText(held(), '')) giveBack();
          else await hands.pause(LOOK_MS);
        }
        const sent = ownMessages.watch('', '');
        try {
          for (; !following.signal.aborted; await hands.pause(LOOK_MS)) {
            if (sent.has(own || ours)) own = ours = '';
            restore();
            looksToWait = Math.max(0, looksToWait - 1);
          }
        } finally {
          following.abort();
          sent.end();
        }
      }

      return {
        fill() {
          if (isFilled) noteTyped();
          isFilled = true;
          return fillComposerText(hands, stagedText);
        },
        // In another chat nothing is touched.
        follow: (hasLeft) => void follow(hasLeft).catch(() => undefined),
        end(kept) {
          try {
            giveBack();
            if (kept && own === '') put((ours = stagedText));
          } catch {
            // Another chat is open.
          }
          void hands.pause(EMPTYING_MS).then(
            () => following.abort(),
            () => following.abort(),
          );
        },
      };
    },
  };
}
