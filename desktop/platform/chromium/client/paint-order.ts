/** Which of two elements of a document is painted above the other, by the rules of stacking contexts. */

/** A step of an element's way through the nested stacking contexts. */
interface Layer {
  element: Element;
  zIndex: number;
}

export function isPaintedAbove(element: Element, other: Element): boolean {
  const [mine, theirs] = [layersOf(element), layersOf(other)];
  const depth = mine.findIndex((layer, index) => layer.element !== theirs[index]?.element);
  const [layer, otherLayer] = [mine[depth], theirs[depth]];
  if (!layer || !otherLayer) return mine.length > theirs.length;
  if (layer.zIndex !== otherLayer.zIndex) return layer.zIndex > otherLayer.zIndex;
  return (otherLayer.element.compareDocumentPosition(layer.element) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
}

/** The stacking contexts around an element, outermost first, and the element itself. */
function layersOf(element: Element): Layer[] {
  const layers: Layer[] = [];
  for (let current: Element | null = element; current; current = current.parentElement) {
    const style = getComputedStyle(current);
    const onTop = isInTopLayer(current);
    if (current === element || onTop || opensStackingContext(current, style)) {
      layers.unshift({ element: current, zIndex: onTop ? Infinity : Number(style.zIndex) || 0 });
    }
    // The top layer lies above the whole document, whatever surrounds its elements there.
    if (onTop) break;
  }
  return layers;
}

/** Open modal dialogs, popovers and full-screen elements. */
export const isInTopLayer = (element: Element) => element.matches(':modal, :popover-open, :fullscreen');

function opensStackingContext(element: Element, style: CSSStyleDeclaration): boolean {
  if (style.position === 'fixed' || style.position === 'sticky') return true;
  if (style.zIndex !== 'auto') {
    if (style.position !== 'static') return true;
    const parent = element.parentElement && getComputedStyle(element.parentElement).display;
    if (parent && /flex|grid/.test(parent)) return true;
  }
  return (
    Number(style.opacity) < 1 ||
    style.isolation === 'isolate' ||
    style.mixBlendMode !== 'normal' ||
    [
      style.transform,
      style.translate,
      style.scale,
      style.rotate,
      style.filter,
      style.backdropFilter,
      style.perspective,
      style.clipPath,
      style.maskImage,
    ].some((value) => value && value !== 'none') ||
    /transform|opacity|filter|perspective|z-index/.test(style.willChange) ||
    /paint|layout|strict|content/.test(style.contain)
  );
}
