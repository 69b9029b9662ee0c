import { useState, type ReactNode } from 'react';
import { useTexts } from '../texts/texts.tsx';
import styles from './load-failure.module.css';
import { WorkButton } from './work-button.tsx';

interface LoadFailureProps {
  children: ReactNode;
  onRetry: () => Promise<unknown>;
}

/** Stands where something belongs that could not be read, so that a failure never looks like an empty list. */
export function LoadFailure({ children, onRetry }: LoadFailureProps) {
  const { t } = useTexts();
  const [busy, setBusy] = useState(false);

  async function retry() {
    setBusy(true);
    await onRetry();
    setBusy(false);
  }

  return (
    <div className={styles.failure} role="alert">
      <p>{children}</p>
      <WorkButton size="xs" variant="default" busy={busy} onClick={() => void retry()}>
        {t(busy ? 'working' : 'reload')}
      </WorkButton>
    </div>
  );
}
