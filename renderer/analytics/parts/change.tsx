import type { ReactNode } from 'react';
import { changeText } from '../figures.ts';
import styles from './change.module.css';

/** A change in percent: bad below 0, good otherwise. Without one it says so in `none`. */
export function Change({
  change,
  none,
  children,
}: {
  change: number | null;
  none: ReactNode;
  children?: ReactNode;
}) {
  if (change === null) return <span className={styles.none}>{none}</span>;
  return (
    <span className={change < 0 ? styles.bad : styles.good}>
      {changeText(change)}
      {children && <> {children}</>}
    </span>
  );
}
