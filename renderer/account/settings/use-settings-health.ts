/*
 * Polls the desktop bridge for the health of purchase alerts every 15 seconds while mounted, and
 * starts a test alert on request.
 */
import { useCallback, useEffect, useState } from 'react';
import { every } from '../../../shared/clock.ts';
import type { PurchaseNotificationHealth } from '../../../shared/desktop-bridge.ts';
import { useAppWindow } from '../../shell/window-context.tsx';

const alertInterval = 15_000;

/** How live purchase alerts stand, and their test; null outside the desktop app. */
export function useAlertHealth() {
  const { bridge, clock } = useAppWindow().environment;
  const [health, setHealth] = useState<PurchaseNotificationHealth | null>(null);
  // A failed or empty answer leaves the last known health in place.
  const read = useCallback(
    () =>
      void bridge.getPurchaseNotificationHealth?.().then(
        (answer) => answer && setHealth(answer),
        () => undefined,
      ),
    [bridge],
  );
  useEffect(() => {
    read();
    const polling = every(clock, alertInterval, read);
    return () => polling.cancel();
  }, [read, clock]);
  return {
    health,
    test() {
      bridge.testPurchaseAlert?.();
      // Reads again 900 ms after the test instead of waiting for the next poll.
      clock.after(900, read);
    },
  };
}
