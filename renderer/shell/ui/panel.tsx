import type { ReactNode } from 'react';
import { InfoMark } from './info-mark.tsx';
import styles from './panel.module.css';

interface PanelProps {
  title?: string;
  /** Explains the title, behind a mark beside it. */
  info?: string;
  subtitle?: ReactNode;
  actions?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** One topic of an analytics screen. */
export const Panel = ({ title, info, subtitle, actions, className = '', children }: PanelProps) => (
  <section className={`${styles.panel} ${className}`}>
    {(title || actions) && (
      <div className={styles.head}>
        <div>
          {title && (
            <div className={styles.title}>
              <h2>{title}</h2>
              {info && <InfoMark label={title}>{info}</InfoMark>}
            </div>
          )}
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
