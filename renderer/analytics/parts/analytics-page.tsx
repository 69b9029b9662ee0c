import type { ComponentProps, ReactNode } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { LoadFailure } from '../../shell/ui/load-failure.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { ScreenLoading } from '../../shell/ui/screen-loading.tsx';
import { useStatusBadge, type AnalyticsProps } from '../data/use-dashboard.ts';
import styles from './analytics-page.module.css';

type PageProps = Omit<ComponentProps<typeof DesktopPage>, 'statusBadge' | 'statusBadgePulse'>;

interface AnalyticsPageProps extends PageProps, AnalyticsProps {
  /** Stands under the head from the start, whatever the figures do. */
  toolbar?: ReactNode;
}

/** The frame of a screen that shows the dashboard's figures. It never shows a zero for what isn't known yet. */
export function AnalyticsPage({ data, pulse, toolbar, children, ...page }: AnalyticsPageProps) {
  const { say } = useTexts();
  const { status, scope, shownScope } = useStore(data.state);
  const isStale = scope !== shownScope;
  const badge = useStatusBadge(scope, pulse);
  return (
    <DesktopPage {...page} {...badge} className={`${styles.page} ${page.className ?? ''}`}>
      {toolbar}
      {status === 'loading' && <ScreenLoading />}
      {status === 'failed' && (
        <LoadFailure onRetry={() => data.load(scope)}>
          {say('The figures could not be loaded.', 'Siffrorna kunde inte laddas.')}
        </LoadFailure>
      )}
      {status === 'ready' && (
        // Another creator's figures stay until the chosen one's arrive, and look it. Nothing can be done to them.
        <div className={styles.content} data-stale={isStale} aria-busy={isStale} inert={isStale}>
          {children}
        </div>
      )}
    </DesktopPage>
  );
}
