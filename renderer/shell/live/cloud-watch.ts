import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CloudHealth } from '../../../shared/accounts.ts';
import { type Clock, every } from '../../../shared/clock.ts';
import type { Service } from '../data/service.ts';

const interval = 30_000;
const unavailable = { code: 'health_unavailable', lastSuccessAt: null };

/** How the workspace's copy in the cloud stands; null until the first answer. */
export interface CloudWatch {
  state: StoreApi<{ health: CloudHealth | null }>;
  follow(): () => void;
}

export function watchCloud(service: Service, clock: Clock): CloudWatch {
  const state = createStore<{ health: CloudHealth | null }>(() => ({ health: null }));
  return {
    state,
    follow() {
      let gone = false;
      const ask = async () => {
        const response = await service.send('/api/cloud-health').catch(() => null);
        const answer = response?.ok
          ? ((await response.json().catch(() => null)) as CloudHealth | null)
          : null;
        // Without an answer nothing is verified, and whatever else was known still holds.
        if (!gone) {
          state.setState(({ health }) => ({
            health: answer ?? { ...(health ?? unavailable), status: 'degraded' },
          }));
        }
      };
      void ask();
      const asking = every(clock, interval, () => void ask());
      return () => {
        gone = true;
        asking.cancel();
        state.setState({ health: null });
      };
    },
  };
}

/** Whether there is a cloud that the window may speak of. */
export const hasCloud = (health: CloudHealth | null): boolean =>
  health !== null && health.code !== 'cloud_not_configured';

export interface Apart {
  /** Another workspace on this computer that has to be saved first. */
  inTheWay?: string;
}

/** Whether what is done here stays on this computer, although the workspace belongs to a cloud account. */
export function apartOf({ code, workspace }: CloudHealth): Apart | null {
  if (code === 'cloud_workspace_in_the_way') return { inTheWay: workspace };
  return code === 'cloud_sign_in_needed' ? {} : null;
}
