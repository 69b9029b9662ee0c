/**
 * What the chatter has half written in the message field. A staging needs the field for its own text, and gives it back
 * as it was.
 */
import { findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import { fillComposerText, textInField } from './message.ts';
import { sameText } from './nodes.ts';

export interface Draft {
  /** Once Send was pressed: puts the draft back as soon as the page has emptied the field. */
  followField(hands: Hands): void;
  /**
   * Ends it. What has been written since stays as it is. A staged text that is `kept` stands in the field where there is
   * no draft.
   */
  giveBack(hands: Hands, kept: boolean): Promise<void>;
}

export interface Drafts {
  /** Just before the staged text takes its place. */
  take(document: Document, stagedText: string): Draft;
}

/** The page empties the field at the press, or when Fansly has answered. A text that was refused it may leave there. */
const EMPTYING_MS = 1_500;
const REFUSED_MS = 300;
const AGAIN_MS = 90;
const LOOK_MS = 30;

export function createDrafts(): Drafts {
  /** A text of ours that was left in the field is nobody's draft. */
  let ours = '';

  return {
    take(document, stagedText) {
      let field = findComposer(document);
      const held = () => {
        if (!field?.isConnected) field = findComposer(document);
        return (field && textInField(field)) ?? '';
      };
      const isEmpty = () => sameText(held(), '');
      const atFirst = held();
      const draft = sameText(atFirst, ours) || sameText(atFirst, stagedText) ? '' : atFirst;
      /** What was typed behind the staged text while that was on its way. */
      let typedOn = '';
      let isBack = false;
      /** Whether the user has done anything since. */
      let isTouched = false;
      const following = new AbortController();
      const noteTyping = () => {
        const now = held();
        if (stagedText && now.startsWith(stagedText)) typedOn = now.slice(stagedText.length);
      };
      const listening = { capture: true, signal: following.signal };
      document.addEventListener('input', noteTyping, listening);
      for (const event of ['keydown', 'pointerdown'])
        document.addEventListener(event, ({ isTrusted }) => (isTouched ||= isTrusted), listening);

      const putBack = (hands: Hands, text: string) => {
        isBack = true;
        isTouched = false;
        if (sameText(held(), text)) return;
        const focused = document.activeElement as HTMLElement | null;
        fillComposerText(hands, text);
        // Whoever writes elsewhere by now goes on there.
        if (document.activeElement !== focused) focused?.focus();
      };
      async function follow(hands: Hands) {
        while (!isBack && !following.signal.aborted) {
          if (isEmpty() && draft + typedOn) putBack(hands, draft + typedOn);
          else await hands.pause(LOOK_MS);
        }
      }

      return {
        // In another chat nothing is touched.
        followField: (hands) => void follow(hands).catch(() => undefined),
        async giveBack(hands, kept) {
          const isEmptied = () => isBack || isEmpty();
          await hands.see(isEmptied, kept ? REFUSED_MS : EMPTYING_MS, LOOK_MS);
          // Some pages empty the field at the press, and once more with the answer.
          if (isBack) isBack = !(await hands.see(isEmpty, AGAIN_MS, LOOK_MS)) || isTouched;
          following.abort();
          ours = '';
          if (isBack || !(isEmpty() || sameText(held(), stagedText + typedOn))) return;
          const own = draft + typedOn;
          if (kept && !own) ours = stagedText;
          putBack(hands, own || ours);
        },
      };
    },
  };
}
