/** The controls around the composer, found by where they lie and what they say. */
import { viewportOf } from '../dom/boxes.ts';
import { saidBeside } from './conversation.ts';
import { OTHER_TOOLS, findComposer } from './finder.ts';
import { CLICKABLE, buttonLabel, controlsIn, inReadingOrder, innermost, leadsAway } from './nodes.ts';

/** The controls on screen, without those that belong to what was said in the chat. */
export function toolsIn(root: Document | Element, selector: string): HTMLElement[] {
  // ownerDocument is null on a document, so the root then stands for itself. Without a composer
  // there is no chat to tell apart, and all the controls stay.
  const isSaid = saidBeside(findComposer(root.ownerDocument ?? root));
  return controlsIn(root, selector).filter((node) => !isSaid(node));
}

const ICON = 'svg, img, i, [class*="icon" i]';

/**
 * A button need only reach into the band around the field. With the field from 700 to 750 and its
 * left edge at 300, it may end at 560 or lower, start at 850 or higher up, and must have its left
 * edge at 180 or beyond. Without a composer there are none.
 */
export function findComposerToolbarButtons(document: Document): HTMLElement[] {
  const field = findComposer(document)?.getBoundingClientRect();
  if (!field) return [];
  const buttons = toolsIn(document, `${CLICKABLE}, [class*="clickable"]`).filter((node) => {
    const { top, bottom, left, right } = node.getBoundingClientRect();
    return (
      bottom >= field.top - 140 &&
      top <= field.bottom + 100 &&
      left >= field.left - 120 &&
      right <= viewportOf(document).width
    );
  });
  return inReadingOrder(buttons, 20);
}

export function findBottomComposerControls(document: Document): HTMLElement[] {
  const { height } = viewportOf(document);
  const field = findComposer(document)?.getBoundingClientRect();
  // Without a composer the lower 38 percent of the screen is searched: from 620 on when it is 1000
  // high.
  const from = field ? Math.max(0, field.top - 120) : 0.62 * height;
  const to = field ? Math.min(height, field.bottom + 80) : height;
  const controls = toolsIn(document, `${CLICKABLE}, label, [class*="clickable"]`).filter((node) => {
    const { top, bottom } = node.getBoundingClientRect();
    // Unlike in the toolbar search, a control must lie wholly inside the band, with 8 pixels of
    // grace at the bottom.
    return top >= from && bottom <= to + 8;
  });
  return inReadingOrder(controls, 18);
}

/** Whether a control of the toolbar may be the one for media. */
export function isComposerIconButton(button: Element): boolean {
  // The refusals come first and win: "send media" is no media control although it says media. A
  // label that fits neither list leaves the decision to an icon inside.
  const label = buttonLabel(button);
  if (/send|skicka|emoji|script|gif|tip|dricks|schedule|mass|broadcast|note|close|cancel/.test(label))
    return false;
  if (/upload|attach|media|image|photo|video|gallery|vault|add|preview/.test(label)) return true;
  return button.querySelector(ICON) !== null;
}

/** The compact icons left of the composer, which often say nothing about themselves. */
export function composerIconButtons(document: Document): HTMLElement[] {
  const field = findComposer(document)?.getBoundingClientRect();
  if (!field) return [];
  // The selector takes in bare div, span and svg nodes, so place, size and a clickable look have
  // to sort them out. With the field's left edge at 300, an icon must lie between 40 and 340.
  const icons = toolsIn(document, `${CLICKABLE}, div, span, i, svg`).filter((node) => {
    const { top, bottom, left, right, width, height } = node.getBoundingClientRect();
    const near = top >= field.top - 80 && bottom <= field.bottom + 50;
    const beside = right <= field.left + 40 && left >= field.left - 260;
    const compact = width >= 14 && width <= 88 && height >= 14 && height <= 88;
    return (
      near &&
      beside &&
      compact &&
      !OTHER_TOOLS.test(buttonLabel(node)) &&
      looksClickable(node) &&
      !leadsAway(node)
    );
  });
  // A button and the svg inside it can both pass. Only the outer one is kept, so that one control
  // isn't listed twice.
  const outermost = icons.filter((icon) => !icons.some((other) => other !== icon && other.contains(icon)));
  return outermost.sort(
    (one, other) => one.getBoundingClientRect().left - other.getBoundingClientRect().left,
  );
}

/**
 * One sign is enough. The icon is sought only inside the node, so a bare svg needs the pointer
 * cursor, which it inherits from a button around it.
 */
const looksClickable = (node: Element) =>
  node.matches('button, [role="button"]') ||
  node.ownerDocument.defaultView?.getComputedStyle(node).cursor === 'pointer' ||
  node.querySelector(ICON) !== null;

/** The first control on screen whose label fits. */
export const findOverlayButton = (
  document: Document,
  matcher: (label: string, node: HTMLElement) => boolean,
): HTMLElement | undefined =>
  innermost(
    toolsIn(document, `${CLICKABLE}, label, [role="switch"]`).filter((node) =>
      matcher(buttonLabel(node), node),
    ),
  )[0];
