import { createContext, useContext, useMemo } from 'react';
import { useStore } from 'zustand';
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

export function useCreators() {
  const { value, status } = useStore(useAppWindow().workspace.creators.state);
  const sets = useMemo(() => creatorSets(value), [value]);
  return { ...sets, status };
}
