import type { ReactNode } from 'react';
import styles from './stage-message.module.css';

/** Stands where a Fansly page would show, and says why there is none. */
export const StageMessage = ({ children }: { children: ReactNode }) => (
  <div className={styles.message} role="status">
    {children}
  </div>
);
