import { lazy, Suspense, useDeferredValue, type ReactNode } from 'react';
import { useStore } from 'zustand';
import type { AppWindow } from './app-window.ts';
// Never loaded late: the service that would give it out may be gone.
import { UnavailableScreen } from './auth/unavailable-screen.tsx';
import type { ScreenGroup } from './screen-group.ts';
import type { AuthState } from './state/session.ts';
import { TextsProvider } from './texts/texts.tsx';
import { WorkspaceLoadingScreen } from './ui/brand.tsx';
import { Look } from './ui/look.tsx';
import { LastSave } from './views/last-save.tsx';
import { AppWindowProvider, useAppWindow, useAuth } from './window-context.tsx';

const AuthScreen = lazy(() => import('./auth/auth-screen.tsx'));
const EndedSession = lazy(() => import('./auth/ended-session.tsx'));
const DesktopShellView = lazy(() => import('./views/desktop-shell-view.tsx'));

interface AppRootProps {
  app: AppWindow;
  groups: readonly ScreenGroup[];
}

export function AppRoot({ app, groups }: AppRootProps) {
  return (
    <AppSurroundings app={app}>
      <CurrentScreen groups={groups} />
      <LastSave />
    </AppSurroundings>
  );
}

/** What every screen finds around it: the look, the texts and the window's state. */
export function AppSurroundings({ app, children }: { app: AppWindow; children: ReactNode }) {
  const { language, theme } = useStore(app.preferences.state);
  return (
    <Look theme={theme}>
      <TextsProvider language={language}>
        <AppWindowProvider value={app}>
          <Suspense fallback={<WorkspaceLoadingScreen />}>{children}</Suspense>
        </AppWindowProvider>
      </TextsProvider>
    </Look>
  );
}

function CurrentScreen({ groups }: Pick<AppRootProps, 'groups'>) {
  const { session, environment } = useAppWindow();
  const BrowserLayout = environment.showsShell
    ? undefined
    : groups.find((group) => group.BrowserLayout)?.BrowserLayout;
  // The screen that shows stays until the next one is loaded: a fallback between the two would hold it up.
  const auth = useDeferredValue(useAuth());
  const hasEnded = useStore(session.state, ({ ended }) => ended !== null);
  switch (screenFor(auth)) {
    case 'loading':
      return <WorkspaceLoadingScreen />;
    case 'unavailable':
      return (
        <UnavailableScreen
          // In the desktop app the service is on this machine: without an answer there is no word of the cloud.
          isServiceGone={environment.showsShell && auth.code === 'network_unavailable'}
          onRetry={() => session.retry()}
        />
      );
    case 'signed-out':
      return <AuthScreen />;
    case 'signed-in':
      return (
        <>
          {BrowserLayout ? <BrowserLayout /> : <DesktopShellView groups={groups} />}
          <Suspense>{hasEnded && <EndedSession />}</Suspense>
        </>
      );
  }
}

function screenFor({ ready, unavailable, authenticated }: AuthState) {
  if (!ready) return 'loading';
  if (unavailable) return 'unavailable';
  return authenticated ? 'signed-in' : 'signed-out';
}
