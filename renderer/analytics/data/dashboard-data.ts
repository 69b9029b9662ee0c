import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Calendar } from '../../../shared/calendar.ts';
import type { Clock } from '../../../shared/clock.ts';
import type {
  DailyRevenueRow,
  DashboardPayload,
  RevenueEvent,
  RevenueHistoryMonth,
} from '../../../shared/dashboard.ts';
import { createResource, type ResourceCache, type ResourceState } from '../../shell/data/resource.ts';
import type { Service } from '../../shell/data/service.ts';
import {
  dailySeriesFromEvents,
  dailySeriesFromStats,
  fillMonthRevenueDays,
  type DaySeriesRow,
} from './daily-series.ts';

/** The service's figures, with the month's ledger standing in where its days are still empty. */
export interface Dashboard extends Omit<DashboardPayload, 'dailyRevenue' | 'isRealtime'> {
  dailyRevenue: (DailyRevenueRow | DaySeriesRow)[];
  /** The month's single items of income. */
  _revenueEvents?: RevenueEvent[];
}

export interface DashboardState {
  dashboard: Dashboard;
  status: ResourceState<unknown>['status'];
  /** The scope that was asked for, and that whose figures show until its own arrive. */
  scope: string;
  shownScope: string;
}

/** Whether the figures at hand are those of the chosen scope, and not of the one before. */
export const isChosen = ({ status, scope, shownScope }: DashboardState) =>
  status === 'ready' && scope === shownScope;

/** The one source of figures for the overview, the insights and the income screen. */
export interface DashboardData {
  state: StoreApi<DashboardState>;
  /** Follows another scope; asking for the same one again reloads it. */
  load(scope: string): Promise<void>;
  /** Replaces the figures of the scope that shows, as a push or a saved goal does. */
  setDashboard(update: DashboardPayload | ((dashboard: DashboardPayload) => DashboardPayload)): void;
  /** Reads the month's ledger again. */
  refreshHistory(): Promise<void>;
  stop(): void;
}

/** The workspace's calendar as it is at the time of the call, and the clock. */
export interface Today {
  calendar: () => Calendar;
  clock: Pick<Clock, 'millis'>;
}

export function createDashboardData(service: Service, cache: ResourceCache, now: Today): DashboardData {
  const figures = createResource<DashboardPayload>(service, cache, emptyDashboard);
  const history = createStore<RevenueHistoryMonth>(() => emptyHistory);
  const state = createStore<DashboardState>(() => ({
    dashboard: emptyDashboard,
    status: 'loading',
    scope: 'all',
    shownScope: 'all',
  }));
  let scope = 'all';
  let shownScope = 'all';
  let unansweredScope = '';
  let historyRequest: AbortController | undefined;

  const derive = () => {
    const { value, status } = figures.state.getState();
    const dashboard = withDailySeries(
      value,
      history.getState(),
      shownScope,
      now.calendar(),
      now.clock.millis(),
    );
    const isMissing = scope !== shownScope && scope === unansweredScope;
    state.setState({ dashboard, status: isMissing ? 'failed' : status, scope, shownScope });
  };
  figures.state.subscribe((now, before) => {
    // Whatever value comes after the scope has changed is that scope's.
    if (now.value !== before.value) shownScope = scope;
    derive();
  });
  history.subscribe(derive);

  const refreshHistory: DashboardData['refreshHistory'] = async () => {
    historyRequest?.abort();
    const request = (historyRequest = new AbortController());
    const query = `creatorId=${encodeURIComponent(scope)}`;
    try {
      const response = await service.send(`/api/revenue/history?${query}`, { signal: request.signal });
      if (!response.ok) return;
      const answer = (await response.json()) as RevenueHistoryMonth;
      if (historyRequest === request) history.setState(answer);
    } catch {
      // The figures stand without it.
    }
  };

  return {
    state,
    async load(wanted) {
      if (wanted !== scope) {
        scope = wanted;
        history.setState(emptyHistory, true);
      }
      unansweredScope = '';
      derive();
      const loadingHistory = refreshHistory();
      await figures.load(`/api/dashboard?creatorId=${encodeURIComponent(wanted)}`);
      if (wanted === scope) unansweredScope = wanted;
      derive();
      await loadingHistory;
    },
    setDashboard(update) {
      // A change to figures that are about to go is lost on them.
      if (typeof update !== 'function' || shownScope === scope) figures.set(update);
    },
    refreshHistory,
    stop() {
      figures.cancel();
      historyRequest?.abort();
    },
  };
}

const emptyHistory: RevenueHistoryMonth = {
  monthStart: '',
  monthEnd: '',
  creatorId: 'all',
  dailyStats: [],
  revenueEvents: [],
};

export const emptyDashboard: DashboardPayload = {
  totals: { fan_count: 0, total_spend_cents: 0, new_this_week: 0 },
  eventTotals: [],
  monthlyEventTotals: [],
  monthlyTotal: { amount_cents: 0, count: 0 },
  monthlyCreatorRevenue: [],
  monthlyCreatorBreakdown: [],
  allTimeCreatorBreakdown: [],
  allTimeTotal: { amount_cents: 0, count: 0 },
  allTimeEventTotals: [],
  allTimeFollowersTotal: 0,
  allTimeDailyRevenue: [],
  topFans: [],
  recentEvents: [],
  dailyRevenue: [],
  revenueGoal: null,
  yesterdayHighlights: { day: '', topCreator: null, topFan: null },
  smartLists: { whales: [], vip: [], cold: [], newFans: [], needsFollowUp: [] },
  smartListCounts: { whales: 0, vip: 0, cold: 0, newFans: 0, needsFollowUp: 0 },
};

/** Takes the month's days from the dashboard, else from the ledger's days, else from its single items. */
export function withDailySeries(
  dashboard: Dashboard,
  { creatorId, dailyStats, revenueEvents }: RevenueHistoryMonth,
  scope: string,
  calendar: Calendar,
  now: number,
): Dashboard {
  const counts = String(creatorId) === scope;
  const events = counts ? revenueEvents : [];
  if (dashboard.dailyRevenue.some(({ amount_cents }) => amount_cents > 0)) {
    return { ...dashboard, _revenueEvents: events.length ? events : (dashboard._revenueEvents ?? []) };
  }
  if (!counts) return dashboard;
  const fromStats = dailySeriesFromStats(dailyStats, scope);
  if (fromStats.length) return { ...dashboard, dailyRevenue: fromStats, _revenueEvents: events };
  const fromEvents = dailySeriesFromEvents(events, scope, calendar);
  if (!fromEvents.length) return dashboard;
  return {
    ...dashboard,
    dailyRevenue: fillMonthRevenueDays(fromEvents, calendar.dayOf(now)),
    _revenueEvents: events,
  };
}
