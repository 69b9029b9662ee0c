import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DashboardPayload } from '../../../shared/dashboard.ts';
import { every, type Timer } from '../../../shared/clock.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import type { RealtimeHandlers } from '../../shell/live/realtime.ts';
import { isOwner } from '../../shell/state/session.ts';
import type { DashboardData } from './dashboard-data.ts';
import { currentScope, onScopeChange } from './scope.ts';

const pulseTime = 1_300;

export interface LiveDashboard {
  /** True for a moment after figures have come straight from Fansly. */
  pulse: StoreApi<{ pulsing: boolean }>;
  realtime: RealtimeHandlers;
  /** Keeps the figures those of the chosen scope, and fresh, until the function returned is called. */
  follow(): () => void;
}

/** Keeps the dashboard in step with the chosen scope, the service's pushes and the shell's syncs. */
export function createLiveDashboard(app: AppWindow, data: DashboardData): LiveDashboard {
  const pulse = createStore(() => ({ pulsing: false }));
  let ending: Timer | undefined;

  const adopt = (scope: string, { isRealtime, ...dashboard }: DashboardPayload) => {
    if (scope === currentScope(app)) {
      data.setDashboard(dashboard);
      void data.refreshHistory();
    }
    return isRealtime;
  };
  const pulseIf = (isRealtime = false) => {
    if (!isRealtime) return;
    ending?.cancel();
    pulse.setState({ pulsing: true });
    ending = app.environment.clock.after(pulseTime, () => pulse.setState({ pulsing: false }));
  };

  return {
    pulse,
    realtime: {
      // The service sends all creators' figures along; one creator's have to be asked for, since pushes may be lost.
      connect() {
        const scope = currentScope(app);
        void (scope === 'all' ? data.refreshHistory() : data.load(scope));
      },
      'dashboard:update': (payload) => pulseIf(adopt('all', payload)),
      'dashboard:update:creator'({ creatorId, dashboard, isRealtime }) {
        if (String(creatorId) !== currentScope(app)) return;
        adopt(String(creatorId), dashboard);
        pulseIf(isRealtime);
      },
    },
    follow() {
      let scope = '';
      let lastSync = '';
      const reload = () => void data.load(scope);
      const today = () => app.calendar.getState().calendar.dayOf(app.fanslyClock.millis());
      let day = today();
      // What is the month's, or is left of a goal, is so on its day.
      const followDay = () => {
        if (day === today()) return;
        day = today();
        reload();
      };
      const days = every(app.environment.clock, 30_000, followDay);
      const followScope = () => {
        const wanted = currentScope(app);
        if (wanted === scope) return;
        scope = wanted;
        reload();
      };
      // Managers get no pushes; a creator's new sync time tells them that there are new figures.
      const followSyncs = () => {
        if (isOwner(app.session.state.getState().auth.agency)) return;
        const latest = app.workspace.creators.state
          .getState()
          .value.map(({ last_sync_at }) => last_sync_at ?? '')
          .join();
        if (lastSync && latest !== lastSync) reload();
        lastSync = latest;
      };
      followScope();
      const stops = [
        onScopeChange(app, followScope),
        app.workspace.creators.state.subscribe(followSyncs),
        app.calendar.subscribe(followDay),
        () => days.cancel(),
      ];
      return () => {
        stops.forEach((stop) => stop());
        data.stop();
      };
    },
  };
}
