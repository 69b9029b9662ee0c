import type { WebviewSnapshot } from '../../../shared/fansly/host-messages.ts';
import type { AppWindow } from '../../shell/app-window.ts';

/** Hands on what a page tells that the shell or the service has use for. */
export function createForwarding({
  service,
  environment: { bridge },
}: Pick<AppWindow, 'service' | 'environment'>) {
  const lastRevenue = new Map<number, string>();

  function forwardVisibleRevenue(creatorId: number, { visibleRevenue }: Partial<WebviewSnapshot>) {
    if (!visibleRevenue || visibleRevenue.hasExplicitTotal !== true || !bridge.submitVisibleRevenue) return;
    const totals = JSON.stringify(visibleRevenue.totals ?? {});
    if (lastRevenue.get(creatorId) === totals) return;
    lastRevenue.set(creatorId, totals);
    bridge.submitVisibleRevenue(creatorId, visibleRevenue);
  }

  function postFollowerCount(creatorId: number, snapshot: Partial<WebviewSnapshot>) {
    const followersCount = Number(snapshot.followersCount);
    if (!followersCount) return;
    const body = { creatorId, followersCount };
    service.send('/api/creator-metrics', { method: 'POST', body }).catch(() => undefined);
  }

  return {
    earnings: (creatorId: number, payload: unknown) => bridge.submitEarningsApi?.(creatorId, payload),
    snapshot(creatorId: number, snapshot: Partial<WebviewSnapshot>) {
      forwardVisibleRevenue(creatorId, snapshot);
      postFollowerCount(creatorId, snapshot);
      if (snapshot.loggedInHint) bridge.notifyFanslySessionReady?.(creatorId);
    },
  };
}
