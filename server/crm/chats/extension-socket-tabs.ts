import { randomBytes } from 'node:crypto';
import { WebSocket } from 'ws';
import type { Clock } from '../../base/clock.ts';

/** What a browser tab has registered for: one creator's chats, or the chat with one fan. */
export interface Tab {
  agencyId: number;
  creatorId: number;
  /** Null accepts events of every fan of the creator, and receives no drafts. */
  platformFanId: string | null;
  /** Proves that an event comes from the tab's latest registration. */
  capabilityNonce: string;
}

export interface Draft {
  /** Our own id of the fan. */
  fanId: number;
  body: string;
}

export type DraftOutcome = 'acknowledged' | 'draft_ack_timeout' | 'extension_disconnected';

const acknowledgeWithinMs = 5000;

export type ExtensionTabs = ReturnType<typeof createExtensionTabs>;

/** The registered tabs, in the order in which they first registered, and the drafts handed to them. */
export function createExtensionTabs(clock: Clock) {
  const tabs = new Map<WebSocket, Tab>();
  const pending = new Map<string, { socket: WebSocket; finish: (outcome: DraftOutcome) => void }>();

  return {
    register(socket: WebSocket, tab: Omit<Tab, 'capabilityNonce'>): Tab {
      const registered = { ...tab, capabilityNonce: randomBytes(24).toString('hex') };
      tabs.set(socket, registered);
      return registered;
    },
    tabOf: (socket: WebSocket): Tab | undefined => tabs.get(socket),

    /** Hands a draft to the tab that shows the fan's chat; null when there is none. */
    sendDraft(
      to: Pick<Tab, 'agencyId' | 'creatorId'> & { platformFanId: string },
      draft: Draft,
    ): Promise<DraftOutcome> | null {
      const [socket] =
        [...tabs].find(
          ([socket, tab]) =>
            socket.readyState === WebSocket.OPEN &&
            tab.agencyId === to.agencyId &&
            tab.creatorId === to.creatorId &&
            tab.platformFanId === to.platformFanId,
        ) ?? [];
      if (!socket) return null;
      const requestId = `draft:${draft.fanId}:${clock.millis()}:${randomBytes(6).toString('hex')}`;
      return new Promise((resolve) => {
        const timer = clock.after(acknowledgeWithinMs, () => finish('draft_ack_timeout'));
        const finish = (outcome: DraftOutcome) => {
          timer.cancel();
          pending.delete(requestId);
          resolve(outcome);
        };
        pending.set(requestId, { socket, finish });
        socket.send(JSON.stringify({ type: 'draft', requestId, payload: draft }));
      });
    },
    /** Only the tab that got a draft can acknowledge it. */
    acknowledge(socket: WebSocket, requestId: string): void {
      const draft = pending.get(requestId);
      if (draft?.socket === socket) draft.finish('acknowledged');
    },

    forget(socket: WebSocket): void {
      tabs.delete(socket);
      for (const draft of [...pending.values()]) {
        if (draft.socket === socket) draft.finish('extension_disconnected');
      }
    },
  };
}
