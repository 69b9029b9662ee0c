/*
 * Hands one AppWindow down through React context and turns its stores into hooks for the screens.
 * The hooks reach the window through useAppWindow, so they need the provider above them. Most of
 * them subscribe to one store; useToday joins the clock and the calendar into a day that renews
 * itself.
 */
import { createContext, useCallback, useContext, useMemo, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { every } from '../../shared/clock.ts';
import type { AppWindow } from './app-window.ts';
import { hasCloud } from './live/cloud-watch.ts';
import { creatorSets } from './state/creator-sets.ts';

const WindowContext = createContext<AppWindow | null>(null);

export const AppWindowProvider = WindowContext;

export function useAppWindow(): AppWindow {
  const app = useContext(WindowContext);
  if (!app) throw new Error('This screen needs the app window around it');
  return app;
}

export const useAuth = () => useStore(useAppWindow().session.state, ({ auth }) => auth);

export const useHasCloud = () => useStore(useAppWindow().cloud.state, ({ health }) => hasCloud(health));

export const usePreferences = () => useStore(useAppWindow().preferences.state);

/**
 * The sets are worked out again only when the store holds a new value. The returned object itself
 * is new on each render, so depend on its members and not on the whole.
 */
export function useCreators() {
  const { value, status } = useStore(useAppWindow().workspace.creators.state);
  const sets = useMemo(() => creatorSets(value), [value]);
  return { ...sets, status };
}

/** The calendar by which the workspace counts its days. */
export const useCalendar = () => useStore(useAppWindow().calendar, ({ calendar }) => calendar);

/** The workspace's day. A screen that stays open over midnight, or sleeps through it, goes on with the new one. */
export function useToday(): string {
  const clock = useAppWindow().fanslyClock;
  const calendar = useCalendar();
  // useSyncExternalStore subscribes anew whenever this function changes. Without useCallback each
  // render would cancel the timer and start it over.
  const follow = useCallback(
    (look: () => void) => {
      const timer = every(clock, 30_000, look);
      window.addEventListener('focus', look);
      document.addEventListener('visibilitychange', look);
      return () => {
        timer.cancel();
        window.removeEventListener('focus', look);
        document.removeEventListener('visibilitychange', look);
      };
    },
    [clock],
  );
  // The snapshot is a string, so a look that finds the same day causes no render.
  return useSyncExternalStore(follow, () => calendar.dayOf(clock.millis()));
}
