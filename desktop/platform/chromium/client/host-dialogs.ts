/** Message boxes and questions, in the dark colours of the app, which they may have to stand in for. */
import type { MessageBox } from '../../platform.ts';

const style = `
  dialog.box { box-sizing: border-box; width: min(500px, calc(100vw - 32px)); padding: 24px; border: 1px solid #242c35;
    border-radius: 12px; background: #13181e; color: #e6ebee; font: 14px/1.5 system-ui, sans-serif;
    box-shadow: 0 16px 48px #0009; }
  dialog.box::backdrop { background: #040609a8; }
  dialog.box h1 { margin: 0 0 8px; font-size: 17px; }
  dialog.box p { margin: 0 0 12px; color: #a5b1b9; white-space: pre-line; overflow-wrap: anywhere; }
  dialog.box p.message { color: inherit; }
  dialog.box input { box-sizing: border-box; width: 100%; margin: 0 0 12px; padding: 8px 10px; border: 1px solid #3a4551;
    border-radius: 7px; background: #0c0f14; color: inherit; font: inherit; }
  dialog.box footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
  dialog.box button { padding: 8px 14px; border: 1px solid #3a4551; border-radius: 7px; background: #1c232b;
    color: inherit; font: inherit; cursor: pointer; }
  dialog.box button.primary { border-color: #27717f; background: #27717f; color: #fff; }
  dialog.box :focus-visible { outline: 2px solid #6fc0cf; outline-offset: 2px; }
`;

interface Question extends Omit<MessageBox, 'kind' | 'title'> {
  title?: string;
  /** Shows a text field that starts with this text. */
  text?: string;
}

/**
 * `button` is an index into the question's `buttons`. `text` is empty when there was no field.
 */
interface Reply {
  button: number;
  text: string;
}

/**
 * Shows a modal box in `owner` and resolves once it is answered. A button, Escape and Enter in the
 * text field all go through `reply`, so Escape gives an ordinary answer too, not a rejection.
 */
export function ask(owner: Document, question: Question): Promise<Reply> {
  // Taken from the owner's window, as a document refuses style sheets constructed in another one.
  const sheet = new (owner.defaultView as Window & typeof globalThis).CSSStyleSheet();
  sheet.replaceSync(style);
  owner.adoptedStyleSheets = [...owner.adoptedStyleSheets, sheet];

  const dialog = owner.createElement('dialog');
  dialog.className = 'box';
  // Sets the text through `textContent`, so markup within a message is shown as plain characters.
  const add = <Tag extends keyof HTMLElementTagNameMap>(parent: Element, tag: Tag, text = '') => {
    const element = owner.createElement(tag);
    element.textContent = text;
    parent.append(element);
    return element;
  };
  if (question.title) add(dialog, 'h1', question.title);
  if (question.message) add(dialog, 'p', question.message).className = 'message';
  if (question.detail) add(dialog, 'p', question.detail);
  // Compared with undefined because an empty string still asks for a field, one that starts empty.
  // An empty title, message or detail is left out.
  const field = question.text === undefined ? null : add(dialog, 'input');
  if (field) field.value = question.text ?? '';

  const footer = add(dialog, 'footer');
  return new Promise((resolve) => {
    const reply = (button: number) => {
      // Closing gives the keyboard back to where it was.
      dialog.close();
      // Each call has its own dialog and sheet, and takes away just these. Another box that is
      // open at the same time keeps its style.
      dialog.remove();
      owner.adoptedStyleSheets = owner.adoptedStyleSheets.filter((other) => other !== sheet);
      // The text comes along whichever button was chosen, so the caller has to look at `button`
      // before using it.
      resolve({ button, text: field?.value ?? '' });
    };
    // The place of a label is its answer: with Save, Discard and Cancel, a click on Discard
    // resolves with 1, and Escape with 2 if `cancel` is 2.
    const buttons = question.buttons.map((label, index) => {
      const button = add(footer, 'button', label);
      button.classList.toggle('primary', index === question.primary);
      button.onclick = () => reply(index);
      return button;
    });
    dialog.oncancel = () => reply(question.cancel);
    // The field isn't in a form, so Enter would press no button by itself.
    field?.addEventListener('keydown', ({ key }) => {
      if (key === 'Enter') reply(question.primary);
    });
    owner.body.append(dialog);
    dialog.showModal();
    // Comes after `showModal`, which puts the focus on an element of its own choosing, by default
    // the first that can take it. With a field the user can type at once; otherwise Enter presses
    // the primary button.
    (field ?? buttons[question.primary])?.focus();
  });
}
