import { useCallback, useEffect, useState } from 'react';
import type { CloudHealth } from '../../../shared/accounts.ts';
import { every } from '../../../shared/clock.ts';
import type { PurchaseNotificationHealth } from '../../../shared/desktop-bridge.ts';
import { useAppWindow } from '../../shell/window-context.tsx';

const cloudInterval = 30_000;
const alertInterval = 15_000;
const unavailable: CloudHealth = { status: 'degraded', code: 'health_unavailable', lastSuccessAt: null };

/** How the cloud sync stands; null until the first answer. */
export function useCloudHealth(): CloudHealth | null {
  const { service, environment } = useAppWindow();
  const [health, setHealth] = useState<CloudHealth | null>(null);
  useEffect(() => {
    let gone = false;
    const poll = async () => {
      const response = await service.send('/api/cloud-health').catch(() => null);
      const answer = response?.ok ? await (response.json() as Promise<CloudHealth>).catch(() => null) : null;
      if (!gone) setHealth(answer ?? unavailable);
    };
    void poll();
    const polling = every(environment.clock, cloudInterval, () => void poll());
    return () => {
      gone = true;
      polling.cancel();
    };
  }, [service, environment]);
  return health;
}

/** How live purchase alerts stand, and their test; null outside the desktop app. */
export function useAlertHealth() {
  const { bridge, clock } = useAppWindow().environment;
  const [health, setHealth] = useState<PurchaseNotificationHealth | null>(null);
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
      clock.after(900, read);
    },
  };
}
