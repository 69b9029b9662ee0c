import { useEffect } from 'react';
import { createPortal } from 'react-dom';
import { useTexts } from '../texts/texts.tsx';
import { useModalFocusTrap } from '../ui/use-modal-focus-trap.ts';
import AuthScreen from './auth-screen.tsx';
import styles from './ended-session.module.css';

/**
 * The sign-in over a window whose session has ended in the middle of somebody's work. Nothing of that can be seen or
 * reached before they are back, and then it is as they left it.
 */
export default function EndedSession() {
  const { say } = useTexts();
  const dialog = useModalFocusTrap<HTMLDialogElement>(() => {});
  // In the browser's own top layer it also covers the dialogs that are open, and keeps the keyboard from them.
  useEffect(() => {
    dialog.current?.showModal();
    dialog.current?.querySelector<HTMLElement>('[name="password"]')?.focus();
  }, [dialog]);
  return createPortal(
    <dialog
      ref={dialog}
      className={styles.cover}
      aria-modal="true"
      aria-label={say('Sign in again', 'Logga in igen')}
      onCancel={(event) => event.preventDefault()}
      // Pressed twice, Escape closes it all the same.
      onClose={() => dialog.current?.showModal()}
    >
      <AuthScreen />
    </dialog>,
    document.body,
  );
}
