/**
 * Finds what the app page shows above an embedded page: menus, dialogs, panels, hints. No part of the page has to
 * announce itself. An element can only be painted above another positioned one if it is positioned itself, or lies in
 * one that is; so the positioned elements are kept in a list, and only those that touch the embedded page's box are
 * looked at closely.
 */
import { isInTopLayer, isPaintedAbove } from './paint-order.ts';
import { intersection, isEmpty, type Box } from './rectangles.ts';

/** A shadow belongs to a menu's look. More than this is rather a glow. */
const MAX_SHADOW = 24;

export class Overlays {
  #positioned: Element[] | null = null;

  /** The document has changed. */
  invalidate() {
    this.#positioned = null;
  }

  /** The boxes within `area` that belong to the app page and not to the page embedded in `owner`. */
  above(owner: Element, area: Box): Box[] {
    this.#positioned ??= findPositioned();
    const boxes: Box[] = [];
    for (const element of this.#positioned) {
      if (!touches(element, area) && !element.matches(':modal')) continue;
      if (element.contains(owner) || owner.contains(element)) continue;
      if (!element.checkVisibility({ visibilityProperty: true, opacityProperty: true })) continue;
      if (!isPaintedAbove(element, owner)) continue;
      // Its backdrop covers the whole window and takes every click.
      if (element.matches(':modal')) return [area];
      collect(element, area, boxes);
    }
    return boxes;
  }
}

function findPositioned(): Element[] {
  return [...document.body.querySelectorAll('*')].filter((element) => {
    const { position, display } = getComputedStyle(element);
    return display !== 'none' && (position !== 'static' || isInTopLayer(element));
  });
}

const touches = (element: Element, area: Box) =>
  !isEmpty(intersection(element.getBoundingClientRect(), area));

/**
 * An element counts with its box when it can be seen or clicked. One that is neither, such as a frame around the
 * notices in a corner, counts with those of its children that are.
 */
function collect(element: Element, area: Box, boxes: Box[]) {
  const style = getComputedStyle(element);
  if (style.pointerEvents !== 'none' || isPainted(element, style)) {
    const box = intersection(visibleBox(element, shadowOf(style)), area);
    if (!isEmpty(box)) boxes.push(box);
    return;
  }
  for (const child of element.children) {
    if (getComputedStyle(child).position === 'static') collect(child, area, boxes);
  }
}

function isPainted(element: Element, style: CSSStyleDeclaration): boolean {
  return (
    !/^rgba\(.*, 0\)$|^transparent$/.test(style.backgroundColor) ||
    style.backgroundImage !== 'none' ||
    style.boxShadow !== 'none' ||
    style.backdropFilter !== 'none' ||
    parseFloat(style.borderTopWidth) + parseFloat(style.borderBottomWidth) > 0 ||
    element.matches('img, svg, canvas, video, picture, input, textarea, select, button') ||
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.nodeValue?.trim())
  );
}

/** How far the element's shadow reaches out. */
function shadowOf({ boxShadow }: CSSStyleDeclaration): number {
  const shadows = boxShadow.match(/(-?[\d.]+px ?){4}/g) ?? [];
  const reaches = shadows.map((shadow) => {
    const [x = 0, y = 0, blur = 0, spread = 0] = shadow.split(' ').map(parseFloat);
    return Math.max(Math.abs(x), Math.abs(y)) + blur + spread;
  });
  return Math.min(MAX_SHADOW, Math.max(0, ...reaches));
}

/** The part of an element's box that its scrolling and clipping ancestors let through. */
export function visibleBox(element: Element, margin = 0): Box {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  let box: Box = { left: left - margin, top: top - margin, right: right + margin, bottom: bottom + margin };
  let { position } = getComputedStyle(element);
  for (
    let parent = element.parentElement;
    parent && parent !== document.body;
    parent = parent.parentElement
  ) {
    if (position === 'fixed') break;
    const style = getComputedStyle(parent);
    // An absolute element escapes the ancestors between it and the one that it is placed by.
    if (position === 'absolute' && style.position === 'static') continue;
    if (style.overflowX !== 'visible' || style.overflowY !== 'visible') {
      box = intersection(box, parent.getBoundingClientRect());
    }
    ({ position } = style);
  }
  return box;
}
