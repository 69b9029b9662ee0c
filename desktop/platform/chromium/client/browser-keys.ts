/**
 * Keeps the browser's own shortcuts (new window, history, page source …) out of the app. Runs in every frame. What a
 * page does with these keys stays as it is. Reload and close are left alone: the platform gives them a sense of its own.
 */
const letters = new Set(['n', 't', 'u', 'h', 'j', 'o', 's', 'd']);
const onMac = navigator.platform.startsWith('Mac');

addEventListener(
  'keydown',
  (event) => {
    const command = onMac ? event.metaKey : event.ctrlKey;
    if (command && !event.altKey && letters.has(event.key.toLowerCase())) event.preventDefault();
  },
  { capture: true },
);
