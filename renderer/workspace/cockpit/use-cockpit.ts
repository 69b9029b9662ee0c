/*
 * Shares one cockpit through React context and hands its state to components, which redraw when
 * that state changes.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { Cockpit } from './cockpit.ts';

const CockpitContext = createContext<Cockpit | null>(null);

export const CockpitProvider = CockpitContext;

export function useCockpit() {
  const cockpit = useContext(CockpitContext);
  if (!cockpit) throw new Error('This part needs the cockpit around it');
  // The spread comes last, so a state field named cockpit would hide the object itself.
  return { cockpit, ...useStore(cockpit.state) };
}
