import { createElement, lazy, type ComponentType } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import { createAppWindow, type AppWindow } from '../app-window.ts';
import type { Environment } from '../environment.ts';
import { createMemoryStorage } from '../memory-storage.ts';
import { whileSignedIn } from '../live/while-signed-in.ts';
import { viewsOf, type CreateScreenGroup, type Examples } from '../screen-group.ts';

export interface Preview {
  app: AppWindow;
  /** The screen that the address asks for. */
  Screen: ComponentType;
}

/**
 * A window that shows examples and reaches nothing: no service, no desktop shell and no memory of the real window, so
 * that whoever is signed in beside it loses nothing by a click. Requests without an example are refused, as they are
 * to a stranger. What would lead away from the screen does nothing.
 */
export function createPreview(creates: readonly CreateScreenGroup[], query: URLSearchParams): Preview {
  const memory = createMemoryStorage({ name: '' });
  memory.setItem('dovraLanguage', query.get('lang') === 'sv' ? 'sv' : 'en');
  memory.setItem('crmActiveCreatorId', query.get('creator') || 'all');

  const examples = once(async (): Promise<Examples[]> => {
    const { team } = await import('./team.ts');
    return [team, ...(await Promise.all(groups.map(async (group) => group.examples?.() ?? { screens: {} })))];
  });
  const answer: Environment['fetch'] = async (input, init) => {
    const route = `${init?.method ?? 'GET'} ${input as string}`;
    const found = (await examples())
      .map(({ answers = {} }) => answers[route] ?? answers[route.split('?')[0]!])
      .find((body) => body !== undefined);
    init?.signal?.throwIfAborted();
    const refusal = { error: 'Authentication required' };
    return new Response(JSON.stringify(found ?? refusal), { status: found === undefined ? 401 : 200 });
  };

  const environment: Environment = {
    fetch: answer,
    clock: systemClock,
    memory,
    bridge: {},
    showsShell: true,
    navigator: { platform: '', userAgent: '' },
    page: { reload() {}, leaveFor() {}, onOnline: () => () => {} },
  };
  const real = createAppWindow(environment, query.get('theme') === 'light' ? 'light' : 'dark');
  // No link leads to the screen, so the analyses begin with their own period.
  real.navigation.state.setState(({ analysis }) => ({ analysis: { ...analysis, range: '30d' } }));
  const app = inert(real);
  const groups = creates.map((create) => create(app));

  const Screen = lazy(async () => {
    const screens = Object.assign(
      {},
      ...(await examples()).map((each) => each.screens),
    ) as Examples['screens'];
    whileSignedIn(real.session, (identity) => {
      for (const group of groups) group.whileSignedIn?.(identity);
    });
    await Promise.all([signIn(real), real.workspace.loadCreators(), real.workspace.loadEmployees()]);
    const wanted = query.get('screen') ?? '';
    const shown = Object.hasOwn(screens, wanted) ? screens[wanted]! : 'overview';
    const views = viewsOf(groups);
    const Shown =
      typeof shown === 'string' ? (views.find(({ id }) => id === shown) ?? views[0]!).Screen : shown;
    // What is loaded late must not itself be something that is loaded late.
    return { default: () => createElement(Shown) };
  });
  return { app, Screen };
}

/** Signs in as the examples' owner, by the way that every page goes. */
function signIn({ session }: AppWindow): Promise<void> {
  return new Promise((resolve) => {
    const stop = session.state.subscribe(({ auth }) => {
      if (!auth.ready) return;
      stop();
      resolve();
    });
    session.start();
  });
}

function once<Value>(make: () => Promise<Value>): () => Promise<Value> {
  let made: Promise<Value> | undefined;
  return () => (made ??= make());
}

const inert = (app: AppWindow): AppWindow => ({
  ...app,
  navigation: { ...app.navigation, show() {}, openFansly() {}, openChat() {}, openAnalysis() {} },
  preferences: { ...app.preferences, setLanguage() {}, setTheme() {} },
  session: { ...app.session, merge() {}, logout: async () => {} },
  workspace: { ...app.workspace, updateCreator: async () => ({}) },
});
