/** The last two steps: the text, and the button that sends. */
import { toolsIn } from './controls.ts';
import { composerRect, findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import { buttonLabel, GIVES, sameText, SENDS } from './nodes.ts';

/** What stands in the composer. Null without one. */
function composerText(document: Document): string | null {
  const composer = findComposer(document);
  return composer && textInField(composer);
}

export function textInField(field: HTMLElement): string | null {
  if (isContentEditable(field)) return field.innerText;
  return 'value' in field ? (field.value as string) : null;
}

/** Replaces what the composer holds. True when the page then shows exactly the text. */
export function fillComposerText(hands: Hands, text: string): boolean {
  const composer = findComposer(hands.document);
  if (!composer) return false;
  if (isContentEditable(composer)) hands.rewrite(composer, text);
  else if ('value' in composer) hands.setControlledInputValue(composer, text);
  return holdsText(hands.document, text);
}

function holdsText(document: Document, text: string): boolean {
  const held = composerText(document);
  return held !== null && sameText(held, text);
}

const isContentEditable = (node: HTMLElement) =>
  node.isContentEditable || node.getAttribute('contenteditable') === 'true';

/** The one beside the composer: pages have others, such as for tips. */
export function findComposerSendButton(document: Document): HTMLElement | null {
  const field = composerRect(document);
  if (!field) return null;
  const buttons = toolsIn(document, 'button, [role="button"]').filter((node) => {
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

const NOTICING_MS = 900;
const LOOK_MS = 30;

/** Text and Send in one go, so that nobody's letters get in between. `beforeClick` may still stop it. */
export async function sendComposerText(
  hands: Hands,
  text: string,
  { fill, beforeClick }: { fill: () => boolean; beforeClick: () => void },
): Promise<'pressed' | 'text_not_filled' | 'send_button_not_found'> {
  const { document } = hands;
  if (!fill()) return 'text_not_filled';
  for (let looks = NOTICING_MS / LOOK_MS; looks > 0; looks -= 1) {
    if (!holdsText(document, text) && !fill()) return 'text_not_filled';
    const button = findComposerSendButton(document);
    if (button) return hands.forceClick(button, beforeClick) ? 'pressed' : 'send_button_not_found';
    await hands.pause(LOOK_MS);
  }
  return 'send_button_not_found';
}
