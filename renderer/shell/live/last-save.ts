/*
 * Tells how far the last upload has come while somebody quits or logs out. The desktop bridge
 * pushes the progress of a quit; that of a log-out is polled from the service until the session
 * says it is over. Both feed one `leaving` state, whose `way` also decides where `leaveNow` goes.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CloudHealth } from '../../../shared/accounts.ts';
import { type Clock, every } from '../../../shared/clock.ts';
import type { CrmDesktop, LastSave } from '../../../shared/desktop-bridge.ts';
import type { Service } from '../data/service.ts';
import type { Session } from '../state/session.ts';

const askEveryMs = 1000;

/** Somebody leaves, and their latest work is still on its way to the cloud. */
export interface Leaving {
  way: 'quit' | 'logout';
  /** 0 to 100. */
  percent: number;
}

export interface LastSaveWatch {
  state: StoreApi<{ leaving: Leaving | null }>;
  /** Doesn't wait for the save. */
  leaveNow(): void;
  start(): void;
}

export function watchLastSave(deps: {
  bridge: Partial<CrmDesktop>;
  service: Service;
  session: Pick<Session, 'state'>;
  clock: Clock;
}): LastSaveWatch {
  const { bridge, service, session, clock } = deps;
  const state = createStore<{ leaving: Leaving | null }>(() => ({ leaving: null }));
  // One of 3 bytes sent gives 33; with a total of 0 the percentage is 0 rather than a division by
  // zero.
  const show = (way: Leaving['way'], { sent, bytes }: LastSave) =>
    state.setState({ leaving: { way, percent: bytes ? Math.floor((sent / bytes) * 100) : 0 } });

  /** A log-out that takes no time needs no words. */
  function followLogout(): void {
    const ask = async () => {
      const response = await service.send('/api/cloud-health').catch(() => null);
      const health = response?.ok ? ((await response.json().catch(() => null)) as CloudHealth | null) : null;
      // The log-out may have ended while the answer was on its way; showing it then would leave a
      // notice that nothing clears.
      if (health?.upload && session.state.getState().isLoggingOut) show('logout', health.upload);
    };
    const asking = every(clock, askEveryMs, () => void ask());
    // A store's `subscribe` doesn't call its listener at once, so `stop` is set before it is used.
    const stop = session.state.subscribe(({ isLoggingOut }) => {
      if (isLoggingOut) return;
      asking.cancel();
      stop();
      state.setState({ leaving: null });
    });
  }

  return {
    state,
    leaveNow() {
      if (state.getState().leaving?.way === 'quit') void bridge.quitNow?.();
      else
        void service.send('/api/auth/logout', { method: 'POST', body: { leaveNow: true } }).catch(() => null);
    },
    start() {
      bridge.onLastSave?.((progress) => show('quit', progress));
      // Only the change to logging out counts, or another session update during it would start a
      // second poll.
      session.state.subscribe(({ isLoggingOut }, before) => {
        if (isLoggingOut && !before.isLoggingOut) followLogout();
      });
    },
  };
}
