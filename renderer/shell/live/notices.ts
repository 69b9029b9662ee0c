import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock, Timer } from '../../../shared/clock.ts';
import type { DesktopBridge, FanslySessionHealth, PurchaseAlert } from '../../../shared/desktop-bridge.ts';
import type { Navigation } from '../state/navigation.ts';

const toastTime = 6_500;

export interface NoticesState {
  /** The last purchase, while its toast shows. */
  purchase: PurchaseAlert | null;
  /** Creators whose Fansly session needs a new login. */
  sessions: FanslySessionHealth[];
}

/** What the desktop shell wants the user to know. */
export interface Notices {
  state: StoreApi<NoticesState>;
  start(): void;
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

  const hidePurchase = () => {
    hiding?.cancel();
    state.setState({ purchase: null });
  };
  const applySession = (health: FanslySessionHealth) =>
    state.setState(({ sessions }) => ({ sessions: withSession(sessions, health) }));

  return {
    state,
    hidePurchase,
    start() {
      bridge.onPurchaseAlert?.((purchase) => {
        playChime();
        hiding?.cancel();
        state.setState({ purchase });
        hiding = clock.after(toastTime, hidePurchase);
      });
      bridge.onPurchaseOpen?.(({ creatorId }) => navigation.openFansly(creatorId));
      bridge.onFanslySessionOpen?.(({ creatorId }) => navigation.openFansly(creatorId));
      if (!bridge.onFanslySessionState) return;
      // Changes that arrive before the first answer are newer than what it holds.
      const changed = new Set<number>();
      bridge.onFanslySessionState((health) => {
        changed.add(health.creatorId);
        applySession(health);
      });
      void bridge.getFanslySessionHealth?.().then(
        ({ sessions }) => sessions.filter(({ creatorId }) => !changed.has(creatorId)).forEach(applySession),
        () => undefined,
      );
    },
  };
}

export function withSession(sessions: FanslySessionHealth[], health: FanslySessionHealth) {
  if (!health.creatorId) return sessions;
  const others = sessions.filter(({ creatorId }) => creatorId !== health.creatorId);
  return health.status === 'login_required' ? [...others, health] : others;
}
