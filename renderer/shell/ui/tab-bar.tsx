import type { ReactNode } from 'react';
import styles from './tab-bar.module.css';

interface TabBarProps {
  /** What its buttons are: places to go, choices of a filter, or tabs. */
  role: 'navigation' | 'group' | 'tablist';
  label?: string;
  children: ReactNode;
}

/** Buttons that choose what is shown below them. The chosen one says so by its ARIA state. */
export const TabBar = ({ role, label, children }: TabBarProps) => (
  <div className={styles.tabs} role={role} aria-label={label}>
    {children}
  </div>
);
