const SHOW_ELEMENT = 1;

/**
 * The elements below the root that match, open shadow roots included: those of the document first, in its order,
 * then those of each shadow root. The root counts too.
 */
export function collectDeepNodes(selector: string, root: Document | Element | ShadowRoot): Element[] {
  const document = root.ownerDocument ?? root;
  const found: Element[] = 'matches' in root && root.matches(selector) ? [root] : [];
  visit(root);
  if ('shadowRoot' in root && root.shadowRoot) visit(root.shadowRoot);
  return found;

  function visit(tree: Document | Element | ShadowRoot) {
    for (const node of tree.querySelectorAll(selector)) found.push(node);
    // Ten times as fast as a list of all elements, and chats have tens of thousands.
    const walker = document.createTreeWalker(tree, SHOW_ELEMENT);
    while (walker.nextNode()) {
      const { shadowRoot } = walker.currentNode as Element;
      if (shadowRoot) visit(shadowRoot);
    }
  }
}
