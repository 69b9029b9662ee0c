import type { AppWindow } from '../../shell/app-window.ts';
import { workspaceOf } from '../../shell/state/session.ts';

/**
 * Which day's brief the user has had on this device. The service knows it too, but where the workspace lives in the
 * cloud only until it ends.
 */
export function createSeenBriefs({ environment: { bridge }, session }: AppWindow) {
  const read = async () => (await bridge.getFeaturePreferences?.().catch(() => undefined))?.briefDays ?? {};
  const reader = () => {
    const { user, agency } = session.state.getState().auth;
    return `${user?.email} ${workspaceOf(agency)}`;
  };
  return {
    has: async (day: string): Promise<boolean> => (await read())[reader()] === day,
    async note(day: string): Promise<void> {
      const briefDays = { ...(await read()), [reader()]: day };
      await bridge.setFeaturePreferences?.({ briefDays }).catch(() => undefined);
    },
  };
}
