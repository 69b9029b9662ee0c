/*
 * Frames content as a section with an optional head, and supplies the paragraph that replaces an
 * empty list.
 */
import type { ReactNode } from 'react';
import styles from './panel.module.css';

interface PanelProps {
  title?: ReactNode;
  /**
   * Shows only when there is also a title or actions, since those two decide whether the head is
   * drawn at all.
   */
  subtitle?: ReactNode;
  actions?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** One topic of an analytics screen. */
export const Panel = ({ title, subtitle, actions, className = '', children }: PanelProps) => (
  <section className={`${styles.panel} ${className}`}>
    {(title || actions) && (
      <div className={styles.head}>
        <div>
          {title && <h2>{title}</h2>}
          {subtitle && <p>{subtitle}</p>}
        </div>
        {actions && <div className={styles.actions}>{actions}</div>}
      </div>
    )}
    {children}
  </section>
);

/** Stands where there is nothing to list yet. */
export const Empty = ({ children }: { children: ReactNode }) => <p className={styles.empty}>{children}</p>;
