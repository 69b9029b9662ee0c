import type { ReactNode } from 'react';
import styles from './page.module.css';

interface PageProps {
  className?: string;
  /** A few words over the title. */
  eyebrow?: string;
  title?: string;
  subtitle?: string;
  actions?: ReactNode;
  /** Such as the time of the last sync. */
  statusBadge?: string;
  statusBadgePulse?: boolean;
  children: ReactNode;
}

/** The frame of a screen: its head, and a body that scrolls under it. */
export function DesktopPage(props: PageProps) {
  const { className = '', eyebrow, title, subtitle, actions, statusBadge, statusBadgePulse = false } = props;
  return (
    <section className={`desktopPage ${styles.page} ${className}`}>
      {(title || actions) && (
        <header className={styles.head}>
          <div>
            {eyebrow && <small>{eyebrow}</small>}
            {title && <h1>{title}</h1>}
            {subtitle && <p>{subtitle}</p>}
          </div>
          <div className={styles.actions}>
            {statusBadge && (
              <span className={styles.badge} data-pulse={statusBadgePulse}>
                {statusBadge}
              </span>
            )}
            {actions}
          </div>
        </header>
      )}
      {props.children}
    </section>
  );
}
