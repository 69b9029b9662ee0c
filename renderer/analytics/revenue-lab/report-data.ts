import { createStore, type StoreApi } from 'zustand/vanilla';
import type { RevenueLabReport } from '../../../shared/revenue-lab.ts';
import { messageOf, readObject, textOr, type Service } from '../../shell/data/service.ts';
import type { DashboardData, DashboardState } from '../data/dashboard-data.ts';

export interface ReportState {
  /** The address of the report that the screen asks for; empty while it doesn't show. */
  wanted: string;
  report: RevenueLabReport | null;
  /** Where the report came from. It stays on screen until the wanted one is there. */
  shown: string;
  loading: boolean;
  error: string;
}

export interface ReportData {
  state: StoreApi<ReportState>;
  show(scope: string, days: number): void;
  /** Reads what the screen wants now, whatever it wanted when the caller's work began. */
  reload: () => Promise<void>;
  leave(): void;
}

const nothing: ReportState = { wanted: '', report: null, shown: '', loading: false, error: '' };

/** The report on screen. It is read anew with every sale. */
export function createReportData(service: Service, dashboard: DashboardData): ReportData {
  const state = createStore<ReportState>(() => nothing);
  const { getState, setState } = state;
  let running: AbortController | undefined;

  /** A quiet load changes the screen only by what it brings. */
  async function load({ quietly = false } = {}) {
    const { wanted, loading } = getState();
    if (!wanted) return;
    const isQuiet = quietly && !loading;
    running?.abort();
    const request = (running = new AbortController());
    if (!isQuiet) setState({ loading: true, error: '' });
    try {
      const response = await service.send(wanted, { signal: request.signal });
      const body = await readObject(response);
      if (!response.ok) throw new Error(textOr(body.error, `Revenue Lab error (${response.status})`));
      if (running !== request) return;
      const report = body as unknown as RevenueLabReport;
      setState({ report, shown: wanted, loading: false, error: '' });
    } catch (error) {
      if (running !== request || isQuiet) return;
      setState({ report: null, shown: '', loading: false, error: messageOf(error, 'Revenue Lab error') });
    }
  }

  dashboard.state.subscribe((now, before) => {
    if (now.shownScope === before.shownScope && latestSales(now) !== latestSales(before)) {
      void load({ quietly: true });
    }
  });

  return {
    state,
    show(scope, days) {
      setState({ wanted: `/api/revenue-lab?creatorId=${encodeURIComponent(scope)}&days=${days}` });
      void load();
    },
    reload: () => load(),
    leave() {
      running?.abort();
      running = undefined;
      setState(nothing);
    },
  };
}

const latestSales = ({ dashboard }: DashboardState) => dashboard.recentEvents.map(({ id }) => id).join();
