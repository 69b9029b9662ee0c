import { Suspense, useDeferredValue, useEffect } from 'react';
import { useStore } from 'zustand';
import { useAppWindow, useAuth, useCreators } from '../window-context.tsx';
import { isOwner, openView } from './access.ts';
import styles from './desktop-shell-view.module.css';
import { PurchaseToast } from './purchase-toast.tsx';
import { Rail } from './rail.tsx';
import { SessionNotice } from './session-notice.tsx';
import { ScreenLoading } from '../ui/screen-loading.tsx';
import { views } from './views.ts';
import { WelcomeTour } from './welcome-tour.tsx';

/** The signed-in window: the rail, the current view's screen, and what lies over them. */
export default function DesktopShellView() {
  const { navigation } = useAppWindow();
  const { agency } = useAuth();
  const creators = useCreators();
  const wanted = useStore(navigation.state, ({ view }) => view);
  // Until the creators are known it is open which views are; guessing would show a screen and take it away.
  const current = creators.settled ? openView(wanted, views, isOwner(agency), creators) : undefined;
  // What stands in for a view that doesn't open stays when that changes: nobody is moved while at work.
  useEffect(() => {
    if (current && current.id !== wanted) navigation.show(current.id);
  }, [current, wanted, navigation]);
  // The old screen stays until the new one is loaded.
  const shown = useDeferredValue(current);
  return (
    <div className={styles.shell}>
      <Rail current={current} />
      <main className={styles.work}>
        <SessionNotice />
        <Suspense fallback={<ScreenLoading />}>
          {shown ? <shown.Screen key={shown.id} /> : <ScreenLoading />}
        </Suspense>
      </main>
      <WelcomeTour view={current?.id} firstCreatorRequired={creators.kept.length === 0} />
      <PurchaseToast />
    </div>
  );
}
