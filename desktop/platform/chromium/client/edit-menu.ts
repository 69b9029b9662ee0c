/** The one menu of a right-click. The browser's own would offer to inspect the page. */
import type { ControlledFrame } from './controlled-frame.ts';
import type { EditCommand, EditRequest } from './host-protocol.ts';

const labels: Record<EditCommand, string> = { cut: 'Cut', copy: 'Copy', paste: 'Paste' };

const style = `
  dialog.menu { position: fixed; margin: 0; padding: 5px; border: 1px solid #3a4551; border-radius: 7px;
    background: #13181e; box-shadow: 0 12px 36px #0009; }
  dialog.menu::backdrop { background: none; }
  dialog.menu button { display: block; width: 100%; min-width: 120px; padding: 6px 12px; border: 0; border-radius: 5px;
    background: none; color: #e6ebee; font: 13px system-ui, sans-serif; text-align: start; }
  dialog.menu button:is(:hover, :focus) { outline: none; background: #1c232b; }
`;

/**
 * Only reports the choice: the promise gives the chosen command, or null when the menu is left,
 * and carrying it out is up to the caller.
 */
export function showEditMenu(frame: ControlledFrame, request: EditRequest): Promise<EditCommand | null> {
  const owner = frame.ownerDocument;
  // The frame may sit in a pop-up. A document adopts only style sheets constructed in its own
  // window, so the constructor is taken from there.
  const view = owner.defaultView as Window & typeof globalThis;
  const sheet = new view.CSSStyleSheet();
  sheet.replaceSync(style);
  owner.adoptedStyleSheets = [...owner.adoptedStyleSheets, sheet];
  const menu = owner.createElement('dialog');
  menu.className = 'menu';
  menu.setAttribute('role', 'menu');

  return new Promise((resolve) => {
    // Every way out ends here, so the menu and its style sheet are gone before the caller goes on.
    const choose = (command: EditCommand | null) => {
      menu.remove();
      owner.adoptedStyleSheets = owner.adoptedStyleSheets.filter((other) => other !== sheet);
      resolve(command);
    };
    const leave = () => choose(null);
    for (const command of request.commands) {
      const item = owner.createElement('button');
      item.textContent = labels[command];
      item.setAttribute('role', 'menuitem');
      item.onclick = () => choose(command);
      menu.append(item);
    }
    menu.oncancel = leave;
    // A press on the backdrop has the dialog itself as its target, while a press on an item has
    // the button.
    menu.onpointerdown = ({ target }) => {
      if (target === menu) leave();
    };
    menu.onkeydown = ({ key }) => {
      const items = [...menu.querySelectorAll('button')];
      // Going up is a step of one less than the count, which the remainder turns into one back:
      // with three items, from index 0, (0 + 2) % 3 is 2, the last. Other keys give undefined and
      // do nothing.
      const step = { ArrowDown: 1, ArrowUp: items.length - 1 }[key];
      if (step)
        items[(items.indexOf(owner.activeElement as HTMLButtonElement) + step) % items.length]?.focus();
    };
    owner.body.append(menu);
    menu.showModal();

    // Measured only after `showModal`, since a closed dialog has no size.
    const page = frame.getBoundingClientRect();
    const { width, height } = menu.getBoundingClientRect();
    const left = page.left + request.x * page.width;
    const top = page.top + request.y * page.height;
    // Keeps the menu inside the window: at 950 in a window 1000 wide, a menu of 130 moves to 870.
    // The outer `Math.max` wins when the menu is larger than the window, so its start stays in
    // view.
    menu.style.left = `${Math.max(0, Math.min(left, view.innerWidth - width))}px`;
    menu.style.top = `${Math.max(0, Math.min(top, view.innerHeight - height))}px`;
  });
}
