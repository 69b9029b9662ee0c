import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock, Timer } from '../../../shared/clock.ts';
import type { DesktopBridge, FanslySessionHealth, PurchaseAlert } from '../../../shared/desktop-bridge.ts';
import type { Navigation } from '../state/navigation.ts';

const toastTime = 6_500;

export interface NoticesState {
  /** The last purchase, while its toast shows. */
  purchase: PurchaseAlert | null;
  /** Creators whose Fansly session needs a new login, or is signed in to another account than theirs. */
  sessions: FanslySessionHealth[];
}

/** What the desktop shell wants the user to know. */
export interface Notices {
  state: StoreApi<NoticesState>;
  start(): void;
  /** Asks the shell whose session needs a new login, of the creators that the user may see now. */
  refreshSessions(): void;
  hidePurchase(): void;
}

export function createNotices(
  bridge: DesktopBridge,
  clock: Clock,
  navigation: Navigation,
  playChime: () => void,
): Notices {
  const state = createStore<NoticesState>(() => ({ purchase: null, sessions: [] }));
  let hiding: Timer | undefined;
  let heard = 0;

  const hidePurchase = () => {
    hiding?.cancel();
    state.setState({ purchase: null });
  };
  function refreshSessions() {
    const before = heard;
    void bridge.getFanslySessionHealth?.().then(
      // A change that has arrived meanwhile is newer than the answer.
      ({ sessions }) => (before === heard ? state.setState({ sessions }) : refreshSessions()),
      () => undefined,
    );
  }

  return {
    state,
    hidePurchase,
    refreshSessions,
    start() {
      bridge.onPurchaseAlert?.((purchase) => {
        playChime();
        hiding?.cancel();
        state.setState({ purchase });
        hiding = clock.after(toastTime, hidePurchase);
      });
      bridge.onPurchaseNamed?.((named) => {
        const shown = state.getState().purchase;
        if (shown?.fingerprint === named.fingerprint && shown.creatorId === named.creatorId)
          state.setState({ purchase: named });
      });
      bridge.onPurchaseOpen?.(({ creatorId }) => navigation.openFansly(creatorId));
      bridge.onFanslySessionOpen?.(({ creatorId }) => navigation.openFansly(creatorId));
      bridge.onFanslySessionState?.((health) => {
        heard++;
        state.setState(({ sessions }) => ({ sessions: withSession(sessions, health) }));
      });
      refreshSessions();
    },
  };
}

/** Each creator keeps her place until she is settled: the notice names the first, and must not change under a click. */
export function withSession(sessions: FanslySessionHealth[], health: FanslySessionHealth) {
  if (!health.creatorId) return sessions;
  const isHers = ({ creatorId }: FanslySessionHealth) => creatorId === health.creatorId;
  if (health.status === 'active') return sessions.filter((known) => !isHers(known));
  return sessions.some(isHers)
    ? sessions.map((known) => (isHers(known) ? health : known))
    : [...sessions, health];
}
