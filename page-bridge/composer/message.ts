/** The last two steps: the text, and the button that sends. */
import { composerRect, findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import { buttonLabel, controlsIn, GIVES, sameText, SENDS } from './nodes.ts';

/** Replaces what the composer holds. True when the page then shows exactly the text. */
export function fillComposerText(hands: Hands, text: string): boolean {
  const composer = findComposer(hands.document);
  if (!composer) return false;
  if (isContentEditable(composer)) {
    hands.rewrite(composer, text);
    return sameText(composer.innerText, text);
  }
  if (!('value' in composer)) return false;
  hands.setControlledInputValue(composer, text);
  return sameText(composer.value as string, text);
}

const isContentEditable = (node: HTMLElement) =>
  node.isContentEditable || node.getAttribute('contenteditable') === 'true';

/** The one beside the composer: pages have others, such as for tips. */
export function findComposerSendButton(document: Document): HTMLElement | null {
  const field = composerRect(document);
  if (!field) return null;
  const buttons = controlsIn(document, 'button, [role="button"]').filter((node) => {
    const { top, bottom } = node.getBoundingClientRect();
    return bottom >= field.top - 140 && top <= field.bottom + 100 && isSendButton(node);
  });
  return buttons.find((button) => /^(send|skicka|senden)$/.test(buttonLabel(button))) ?? buttons[0] ?? null;
}

function isSendButton(node: HTMLElement) {
  if (node.matches(':disabled, [aria-disabled="true"]')) return false;
  const label = buttonLabel(node);
  return (
    (SENDS.test(label) || /submit message|post message/.test(label)) &&
    !GIVES.test(label) &&
    !/script|emoji|media|attach|gallery|vault|preview/.test(label)
  );
}

/** Waits a moment for the page to have noticed the text. */
export async function clickComposerSendButton(hands: Hands, beforeClick: () => void): Promise<boolean> {
  if (!(await hands.see(() => findComposerSendButton(hands.document) !== null, 900))) return false;
  return hands.forceClick(findComposerSendButton(hands.document), beforeClick);
}
