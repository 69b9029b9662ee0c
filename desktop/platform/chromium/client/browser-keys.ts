/**
 * Keeps the browser's own shortcuts (new window, history, printing, developer tools, deletion of all data …) and its
 * menus out of the app: a creator's session is not for everyone at the desk. Runs in every frame. What a page does with
 * these keys stays as it is. Reloading is left alone: the platform gives it a sense of its own (see ../window.ts).
 */
const onMac = navigator.platform.startsWith('Mac');
const alone = new Set(['F1', 'F12']);
const withCommand = new Set(['n', 't', 'u', 'h', 'j', 'o', 'p', 's', 'd']);
// On macOS a closed window only goes out of sight. Elsewhere a slip of the hand would end the app.
if (!onMac) withCommand.add('w');
/** Together with Shift, or on macOS with Option. Without it these keys copy, write in italics and so on. */
const withBoth = new Set([...withCommand, 'a', 'c', 'i', 'm', 'delete', 'backspace']);

function isBrowserShortcut({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  // With Shift the browser opens its task manager.
  if (alone.has(key) || (key === 'Escape' && shiftKey)) return true;
  // Elsewhere Ctrl with Alt writes letters of its own.
  if (onMac ? !metaKey : !ctrlKey || altKey) return false;
  return (shiftKey || altKey ? withBoth : withCommand).has(key.toLowerCase());
}

addEventListener(
  'keydown',
  (event) => {
    if (isBrowserShortcut(event)) event.preventDefault();
  },
  { capture: true },
);

// The browser's menu can inspect the page. Editing has a menu of its own (edit-requests.ts).
addEventListener('contextmenu', (event) => event.preventDefault(), { capture: true });
