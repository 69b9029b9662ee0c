// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import './browser-keys.ts';

// The rows press Ctrl, so their expectations hold where `navigator.platform` doesn't start with
// "Mac"; there the command key is asked for instead, and Ctrl+N would pass through.
test.each([
  ['a new window', true, { key: 'n', ctrlKey: true }],
  ['the deletion of all data', true, { key: 'Delete', ctrlKey: true, shiftKey: true }],
  ['the developer tools', true, { key: 'F12' }],
  ['printing', true, { key: 'p', ctrlKey: true }],
  ['the task manager', true, { key: 'Escape', shiftKey: true }],
  ['closing a menu', false, { key: 'Escape' }],
  ['the element picker', true, { key: 'C', ctrlKey: true, shiftKey: true }],
  ['copying', false, { key: 'c', ctrlKey: true }],
  ['reloading', false, { key: 'r', ctrlKey: true }],
  ['a letter written with AltGr', false, { key: 'o', ctrlKey: true, altKey: true }],
  ['a letter', false, { key: 'n' }],
])('the shortcut for %s is kept out of the app: %s', (_name, keptOut, keys) => {
  // Without `cancelable`, `preventDefault` would have no effect and `defaultPrevented` would stay
  // false for every row.
  const event = new KeyboardEvent('keydown', { ...keys, cancelable: true });
  window.dispatchEvent(event);
  expect(event.defaultPrevented).toBe(keptOut);
});
