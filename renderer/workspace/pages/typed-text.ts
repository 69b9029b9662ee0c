/** Runs in a Fansly page: what stands in its message field, wherever that is. */
export function typedText(): string {
  const roots: (Document | ShadowRoot)[] = [document];
  for (const root of roots) {
    for (const node of root.querySelectorAll<HTMLElement>('*')) {
      if (node.shadowRoot) roots.push(node.shadowRoot);
      const isField = node instanceof HTMLTextAreaElement;
      const text = isField ? node.value : node.isContentEditable ? node.innerText : '';
      if (text.trim() && node.checkVisibility()) return text;
    }
  }
  return '';
}
