import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { DashboardPayload } from '../../../shared/dashboard.ts';

/** What the service pushes, by event. */
export interface RealtimeEvents {
  /** The channel is open, for the first time or again: what was pushed meanwhile is lost. */
  connect: void;
  'creators:update': CreatorWithStats[];
  'dashboard:update': DashboardPayload;
  'dashboard:update:creator': { creatorId: number; dashboard: DashboardPayload; isRealtime: boolean };
  'fan:update': unknown;
  'purchase:detected': unknown;
}

export type RealtimeHandlers = { [Event in keyof RealtimeEvents]?: (payload: RealtimeEvents[Event]) => void };

/** Joins the agency's channel with the session cookie; the client's code is only loaded for those who may. */
export function joinRealtime(listeners: readonly RealtimeHandlers[]): () => void {
  let stopped = false;
  let leave: (() => void) | undefined;
  void import('socket.io-client').then(
    ({ io }) => {
      if (stopped) return;
      const socket = io({ withCredentials: true });
      for (const [event, handler] of listeners.flatMap((handlers) => Object.entries(handlers))) {
        socket.on(event, handler);
      }
      leave = () => socket.disconnect();
    },
    () => undefined,
  );
  return () => {
    stopped = true;
    leave?.();
  };
}
