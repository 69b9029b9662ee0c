/*
 * Draws the logo in two sizes and a waiting screen built around the larger one.
 */
import { useTexts } from '../texts/texts.tsx';
import { CenteredScreen } from './centered-screen.tsx';
import styles from './brand.module.css';

export function BrandLogo({ compact = false }: { compact?: boolean }) {
  const size = compact ? 24 : 36;
  return <img src="/dovra_logo_transparent.svg" alt="Dovra" width={size} height={size} draggable={false} />;
}

/** What the window shows while it doesn't know yet who is signed in. */
export function WorkspaceLoadingScreen() {
  // The written name beside the logo is hidden from screen readers, since the image's alt text
  // already says it.
  const { t } = useTexts();
  return (
    <CenteredScreen role="status" className={styles.loading}>
      <span>
        <BrandLogo />
        <b aria-hidden="true">Dovra</b>
      </span>
      <p>{t('loadingSecureWorkspace')}</p>
    </CenteredScreen>
  );
}
