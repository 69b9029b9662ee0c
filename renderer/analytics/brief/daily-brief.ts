import { createStore, type StoreApi } from 'zustand/vanilla';
import type { YesterdayReport } from '../../../shared/dashboard.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { creatorSets } from '../../shell/state/creator-sets.ts';
import { isOwner } from '../../shell/state/session.ts';
import { createSeenBriefs } from './seen-briefs.ts';

export interface DailyBrief {
  /** The report while its dialog shows. */
  state: StoreApi<{ report: YesterdayReport | null }>;
  /** Offers the brief when the preferences allow it, until the function returned is called. */
  offer(): () => void;
  close: () => void;
  /** Somebody has come back to the window: at the first time of a new day the brief is offered again. */
  noteFocus: () => void;
}

/**
 * Yesterday's report. The service decides whether it is still news to this user. It opens before the day's first sync has
 * read all that yesterday brought, and follows that sync for as long as it shows.
 */
export function createDailyBrief(app: AppWindow): DailyBrief {
  const { service, preferences, session, workspace } = app;
  const seen = createSeenBriefs(app);
  const state = createStore<{ report: YesterdayReport | null }>(() => ({ report: null }));
  // A new agency has had no yesterday: it is welcomed instead.
  const hasCreators = () => creatorSets(workspace.creators.state.getState().value).kept.length > 0;
  const today = () => app.calendar.getState().calendar.dayOf(app.fanslyClock.millis());
  let offerAgain = () => {};
  const close = () => state.setState({ report: null });
  const read = async () => {
    const response = await service.send('/api/dashboard/yesterday-report').catch(() => null);
    const answer: unknown = response?.ok ? await response.json().catch(() => null) : null;
    return (answer ?? {}) as { shouldShow?: boolean; report?: YesterdayReport };
  };
  return {
    state,
    close,
    noteFocus: () => offerAgain(),
    offer() {
      let wasDue = false;
      let lookedOn = today();
      let stopped = false;
      let asking = false;
      const isOpen = () => state.getState().report !== null;
      const ask = async () => {
        if (asking) return;
        asking = true;
        const wasOpen = isOpen();
        const { shouldShow, report } = await read();
        asking = false;
        if (!report) return;
        const isNews = !wasOpen && shouldShow && !(await seen.has(report.reportDay));
        // Whoever has closed it meanwhile is done with it.
        if (stopped || !(wasOpen ? isOpen() : isNews)) return;
        state.setState({ report });
        if (isNews) void seen.note(report.reportDay);
      };
      const follow = () => {
        const { features, featuresLoaded } = preferences.state.getState();
        const { status } = workspace.creators.state.getState();
        const isDue = featuresLoaded && features.dailyBriefAutoOpen && status !== 'loading';
        if (isDue && !wasDue && isOwner(session.state.getState().auth.agency) && hasCreators()) void ask();
        wasDue = isDue;
      };
      follow();
      offerAgain = () => {
        if (lookedOn === today()) return;
        lookedOn = today();
        wasDue = false;
        follow();
      };
      const stops = [
        preferences.state.subscribe(follow),
        workspace.creators.state.subscribe(follow),
        // The list comes anew with each sync, and every few seconds.
        workspace.creators.state.subscribe(() => isOpen() && void ask()),
      ];
      return () => {
        stopped = true;
        offerAgain = () => {};
        stops.forEach((stop) => stop());
        close();
      };
    },
  };
}
