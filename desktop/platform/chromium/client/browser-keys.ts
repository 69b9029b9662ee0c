/**
 * Keeps the browser's own shortcuts (new window, history, page source, developer tools, deletion of all data …) out of
 * the app. Runs in every frame. What a page does with these keys stays as it is. Reload and close are left alone: the
 * platform gives them a sense of its own.
 */
const alone = new Set(['F1', 'F12']);
const withCommand = new Set(['n', 't', 'u', 'h', 'j', 'o', 's', 'd']);
/** Together with Shift, or on macOS with Option. Without it these keys copy, write in italics and so on. */
const withBoth = new Set([...withCommand, 'a', 'c', 'i', 'm', 'delete', 'backspace']);
const onMac = navigator.platform.startsWith('Mac');

function isBrowserShortcut({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (alone.has(key)) return true;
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
