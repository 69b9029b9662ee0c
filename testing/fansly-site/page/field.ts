/** The message field in its three kinds. What it holds counts only as far as the page heard of it by events. */
import type { Look } from '../creator.ts';
import { h } from './dom.ts';

export interface Field {
  element: HTMLElement;
  text: string;
  clear(): void;
}

const box: Partial<CSSStyleDeclaration> = {
  flex: '1',
  minWidth: '120px',
  height: '44px',
  boxSizing: 'border-box',
  border: '1px solid #aaa',
  padding: '10px',
  font: 'inherit',
  overflow: 'auto',
};

export function messageField(kind: Look['composer'], placeholder: string, onChange: () => void): Field {
  // Uses `field` before its declaration, which works because it runs on later events and on
  // `clear`, not while the field is built.
  const heard = (text: string) => {
    field.text = text;
    onChange();
  };
  const field: Field = { text: '', ...(kind === 'editable' ? editable() : area()) };
  return field;

  function area() {
    const on = { input: () => heard(input.value) };
    const input = h('textarea', { placeholder, on, style: { ...box, width: '100%', resize: 'none' } });
    // Setting `value` from code fires no input event, so the empty text has to be reported by
    // hand.
    const clear = () => ((input.value = ''), heard(''));
    if (kind === 'textarea') return { element: input, clear };
    const host = h('div', { style: { flex: '1', height: '44px' } });
    // In a shadow root the textarea is not found by `document.querySelector`. Key presses still
    // cross the boundary, so a listener on the host hears them.
    host.attachShadow({ mode: 'open' }).append(input);
    return { element: host, clear };
  }

  function editable() {
    // `innerText` keeps the line breaks between the editor's blocks, which `textContent` would
    // lose.
    const on = { input: () => heard(element.innerText) };
    const element = h('div', {
      contenteditable: 'true',
      'aria-label': placeholder,
      placeholder,
      on,
      style: box,
    });
    return { element, clear: () => (element.replaceChildren(), heard('')) };
  }
}
