/*
 * Boots the window: it gathers the browser environment, puts language and theme on the page,
 * renders React into the root element and then starts the background work. With marketingPreview
 * in the query, a preview supplies the app instead, and neither the screen groups nor the
 * background work are set up here.
 */
import '@vitejs/plugin-react/preamble';
import '@mantine/core/styles/baseline.layer.css';
import '@mantine/core/styles/global.layer.css';
import './shell/ui/tokens.css';
import './shell/ui/base.css';
import { createRoot } from 'react-dom/client';
import { screenGroups } from './screens.ts';
import { AppRoot } from './shell/app-root.tsx';
import { createAppWindow, startAppWindow } from './shell/app-window.ts';
import { browserEnvironment } from './shell/environment.ts';
import { PreviewRoot } from './shell/preview/preview-root.tsx';
import { createPreview } from './shell/preview/preview-window.ts';
import { readStoredTheme, type PreferencesState } from './shell/state/preferences.ts';
import { AppErrorBoundary } from './shell/ui/error-boundary.tsx';
import { WindowsTitleBar } from './shell/ui/title-bar.tsx';

const environment = browserEnvironment(window);
const theme = readStoredTheme(
  environment.memory,
  () => window.matchMedia('(prefers-color-scheme: light)').matches,
);
const query = new URLSearchParams(window.location.search);
const preview = query.has('marketingPreview') ? createPreview(screenGroups, query) : null;
const app = preview?.app ?? createAppWindow(environment, theme);
/**
 * Created once: AppRoot and startAppWindow receive the same array, so both work with the same
 * group objects.
 */
const groups = preview ? [] : screenGroups.map((create) => create(app));

/** Before the first paint and on every change, so that no frame shows the wrong colours. */
function showPreferences({ language, theme }: PreferencesState) {
  const page = document.documentElement;
  page.lang = language;
  page.dataset.theme = theme;
  page.style.colorScheme = theme;
}
// A subscription reports only later changes, so the current state is applied by hand first.
showPreferences(app.preferences.state.getState());
app.preferences.state.subscribe(showPreferences);

createRoot(document.getElementById('root')!).render(
  <AppErrorBoundary>
    <WindowsTitleBar bridge={environment.bridge} />
    {preview ? <PreviewRoot preview={preview} /> : <AppRoot app={app} groups={groups} />}
  </AppErrorBoundary>,
);
// startAppWindow attaches its listeners first and calls session.start() last.
if (!preview) startAppWindow(app, groups, window);
