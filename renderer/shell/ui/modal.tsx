import { IconX } from './icons.ts';
import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useTexts } from '../texts/texts.tsx';
import styles from './modal.module.css';
import { useModalFocusTrap } from './use-modal-focus-trap.ts';

interface ModalProps {
  title: string;
  subtitle?: string;
  /** Of the button that closes the dialog, where its title alone doesn't say enough. */
  closeLabel?: string;
  /** Takes the room that the window has, for a form with columns, half of that, or what a page of cards needs. */
  wide?: boolean | 'half' | 'cards';
  onClose: () => void;
  children: ReactNode;
}

/** A dialog that closes by its button, by Escape and by a press beside it. */
export function DesktopModal({ title, subtitle, closeLabel, wide = false, onClose, children }: ModalProps) {
  const { say } = useTexts();
  const dialog = useModalFocusTrap<HTMLElement>(onClose);
  return createPortal(
    // Only a press that starts beside the dialog closes it: dragging out of a field doesn't.
    <div
      className={styles.veil}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onClose();
      }}
    >
      <section
        ref={dialog}
        className={styles.dialog}
        data-wide={wide}
        role="dialog"
        aria-modal="true"
        aria-label={title}
        tabIndex={-1}
      >
        <div className={styles.head}>
          <div>
            <h2>{title}</h2>
            {subtitle && <p>{subtitle}</p>}
          </div>
          <button
            type="button"
            aria-label={closeLabel ?? `${say('Close', 'Stäng')} ${title}`}
            onClick={onClose}
          >
            <IconX size={16} />
          </button>
        </div>
        {children}
      </section>
    </div>,
    document.body,
  );
}

/** The buttons at a dialog's end. */
export function ModalActions({ children }: { children: ReactNode }) {
  return <div className={styles.actions}>{children}</div>;
}
