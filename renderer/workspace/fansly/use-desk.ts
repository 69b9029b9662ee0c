import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { Desk } from './desk.ts';
import type { PageState } from '../pages/page-state.ts';

const DeskContext = createContext<Desk | null>(null);

export const DeskProvider = DeskContext;

export function useDesk(): Desk {
  const desk = useContext(DeskContext);
  if (!desk) throw new Error('This part of the workspace needs the desk around it');
  return desk;
}

export const useFront = () => useStore(useDesk().front);

/** Draws again only when what is read of the page's state has changed, not at each of its reports. */
export const usePage = <Value extends string | number | boolean | null | undefined>(
  creatorId: number,
  read: (state: PageState) => Value,
): Value => useStore(useDesk().pages.states, (states) => read(states[creatorId] ?? {}));
