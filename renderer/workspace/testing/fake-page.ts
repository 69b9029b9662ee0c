import { vi } from 'vitest';
import type { EmbeddedPageElement } from '../../../shared/embedded-page.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createDesk } from '../fansly/desk.ts';
import type { PageState } from '../pages/page-state.ts';
import { createScriptList } from '../scripts/script-list.ts';

/** What a page reports while the chat with Sam is open. */
export const chatWithSam: PageState = {
  url: 'https://fansly.com/messages/501',
  isMessagesView: true,
  isChatOpen: true,
  hasComposer: true,
  composerRect: {
    left: 0,
    top: 600,
    bottom: 640,
    width: 400,
    height: 40,
    viewportWidth: 900,
    viewportHeight: 700,
  },
  activeChatGroupId: '501',
  activeChatAccountId: '123456789',
  activeChatHandle: '@sam',
  activeChatName: 'Sam',
};

/** An embedded page that only records what it is told. */
export function fakePage() {
  return Object.assign(new EventTarget(), {
    url: '',
    send: vi.fn(),
    run: vi.fn(async (): Promise<unknown> => null),
    load: vi.fn(),
    focusPage: vi.fn(),
  });
}

/** The workspace of a signed-in owner with creator 7, in whose page the chat with Sam is open. */
export async function openDesk(options: Parameters<typeof fakeEnvironment>[0] = {}) {
  const world = fakeEnvironment({
    ...options,
    routes: {
      'GET /api/auth/me': {
        body: {
          authenticated: true,
          user: { id: 1 },
          agency: { id: 3, sessionNamespace: 'north', role: 'owner' },
        },
      },
      'GET /api/creators': {
        body: [
          { id: 7, display_name: 'Ada', status: 'active' },
          { id: 8, display_name: 'Eve', status: 'active' },
        ],
      },
      'GET /api/scripts': { body: [] },
      'POST /api/scripts/4/use': { body: { ok: true } },
      'POST /api/messages/bulk': { body: { ok: true } },
      ...options.routes,
    },
  });
  const app = createAppWindow(world, 'dark');
  app.session.start();
  await app.workspace.loadCreators();
  const desk = createDesk(app, createScriptList(app));
  const page = fakePage();
  desk.pages.registerWebview(7, page as unknown as EmbeddedPageElement);
  desk.pages.update(7, () => chatWithSam);
  await vi.waitFor(() => {
    if (!app.session.state.getState().auth.authenticated) throw new Error('Not signed in yet');
  });
  return { world, app, desk, page };
}
