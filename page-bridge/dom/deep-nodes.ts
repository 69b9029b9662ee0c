/**
 * The elements below the root that match, open shadow roots included: those of the document first, in its order,
 * then those of each shadow root. The root counts too.
 */
export function collectDeepNodes(selector: string, root: Document | Element | ShadowRoot): Element[] {
  const found: Element[] = 'matches' in root && root.matches(selector) ? [root] : [];
  visit(root);
  if ('shadowRoot' in root && root.shadowRoot) visit(root.shadowRoot);
  return found;

  function visit(tree: ParentNode) {
    for (const node of tree.querySelectorAll(selector)) found.push(node);
    for (const { shadowRoot } of tree.querySelectorAll('*')) if (shadowRoot) visit(shadowRoot);
  }
}
