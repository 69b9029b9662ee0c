import { Loader } from '@mantine/core';
import type { ReactNode } from 'react';
import styles from './screen-loading.module.css';

/** Fills a screen that is on its way. A short wait shows nothing. */
export function ScreenLoading({ children }: { children?: ReactNode }) {
  return (
    <div className={styles.loading} role="status" aria-busy="true">
      <Loader size={18} color="var(--text-faint)" />
      {children}
    </div>
  );
}
