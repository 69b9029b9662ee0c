import { createStore, type StoreApi } from 'zustand/vanilla';
import type { ChatPartner } from '../../../shared/dashboard.ts';
import type { CreatorChoice } from '../../../shared/desktop-bridge.ts';
import type { WantedChat } from '../../../shared/fansly/host-messages.ts';
import type { MemoryStorage } from '../memory-storage.ts';

/** In the order of the rail. */
export const viewIds = [
  'overview',
  'fansly',
  'creators',
  'employees',
  'scripts',
  'revenue-lab',
  'agent',
  'analytics',
  'income',
  'settings',
] as const;

export type ViewId = (typeof viewIds)[number];

export interface NavigationState extends CreatorChoice {
  /** The view last asked for. Which screen it leads to, the shell decides from what the user may open. */
  view: ViewId;
  /** Somebody asked for this creator's Fansly page and no other. */
  asksForPage: boolean;
  /** The chat that her page is still to show. */
  wantedChat: WantedChat | null;
  welcomePending: boolean;
  /** What the analytics screens show when they open. */
  analysis: AnalysisContext;
}

export interface AnalysisContext {
  range: string;
  compare: boolean;
  /** A day of the workspace's calendar; empty for today, whichever that is by then. */
  date: string;
  focus: string;
}

export interface Navigation {
  state: StoreApi<NavigationState>;
  show(view: ViewId): void;
  selectCreator(id: number | string): void;
  /** Shows a creator's Fansly page, or the one that was in front. */
  openFansly(creatorId?: number | string | null): void;
  /** Shows the chat with a fan, in the creator's page. */
  openChat(fan: ChatPartner): void;
  /** Her page has heard of the chat that was asked for. */
  takeWantedChat(): WantedChat | null;
  /** Marks the welcome dialog for the page that follows the registration. */
  expectWelcome(): void;
  closeWelcome(view?: ViewId): void;
  /** Shows an analytics screen on a certain range, day, focus and creator. */
  openAnalysis(view?: ViewId, options?: Partial<AnalysisContext> & { creatorId?: number | string }): void;
  reset(): void;
}

export function createNavigation(memory: MemoryStorage): Navigation {
  const activeCreatorId = memory.getItem('crmActiveCreatorId') ?? 'all';
  const state = createStore<NavigationState>(() => ({
    view: 'overview',
    activeCreatorId,
    lastCreatorId: activeCreatorId === 'all' ? '' : activeCreatorId,
    asksForPage: false,
    wantedChat: null,
    welcomePending: memory.getItem('crmWelcomePending') === '1',
    analysis: { range: '7d', compare: false, date: '', focus: 'overview' },
  }));
  const remember = () => memory.setItem('crmActiveCreatorId', state.getState().activeCreatorId);
  remember();
  state.subscribe(remember);
  const forgetWelcome = () => memory.removeItem('crmWelcomePending');

  const asksForNothing = { asksForPage: false, wantedChat: null };
  const show = (view: ViewId) => state.setState({ view, ...asksForNothing });
  const chosen = (id: number | string) => ({
    activeCreatorId: String(id),
    ...(id !== 'all' && { lastCreatorId: String(id) }),
  });
  const selectCreator = (id: number | string) => state.setState({ ...chosen(id), ...asksForNothing });

  const openPage = (creatorId: number | string, wantedChat: WantedChat | null = null) =>
    state.setState({ view: 'fansly', ...chosen(creatorId), asksForPage: true, wantedChat });

  return {
    state,
    show,
    selectCreator,
    openFansly: (creatorId) => (creatorId ? openPage(creatorId) : show('fansly')),
    openChat: ({ creator_id, platform_fan_id, platform_group_id }) =>
      openPage(creator_id, { accountId: platform_fan_id, groupId: platform_group_id ?? '' }),
    takeWantedChat() {
      const { wantedChat } = state.getState();
      if (wantedChat) state.setState({ wantedChat: null });
      return wantedChat;
    },
    expectWelcome: () => memory.setItem('crmWelcomePending', '1'),
    closeWelcome(view) {
      forgetWelcome();
      state.setState({ welcomePending: false, ...(view && { view }) });
    },
    openAnalysis(view = 'income', { creatorId, range, compare, date, focus } = {}) {
      const current = state.getState();
      state.setState({
        view,
        analysis: {
          range: range || current.analysis.range,
          compare: Boolean(compare),
          date: date || '',
          focus: focus || 'overview',
        },
        ...(creatorId && creatorId !== 'all' && chosen(creatorId)),
      });
    },
    reset() {
      forgetWelcome();
      state.setState({ view: 'overview', activeCreatorId: 'all', lastCreatorId: '', welcomePending: false });
    },
  };
}
