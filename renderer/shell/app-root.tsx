import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import type { AppWindow } from './app-window.ts';
import { TextsProvider } from './texts/texts.tsx';
import { WorkspaceLoadingScreen } from './ui/brand.tsx';
import { Look } from './ui/look.tsx';
import { AppWindowProvider, useAppWindow, useAuth } from './window-context.tsx';

const AuthScreen = lazy(() => import('./auth/auth-screen.tsx'));
const CloudUnavailableScreen = lazy(() => import('./auth/cloud-unavailable-screen.tsx'));
const DesktopShellView = lazy(() => import('./views/desktop-shell-view.tsx'));

export function AppRoot({ app }: { app: AppWindow }) {
  const { language, theme } = useStore(app.preferences.state);
  return (
    <Look theme={theme}>
      <TextsProvider language={language}>
        <AppWindowProvider value={app}>
          <Suspense fallback={<WorkspaceLoadingScreen />}>
            <CurrentScreen />
          </Suspense>
        </AppWindowProvider>
      </TextsProvider>
    </Look>
  );
}

function CurrentScreen() {
  const { session } = useAppWindow();
  const auth = useAuth();
  if (!auth.ready) return <WorkspaceLoadingScreen />;
  if (auth.unavailable) return <CloudUnavailableScreen onRetry={() => session.retry()} />;
  return auth.authenticated ? <DesktopShellView /> : <AuthScreen />;
}
