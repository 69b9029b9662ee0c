import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CloudHealth } from '../../../shared/accounts.ts';
import { type Clock, every } from '../../../shared/clock.ts';
import type { Service } from '../data/service.ts';

const interval = 60_000;

export interface Apart {
  /** Another workspace on this computer that has to be saved first. */
  inTheWay?: string;
}

/** Whether what is done here stays on this computer, although the workspace belongs to a cloud account. */
export interface ApartWatch {
  state: StoreApi<{ apart: Apart | null }>;
  follow(): () => void;
}

export function watchForApartWorkspace(service: Service, clock: Clock): ApartWatch {
  const state = createStore<{ apart: Apart | null }>(() => ({ apart: null }));
  return {
    state,
    follow() {
      let gone = false;
      const ask = async () => {
        const answer = await service.send('/api/cloud-health').catch(() => null);
        const health = answer?.ok ? ((await answer.json().catch(() => null)) as CloudHealth | null) : null;
        if (health && !gone) state.setState({ apart: apartOf(health) });
      };
      void ask();
      const asking = every(clock, interval, () => void ask());
      return () => {
        gone = true;
        asking.cancel();
        state.setState({ apart: null });
      };
    },
  };
}

function apartOf({ code, workspace }: CloudHealth): Apart | null {
  if (code === 'cloud_workspace_in_the_way') return { inTheWay: workspace };
  return code === 'cloud_sign_in_needed' ? {} : null;
}
