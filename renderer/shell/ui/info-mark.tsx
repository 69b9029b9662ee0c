import { useId, type ReactNode } from 'react';
import { IconInfoCircle } from './icons.ts';
import styles from './info-mark.module.css';

/** A mark that explains what it stands beside, to the pointer and to the keyboard. */
export function InfoMark({ label, children }: { label: string; children: ReactNode }) {
  const id = useId();
  return (
    <span className={styles.mark} tabIndex={0} role="img" aria-label={label} aria-describedby={id}>
      <IconInfoCircle size={14} aria-hidden="true" />
      <span id={id} role="tooltip" className={styles.bubble}>
        {children}
      </span>
    </span>
  );
}
