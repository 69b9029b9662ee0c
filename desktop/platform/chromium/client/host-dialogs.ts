/** Message boxes, and the questions that pages ask with `alert`, `confirm` and `prompt`. */
import type { MessageBox } from '../../platform.ts';

const style = `
  dialog.box { box-sizing: border-box; width: min(500px, calc(100vw - 32px)); padding: 24px; border: 1px solid #2a3140;
    border-radius: 14px; background: #161b24; color: #e8ebf2; font: 14px/1.5 system-ui, sans-serif;
    box-shadow: 0 24px 64px #000a; }
  dialog.box::backdrop { background: #0009; }
  dialog.box h1 { margin: 0 0 8px; font-size: 17px; }
  dialog.box p { margin: 0 0 12px; color: #aab2c2; white-space: pre-line; overflow-wrap: anywhere; }
  dialog.box p.message { color: inherit; }
  dialog.box input { box-sizing: border-box; width: 100%; margin: 0 0 12px; padding: 8px 10px; border: 1px solid #3a4356;
    border-radius: 8px; background: #0f131a; color: inherit; font: inherit; }
  dialog.box footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
  dialog.box button { padding: 8px 14px; border: 1px solid #3a4356; border-radius: 8px; background: #222937;
    color: inherit; font: inherit; cursor: pointer; }
  dialog.box button.primary { border-color: #6d5bf0; background: #6d5bf0; color: #fff; }
  dialog.box :focus-visible { outline: 2px solid #a99dff; outline-offset: 2px; }
`;

interface Question extends Omit<MessageBox, 'kind' | 'title'> {
  title?: string;
  /** Shows a text field that starts with this text. */
  text?: string;
}

interface Reply {
  button: number;
  text: string;
}

export function ask(owner: Document, question: Question): Promise<Reply> {
  const sheet = new (owner.defaultView as Window & typeof globalThis).CSSStyleSheet();
  sheet.replaceSync(style);
  owner.adoptedStyleSheets = [...owner.adoptedStyleSheets, sheet];

  const dialog = owner.createElement('dialog');
  dialog.className = 'box';
  const add = <Tag extends keyof HTMLElementTagNameMap>(parent: Element, tag: Tag, text = '') => {
    const element = owner.createElement(tag);
    element.textContent = text;
    parent.append(element);
    return element;
  };
  if (question.title) add(dialog, 'h1', question.title);
  if (question.message) add(dialog, 'p', question.message).className = 'message';
  if (question.detail) add(dialog, 'p', question.detail);
  const field = question.text === undefined ? null : add(dialog, 'input');
  if (field) field.value = question.text ?? '';

  const footer = add(dialog, 'footer');
  return new Promise((resolve) => {
    const reply = (button: number) => {
      // Closing gives the keyboard back to where it was.
      dialog.close();
      dialog.remove();
      owner.adoptedStyleSheets = owner.adoptedStyleSheets.filter((other) => other !== sheet);
      resolve({ button, text: field?.value ?? '' });
    };
    const buttons = question.buttons.map((label, index) => {
      const button = add(footer, 'button', label);
      button.classList.toggle('primary', index === question.primary);
      button.onclick = () => reply(index);
      return button;
    });
    dialog.oncancel = () => reply(question.cancel);
    field?.addEventListener('keydown', ({ key }) => {
      if (key === 'Enter') reply(question.primary);
    });
    owner.body.append(dialog);
    dialog.showModal();
    (field ?? buttons[question.primary])?.focus();
  });
}
