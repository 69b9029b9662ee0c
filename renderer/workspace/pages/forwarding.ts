/*
 * Sorts what a creator's page reports to where it is used. Visible revenue, earnings payloads and
 * the sign-in hint go over the bridge, while the follower count is posted to the service. One
 * reading runs through the revenue step, then the follower step, then the hint. The only state is
 * the last revenue totals per creator, which hold back repeats.
 */
import { isSameHandle } from '../../../shared/fansly/handles.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import type { PageReading } from './page-state.ts';

/** Hands on what a page tells that the shell or the service has use for. */
export function createForwarding({
  service,
  workspace,
  environment: { bridge },
}: Pick<AppWindow, 'service' | 'workspace' | 'environment'>) {
  const lastRevenue = new Map<number, string>();

  function forwardVisibleRevenue(creatorId: number, { visibleRevenue }: PageReading) {
    if (!visibleRevenue || visibleRevenue.hasExplicitTotal !== true || !bridge.submitVisibleRevenue) return;
    // Totals are compared as JSON text, so the same numbers with their keys in another order count
    // as a change.
    const totals = JSON.stringify(visibleRevenue.totals ?? {});
    if (lastRevenue.get(creatorId) === totals) return;
    lastRevenue.set(creatorId, totals);
    bridge.submitVisibleRevenue(creatorId, visibleRevenue);
  }

  /** Other people's pages tell of their followers as well. */
  function postFollowerCount(creatorId: number, snapshot: PageReading) {
    const followersCount = Number(snapshot.followersCount);
    const creator = workspace.creators.state.getState().value.find(({ id }) => id === creatorId);
    // A missing count becomes NaN and a count of 0 is falsy, so neither is posted. The address
    // must also match the creator's own handle, or a stranger's followers would be booked to this
    // creator.
    if (!followersCount || !isSameHandle(snapshot.url ?? null, creator?.handle ?? null)) return;
    const body = { creatorId, followersCount };
    service.send('/api/creator-metrics', { method: 'POST', body }).catch(() => undefined);
  }

  return {
    earnings: (creatorId: number, payload: unknown) => bridge.submitEarningsApi?.(creatorId, payload),
    snapshot(creatorId: number, snapshot: PageReading) {
      forwardVisibleRevenue(creatorId, snapshot);
      postFollowerCount(creatorId, snapshot);
      if (snapshot.loggedInHint) bridge.notifyFanslySessionReady?.(creatorId);
    },
  };
}
