import type { Survey } from './survey.ts';

/** The page's text as a person sees it, without the entries of long lists that are off the screen. */
export function renderedText({ body }: Document, { longLists }: Survey): string {
  if (!body) return '';
  const entriesOf = new Map(longLists.map(({ list, entries }) => [list, entries]));
  /** The long lists and everything around them. The text of what stands beside comes in one piece. */
  const parted = new Set<Element>();
  for (const { list } of longLists) {
    for (let node: Element | null = list; node && !parted.has(node); node = node.parentElement)
      parted.add(node);
  }
  return textOf(body);

  function textOf(node: Element): string {
    if (!parted.has(node)) return (node as HTMLElement).innerText || node.textContent;
    const parts: (Node | Element)[] = [...(entriesOf.get(node) ?? node.childNodes)];
    return parts
      .map((part) => {
        if (!(part instanceof Element)) return part.nodeType === Node.TEXT_NODE ? part.nodeValue : '';
        // Alone, a hidden element would tell its text.
        return part.checkVisibility() ? textOf(part) : '';
      })
      .filter((text) => text?.trim())
      .join('\n');
  }
}
