/*
 * Shows a text as an alert at a fixed spot near the top right of the window and removes it after
 * five seconds, independently of other toasts.
 */
import { h } from './dom.ts';

export function showToast(text: string): void {
  const toast = h(
    'div',
    {
      role: 'alert',
      style: {
        position: 'fixed',
        right: '20px',
        top: '70px',
        padding: '12px 18px',
        background: '#223',
        color: '#fff',
        borderRadius: '8px',
        zIndex: '50',
      },
    },
    text,
  );
  document.body.append(toast);
  setTimeout(() => toast.remove(), 5_000);
}
