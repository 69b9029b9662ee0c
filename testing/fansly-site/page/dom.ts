/** Small helpers to build the site's pages. Nothing in them has an id or a class that code could cling to. */

type Child = Node | string | null | undefined | false;

interface Properties {
  style?: Partial<CSSStyleDeclaration>;
  on?: Record<string, (event: any) => void>;
  [attribute: string]: string | number | boolean | undefined | object;
}

/**
 * What is left once `style` and `on` are taken out. The index signature above must also admit
 * those two, hence its wider `object`.
 */
type Attribute = string | number | boolean | undefined;

/**
 * Builds one element with its styles, listeners and children. An attribute that is false or
 * undefined is left out, and true becomes an empty one, as in `disabled=""`.
 */
export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  { style, on, ...attributes }: Properties = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  Object.assign(element.style, style);
  for (const [name, listener] of Object.entries(on ?? {})) element.addEventListener(name, listener);
  for (const [name, value] of Object.entries(attributes as Record<string, Attribute>)) {
    if (value !== undefined && value !== false)
      element.setAttribute(name, value === true ? '' : String(value));
  }
  // Drops false, null and empty strings, so callers can write `condition && element`. The text
  // `'0'` stays.
  element.append(...children.filter((child): child is Node | string => Boolean(child)));
  return element;
}

export const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/**
 * 123456 becomes `$1,234.56`.
 */
export const dollars = (cents: number): string =>
  `$${(cents / 100).toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;

const svg = 'http://www.w3.org/2000/svg';

/** A drawing without any text, as the site has on most of its buttons. */
export function icon(path: string): SVGSVGElement {
  // SVG elements need their namespace; `createElement` would make unknown HTML elements that draw
  // nothing.
  const drawing = document.createElementNS(svg, 'svg');
  drawing.setAttribute('viewBox', '0 0 24 24');
  drawing.setAttribute('width', '20');
  drawing.setAttribute('height', '20');
  const line = document.createElementNS(svg, 'path');
  line.setAttribute('d', path);
  line.setAttribute('fill', 'none');
  line.setAttribute('stroke', 'currentColor');
  line.setAttribute('stroke-width', '2');
  drawing.append(line);
  return drawing;
}
