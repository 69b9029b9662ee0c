/*
 * Makes a clickable element that is a real button or, if the site's look says so, a focusable
 * `div`, on which Enter and Space cause no click.
 */
import { h } from './dom.ts';
import { site } from './site.ts';

/** A button, or an element that merely acts as one. */
export function control(
  label: string | Node,
  onClick: (event: MouseEvent) => void,
  style: Partial<CSSStyleDeclaration> = {},
  attributes: Record<string, string> = {},
): HTMLElement {
  const real = site.state.look.controls === 'button';
  return h(
    real ? 'button' : 'div',
    {
      ...(real ? { type: 'button' } : { tabindex: '0' }),
      ...attributes,
      style: { cursor: 'pointer', ...style },
      on: { click: onClick },
    },
    label,
  );
}
