export interface Colour {
  r: number;
  g: number;
  b: number;
  a: number;
}

/** The first rgb or rgba colour in a style's value. */
export function cssColorParts(value: string): Colour | null {
  const parts = /rgba?\(([^)]*)\)/i
    .exec(value)?.[1]
    ?.match(/[\d.]+/g)
    ?.map(Number);
  if (!parts || parts.length < 3) return null;
  const [r = 0, g = 0, b = 0, a = 1] = parts;
  return { r, g, b, a };
}

/** The text that the page's style puts before and after the element. */
export function pseudoContent(node: Element): string {
  const window = node.ownerDocument.defaultView;
  return ['::before', '::after']
    .map((pseudo) => window?.getComputedStyle(node, pseudo).content ?? '')
    .filter((content) => content !== '' && content !== 'none' && content !== 'normal')
    .map((content) => content.replace(/^["']|["']$/g, ''))
    .join(' ');
}
