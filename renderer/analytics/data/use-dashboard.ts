/*
 * Gives the analytics screens the badge of their last sync. A timer stores the current time once a
 * minute, the render that follows passes it to lastSyncBadge, and the pulsing flag is read from a
 * zustand store handed in by the caller.
 */
import { useEffect, useState } from 'react';
import { useStore, type StoreApi } from 'zustand';
import { every } from '../../../shared/clock.ts';
import { lastSyncBadge } from '../../shell/state/last-sync.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useCreators } from '../../shell/window-context.tsx';
import type { DashboardData } from './dashboard-data.ts';

/** What the analytics screens are given. */
export interface AnalyticsProps {
  data: DashboardData;
  pulse: StoreApi<{ pulsing: boolean }>;
}

/** The badge of the last sync, which ages while the screen is open. */
export function useStatusBadge(scope: string, pulse: AnalyticsProps['pulse']) {
  const clock = useAppWindow().fanslyClock;
  const { t } = useTexts();
  const { working } = useCreators();
  // The function form reads the clock for the first render and not again on later ones.
  const [now, setNow] = useState(() => clock.millis());
  useEffect(() => {
    // Without this tick nothing here would start a new render as time passes, and the badge would
    // keep the age it had.
    const timer = every(clock, 60_000, () => setNow(clock.millis()));
    return () => timer.cancel();
  }, [clock]);
  return {
    statusBadge: lastSyncBadge(working, scope, now, t),
    statusBadgePulse: useStore(pulse, ({ pulsing }) => pulsing),
  };
}
