import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import type { Workspace } from '../state/workspace.ts';

/** What the service pushes, by event; each screen that shows live data adds its own. */
export interface RealtimeEvents {
  'creators:update': CreatorWithStats[];
  'purchase:detected': unknown;
}

export type RealtimeHandlers = { [Event in keyof RealtimeEvents]: (payload: RealtimeEvents[Event]) => void };

export const realtimeHandlers = (workspace: Workspace, bridge: DesktopBridge): RealtimeHandlers => ({
  'creators:update': (creators) => workspace.creators.set(creators),
  // The shell knows which purchases it has announced already, so it decides whether this one is news.
  'purchase:detected': (purchase) => bridge.notifyPurchaseAlert?.(purchase),
});

/** Joins the agency's channel with the session cookie; the client's code is only loaded for those who may. */
export function joinRealtime(handlers: RealtimeHandlers): () => void {
  let stopped = false;
  let leave: (() => void) | undefined;
  void import('socket.io-client').then(
    ({ io }) => {
      if (stopped) return;
      const socket = io({ withCredentials: true });
      for (const [event, handler] of Object.entries(handlers)) socket.on(event, handler);
      leave = () => socket.disconnect();
    },
    () => undefined,
  );
  return () => {
    stopped = true;
    leave?.();
  };
}
