/**
 * Has Fansly tell its newest notifications. Nothing here reads the answer: the shell sees it pass, and finds the sales.
 */
import type { PageContext } from '../context.ts';
import type { Gateway, RequestPriority } from '../gateway/gateway.ts';

const PURCHASE_NOTIFICATION_POLL_MS = 60_000;
const PURCHASE_NOTIFICATION_MIN_GAP_MS = 30_000;

export interface NotificationsRead {
  /** True when Fansly answered; false when the read failed or wasn't due. */
  pollFanslyPurchaseNotifications(options?: { force?: boolean }): Promise<boolean>;
  /** Reads those behind this one. */
  readOlderNotifications(before: string): Promise<boolean>;
  /** Reads them every minute from now on. */
  schedulePurchaseNotificationPoll(): void;
}

interface ReadNeeds extends Pick<PageContext, 'clock' | 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'readFanslyApiHeaders' | 'isReadyForOwnWork'>;
}

export function createNotificationsRead({ clock, site, gateway }: ReadNeeds): NotificationsRead {
  let isReading = false;
  let startedAt = 0;

  async function pollFanslyPurchaseNotifications({ force = false } = {}) {
    const gap = force ? PURCHASE_NOTIFICATION_MIN_GAP_MS : PURCHASE_NOTIFICATION_POLL_MS - 100;
    const isDue = clock.millis() - startedAt >= gap;
    if (isReading || !isDue || !gateway.isReadyForOwnWork()) return false;
    isReading = true;
    startedAt = clock.millis();
    return read('0', 0).finally(() => (isReading = false));
  }

  async function read(before: string, dovraPriority: RequestPriority) {
    const query = new URLSearchParams({ before, after: '0', type: '', 'ngsw-bypass': 'true' });
    try {
      const response = await gateway.dovraFanslyFetch(`${site.apiOrigin}/api/v1/notifications?${query}`, {
        credentials: 'include',
        cache: 'no-store',
        headers: gateway.readFanslyApiHeaders(),
        dovraPriority,
      });
      await response.arrayBuffer();
      return response.ok;
    } catch {
      return false;
    }
  }

  function schedulePurchaseNotificationPoll() {
    clock.after(PURCHASE_NOTIFICATION_POLL_MS, () => {
      void pollFanslyPurchaseNotifications().then(schedulePurchaseNotificationPoll);
    });
  }

  return {
    pollFanslyPurchaseNotifications,
    // There may be hundreds of pages, and nobody waits for them.
    readOlderNotifications: (before) => read(before, 'idle'),
    schedulePurchaseNotificationPoll,
  };
}
