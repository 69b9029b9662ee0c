import type { ReactNode } from 'react';
import styles from './centered-screen.module.css';

/** A whole window with one message in its middle. */
export function CenteredScreen(props: { role: 'alert' | 'status'; className?: string; children: ReactNode }) {
  return (
    <main className={styles.frame}>
      <div className={`${styles.message} ${props.className ?? ''}`} role={props.role}>
        {props.children}
      </div>
    </main>
  );
}
