import { createStore, type StoreApi } from 'zustand/vanilla';
import type { YesterdayReport } from '../../../shared/dashboard.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { creatorSets } from '../../shell/state/creator-sets.ts';
import { isOwner } from '../../shell/state/session.ts';

export interface DailyBrief {
  /** The report while its dialog shows. */
  state: StoreApi<{ report: YesterdayReport | null }>;
  /** Offers the brief when the preferences allow it, until the function returned is called. */
  offer(): () => void;
  close: () => void;
}

/** Yesterday's report. The service decides whether it is still news to this user. */
export function createDailyBrief({ service, preferences, session, workspace }: AppWindow): DailyBrief {
  const state = createStore<{ report: YesterdayReport | null }>(() => ({ report: null }));
  // A new agency has had no yesterday: it is welcomed instead.
  const hasCreators = () => creatorSets(workspace.creators.state.getState().value).kept.length > 0;
  const close = () => state.setState({ report: null });
  return {
    state,
    close,
    offer() {
      let wasDue = false;
      let stopped = false;
      const ask = async () => {
        const response = await service.send('/api/dashboard/yesterday-report').catch(() => null);
        if (!response?.ok || stopped) return;
        const { shouldShow, report } = (await response.json().catch(() => ({}))) as {
          shouldShow?: boolean;
          report?: YesterdayReport;
        };
        if (shouldShow && report && !stopped) state.setState({ report });
      };
      const follow = () => {
        const { features, featuresLoaded } = preferences.state.getState();
        const { status } = workspace.creators.state.getState();
        const isDue = featuresLoaded && features.dailyBriefAutoOpen && status !== 'loading';
        if (isDue && !wasDue && isOwner(session.state.getState().auth.agency) && hasCreators()) void ask();
        wasDue = isDue;
      };
      follow();
      const stops = [preferences.state.subscribe(follow), workspace.creators.state.subscribe(follow)];
      return () => {
        stopped = true;
        stops.forEach((stop) => stop());
        close();
      };
    },
  };
}
