/** The last two steps: the text, and the button that sends. */
import { findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import { buttonLabel, controlsIn, selfAndParents } from './nodes.ts';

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

/** Editors keep line breaks and blanks in their own ways. */
const sameText = (one: string, other: string) => one.replace(/\s/g, '') === other.replace(/\s/g, '');

/** The one that belongs to the composer: pages have others, such as for tips. */
export function findComposerSendButton(document: Document): HTMLElement | null {
  const composer = findComposer(document);
  const surroundings = composer ? selfAndParents(composer) : [document.body];
  for (const group of surroundings) {
    const buttons = controlsIn(group, 'button, [role="button"]').filter(isSendButton);
    const exact = buttons.find((button) => buttonLabel(button) === 'send');
    if (exact ?? buttons[0]) return exact ?? buttons[0]!;
  }
  return null;
}

function isSendButton(node: HTMLElement) {
  if (node.matches(':disabled, [aria-disabled="true"]')) return false;
  const label = buttonLabel(node);
  return (
    /\bsend\b|submit message|post message/.test(label) &&
    !/script|emoji|media|attach|gallery|vault|preview|\btip\b|\bgift\b/.test(label)
  );
}

/** Waits a moment for the page to have noticed the text. */
export async function clickComposerSendButton(hands: Hands, beforeClick: () => void): Promise<boolean> {
  if (!(await hands.see(() => findComposerSendButton(hands.document) !== null, 900))) return false;
  return hands.forceClick(findComposerSendButton(hands.document), beforeClick);
}
