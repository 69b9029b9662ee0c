import type { ReactNode } from 'react';
import styles from './notice.module.css';

/** The outcome of an action. Without a text its region stays, unseen, so that a screen reader hears the change. */
export function Notice({ tone, children }: { tone: 'good' | 'bad'; children: ReactNode }) {
  return (
    <div role={tone === 'bad' ? 'alert' : 'status'} className={children ? styles[tone] : styles.silent}>
      {children}
    </div>
  );
}
