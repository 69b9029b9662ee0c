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
import { readStoredTheme, type PreferencesState } from './shell/state/preferences.ts';
import { AppErrorBoundary } from './shell/ui/error-boundary.tsx';
import { WindowsTitleBar } from './shell/ui/title-bar.tsx';

const environment = browserEnvironment(window);
const theme = readStoredTheme(
  environment.memory,
  () => window.matchMedia('(prefers-color-scheme: light)').matches,
);
const app = createAppWindow(environment, theme);
const groups = screenGroups.map((create) => create(app));

/** Before the first paint and on every change, so that no frame shows the wrong colours. */
function showPreferences({ language, theme }: PreferencesState) {
  const page = document.documentElement;
  page.lang = language;
  page.dataset.theme = theme;
  page.style.colorScheme = theme;
}
showPreferences(app.preferences.state.getState());
app.preferences.state.subscribe(showPreferences);

createRoot(document.getElementById('root')!).render(
  <AppErrorBoundary>
    <WindowsTitleBar bridge={environment.bridge} />
    <AppRoot app={app} groups={groups} />
  </AppErrorBoundary>,
);
startAppWindow(app, groups, window);
