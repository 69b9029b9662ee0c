import { createStore, type StoreApi } from 'zustand/vanilla';
import { localDayKey } from '../calendar.ts';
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

export interface NavigationState {
  /** The view last asked for. Which screen it leads to, the shell decides from what the user may open. */
  view: ViewId;
  /** A creator's id as text, or "all". */
  activeCreatorId: string;
  /** Somebody asked for this creator's Fansly page and no other. */
  asksForPage: boolean;
  welcomePending: boolean;
  /** What the analytics screens show when they open. */
  analysis: AnalysisContext;
}

export interface AnalysisContext {
  range: string;
  compare: boolean;
  /** A local calendar day. */
  date: string;
  focus: string;
}

export interface Navigation {
  state: StoreApi<NavigationState>;
  show(view: ViewId): void;
  selectCreator(id: number | string): void;
  /** Shows a creator's Fansly page, or the one that was in front. */
  openFansly(creatorId?: number | string | null): void;
  /** Marks the welcome dialog for the page that follows the registration. */
  expectWelcome(): void;
  closeWelcome(view?: ViewId): void;
  /** Shows an analytics screen on a certain range, day, focus and creator. */
  openAnalysis(view?: ViewId, options?: Partial<AnalysisContext> & { creatorId?: number | string }): void;
  reset(): void;
}

export function createNavigation(memory: MemoryStorage): Navigation {
  const state = createStore<NavigationState>(() => ({
    view: 'overview',
    activeCreatorId: memory.getItem('crmActiveCreatorId') ?? 'all',
    asksForPage: false,
    welcomePending: memory.getItem('crmWelcomePending') === '1',
    analysis: { range: '7d', compare: false, date: localDayKey(), focus: 'overview' },
  }));
  const remember = () => memory.setItem('crmActiveCreatorId', state.getState().activeCreatorId);
  remember();
  state.subscribe(remember);
  const forgetWelcome = () => memory.removeItem('crmWelcomePending');

  const show = (view: ViewId) => state.setState({ view, asksForPage: false });
  const selectCreator = (id: number | string) =>
    state.setState({ activeCreatorId: String(id), asksForPage: false });

  return {
    state,
    show,
    selectCreator,
    openFansly(creatorId) {
      if (!creatorId) return show('fansly');
      state.setState({ view: 'fansly', activeCreatorId: String(creatorId), asksForPage: true });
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
          date: date || localDayKey(),
          focus: focus || 'overview',
        },
        ...(creatorId && creatorId !== 'all' && { activeCreatorId: String(creatorId) }),
      });
    },
    reset() {
      forgetWelcome();
      state.setState({ view: 'overview', activeCreatorId: 'all', welcomePending: false });
    },
  };
}
