import type { ReactNode } from 'react';
import styles from './notice.module.css';

/** The outcome of an action. Nothing is drawn without a text, yet the region stays, so that a screen reader hears the change. */
export function Notice({ tone, children }: { tone: 'good' | 'bad'; children: ReactNode }) {
  return (
    <div role={tone === 'bad' ? 'alert' : 'status'} className={children ? styles[tone] : undefined}>
      {children}
    </div>
  );
}
