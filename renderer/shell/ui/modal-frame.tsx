import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import styles from './modal-frame.module.css';
import { useModalFocusTrap } from './use-modal-focus-trap.ts';

interface ModalFrameProps {
  label: string;
  /** For a form with columns, a page of cards, or all the room that the window has. */
  width?: 'half' | 'cards' | 'full';
  /** Stays while the rest scrolls. */
  head?: ReactNode;
  /** It holds what closing would lose. */
  unsaved?: boolean;
  /** Hears of Escape and of a press beside the dialog. */
  onLeave: () => void;
  children: ReactNode;
}

/** Lies over the window and keeps the keyboard until it goes. */
export function ModalFrame({ label, width, head, unsaved, onLeave, children }: ModalFrameProps) {
  const dialog = useModalFocusTrap<HTMLElement>(onLeave);
  return createPortal(
    // Only a press that starts beside the dialog counts: dragging out of a field doesn't.
    <div
      className={styles.veil}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onLeave();
      }}
    >
      <section
        ref={dialog}
        className={styles.dialog}
        data-width={width}
        data-unsaved={unsaved}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
      >
        {head && <div className={styles.head}>{head}</div>}
        <div className={styles.body}>{children}</div>
      </section>
    </div>,
    document.body,
  );
}
