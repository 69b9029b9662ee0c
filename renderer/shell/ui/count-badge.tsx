import styles from './count-badge.module.css';

/** A number at the corner of what it counts for: nothing at 0, "99+" from 100 on. */
export const CountBadge = ({ count }: { count: number }) =>
  count > 0 && <span className={styles.badge}>{count > 99 ? '99+' : count}</span>;
