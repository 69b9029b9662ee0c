import { useEffect, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useModalFocusTrap } from './use-modal-focus-trap.ts';
import styles from './window-cover.module.css';

/** Covers all of the window until its owner takes it away: nothing beneath can be seen or reached, and all of it stays. */
export function WindowCover(props: { label: string; focusOn?: string; children: ReactNode }) {
  const { label, focusOn, children } = props;
  const dialog = useModalFocusTrap<HTMLDialogElement>(() => {});
  // In the browser's own top layer it also covers the dialogs that are open, and keeps the keyboard from them.
  useEffect(() => {
    dialog.current?.showModal();
    if (focusOn) dialog.current?.querySelector<HTMLElement>(focusOn)?.focus();
  }, [dialog, focusOn]);
  return createPortal(
    <dialog
      ref={dialog}
      className={styles.cover}
      aria-modal="true"
      aria-label={label}
      onCancel={(event) => event.preventDefault()}
      // Pressed twice, Escape closes it all the same.
      onClose={() => dialog.current?.showModal()}
    >
      {children}
    </dialog>,
    document.body,
  );
}
