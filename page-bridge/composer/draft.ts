/**
 * What the chatter has half written in the message field. A staging needs the field for its own text, and gives it back
 * afterwards as it was.
 */
import { composerText, fillComposerText } from './message.ts';
import type { Hands } from './hands.ts';
import { sameText } from './nodes.ts';

export interface Draft {
  /**
   * Puts it back once the page is done with the staged text. What has been written since stays as it is. A staged text
   * that is `kept` stands in the field where there is no draft.
   */
  giveBack(hands: Hands, kept: boolean): Promise<void>;
}

export interface Drafts {
  /** Just before the staged text takes its place. */
  take(document: Document, stagedText: string): Draft;
}

/** The page empties the field when Fansly has answered. A text that was refused it may leave there. */
const EMPTYING_MS = 1_500;
const REFUSED_MS = 300;

export function createDrafts(): Drafts {
  /** A text of ours that was left in the field is nobody's draft. */
  let ours = '';

  return {
    take(document, stagedText) {
      const held = composerText(document) ?? '';
      const draft = sameText(held, ours) || sameText(held, stagedText) ? '' : held;
      /** What was typed behind the staged text while that was on its way. */
      let typedOn = '';
      const typing = new AbortController();
      const follow = () => {
        const now = composerText(document) ?? '';
        if (stagedText && now.startsWith(stagedText)) typedOn = now.slice(stagedText.length);
      };
      document.addEventListener('input', follow, { capture: true, signal: typing.signal });

      return {
        async giveBack(hands, kept) {
          const isStaged = () => sameText(composerText(document) ?? '', stagedText + typedOn);
          const isEmpty = () => sameText(composerText(document) ?? '', '');
          await hands.see(isEmpty, kept ? REFUSED_MS : EMPTYING_MS);
          typing.abort();
          if (!isStaged() && !isEmpty()) return;
          const own = draft + typedOn;
          ours = own === '' && kept ? stagedText : '';
          const text = own || ours;
          if (!sameText(composerText(document) ?? '', text)) fillComposerText(hands, text);
        },
      };
    },
  };
}
