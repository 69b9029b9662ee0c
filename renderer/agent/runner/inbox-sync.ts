import type { DesktopBridge, OndiSyncRequest, PageOperationResult } from '../../../shared/desktop-bridge.ts';

export type SyncOndiOnce = (request: OndiSyncRequest) => Promise<PageOperationResult>;

/** Reads a creator's Fansly inbox. Whoever asks while it is being read gets that answer. */
export function createInboxSync(
  bridge: DesktopBridge,
  /** Hears each answer, whoever asked. */
  onAnswer: (creatorId: number, answer: PageOperationResult) => void,
): SyncOndiOnce {
  const running = new Map<number, Promise<PageOperationResult>>();
  return async (request) => {
    if (!bridge.syncOndi) return { ok: false, reason: 'desktop_bridge_unavailable' };
    const { creatorId } = request;
    let sync = running.get(creatorId);
    if (!sync) {
      sync = bridge.syncOndi(request).finally(() => running.delete(creatorId));
      sync.then(
        (answer) => onAnswer(creatorId, answer),
        () => undefined,
      );
      running.set(creatorId, sync);
    }
    return sync;
  };
}

export const syncGroupLimit = 100;
