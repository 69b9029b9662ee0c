import { Suspense, useDeferredValue, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { viewsOf, type ScreenGroup } from '../screen-group.ts';
import { isOwner } from '../state/session.ts';
import { useAppWindow, useAuth, useCreators } from '../window-context.tsx';
import { openView } from './access.ts';
import { AskedQuestion } from './asked-question.tsx';
import styles from './desktop-shell-view.module.css';
import { NoCreator } from './no-creator.tsx';
import { NoticeLine } from './notice-line.tsx';
import { Rail } from './rail.tsx';
import { NoticePlace } from '../ui/passing-notice.tsx';
import { ScreenLoading } from '../ui/screen-loading.tsx';
import { WelcomeTour } from './welcome-tour.tsx';

/** The signed-in window: the rail, the current view's screen, and what lies over them. */
export default function DesktopShellView({ groups }: { groups: readonly ScreenGroup[] }) {
  const views = useMemo(() => viewsOf(groups), [groups]);
  const [noticePlace, setNoticePlace] = useState<HTMLElement | null>(null);
  const { navigation } = useAppWindow();
  const { agency } = useAuth();
  const creators = useCreators();
  const wanted = useStore(navigation.state, ({ view }) => view);
  // Until the creators are known it is open which views are; guessing would show a screen and take it away.
  const current =
    creators.status === 'loading' ? undefined : openView(wanted, views, isOwner(agency), creators);
  // What stands in for a view that doesn't open stays when that changes: nobody is moved while at work.
  useEffect(() => {
    if (current && current.id !== wanted) navigation.show(current.id);
  }, [current, wanted, navigation]);
  // What shows stays until the next screen is loaded. There is no fallback between them: React would hold the screen
  // behind one up for a third of a second, at every start.
  const shown = useDeferredValue(current);
  const isIdle = !isOwner(agency) && creators.status === 'ready' && !creators.working.length;
  const lacksCreator = isIdle && !shown?.isPersonal;
  return (
    <NoticePlace value={noticePlace}>
      <div className={styles.shell}>
        <Rail views={views} current={current} />
        <main className={styles.work} tabIndex={-1}>
          <NoticeLine placeRef={setNoticePlace} />
          {views
            .filter(({ staysMounted }) => staysMounted)
            .map(({ id, Screen }) => (
              <div key={id} className={styles.lasting} inert={shown?.id !== id || lacksCreator}>
                <Suspense>
                  <Screen />
                </Suspense>
              </div>
            ))}
          {!shown && <ScreenLoading />}
          {shown && lacksCreator && <NoCreator view={shown} />}
          {shown && !lacksCreator && !shown.staysMounted && <shown.Screen key={shown.id} />}
        </main>
        {creators.status === 'ready' && (
          <WelcomeTour view={current?.id} firstCreatorRequired={creators.kept.length === 0} />
        )}
        <AskedQuestion />
        {groups
          .flatMap(({ overlays = [] }) => overlays)
          .map((Overlay, index) => (
            <Suspense key={index}>
              <Overlay />
            </Suspense>
          ))}
      </div>
    </NoticePlace>
  );
}
