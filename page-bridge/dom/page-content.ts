/**
 * Whether an element belongs to what the page scrolls through, such as a chat's messages. People write there, so what
 * stands there is no word of Fansly's own.
 */
export function isScrolledContent(node: Element): boolean {
  const window = node.ownerDocument.defaultView;
  for (
    let place: Element | null = node;
    place && place !== node.ownerDocument.body;
    place = place.parentElement
  ) {
    if (place.matches('[role="alert"]')) return false;
    if (place.matches('[role="log"], [role="feed"], [role="listitem"]')) return true;
    const style = window?.getComputedStyle(place);
    // What is fixed floats above the page, wherever it stands in the document.
    if (style?.position === 'fixed') return false;
    if (place !== node && /auto|scroll/.test(style?.overflowY ?? '')) return true;
  }
  return false;
}
