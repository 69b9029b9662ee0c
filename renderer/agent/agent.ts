import { useEffect, useState } from 'react';
import type { Clock } from '../../shared/clock.ts';
import type { AppWindow } from '../shell/app-window.ts';
import { creatorSets } from '../shell/state/creator-sets.ts';
import type { DeskDeps } from './desk/core.ts';
import { createDesk, type Desk } from './desk/desk.ts';
import { createCreatorCheck } from './runner/creator-check.ts';
import { createDeliveries } from './runner/deliveries.ts';
import { createInboxSync } from './runner/inbox-sync.ts';
import { createOndiBackgroundRunner } from './runner/runner.ts';
import { createRuntimeStatuses, type RuntimeStatuses } from './runner/runtime-status.ts';

export interface Agent {
  /** Fansly's, by which messages and orders are dated. */
  clock: Clock;
  statuses: RuntimeStatuses;
  /** The creator's desk. What is typed there stays until the sign-out, whatever the window shows meanwhile. */
  deskOf(creatorId: number): Desk;
  /** Whether any desk holds what nobody has sent or saved. */
  hasUnsaved(): boolean;
  /** Works for the agency's creators, whoever comes or goes, until the function returned is called. */
  run(): () => void;
}

/** The sales agent in the window. Runner and screen share what must happen once: reading an inbox, sending a draft. */
export function createAgent(app: AppWindow, window: Window): Agent {
  const { environment, fanslyClock: clock, service, texts, workspace } = app;
  const { bridge } = environment;
  const desks = new Map<number, Desk>();
  const syncOndiOnce = createInboxSync(bridge, (id, answer) => desks.get(id)?.hearInbox(answer));
  const deliveries = createDeliveries({ bridge, service });
  const statuses = createRuntimeStatuses(clock, (event) => window.dispatchEvent(event));
  const start = createOndiBackgroundRunner({
    bridge,
    clock,
    texts,
    statuses,
    check: createCreatorCheck({ clock, service, texts, statuses, syncOndiOnce, deliveries }),
    onFocus(listener) {
      window.addEventListener('focus', listener);
      return () => window.removeEventListener('focus', listener);
    },
  });

  const deskDeps: DeskDeps = { service, bridge, clock, texts, syncOndiOnce, deliveries };

  return {
    clock,
    statuses,
    deskOf(creatorId) {
      const desk = desks.get(creatorId) ?? createDesk(deskDeps, creatorId);
      desks.set(creatorId, desk);
      return desk;
    },
    hasUnsaved: () =>
      [...desks.values()].some(({ state }) => {
        const { typedReplies, settingsEdits, voiceEdits } = state.getState();
        return [typedReplies, settingsEdits, voiceEdits].some((edits) => Object.keys(edits).length > 0);
      }),
    run() {
      let current = '';
      let stop = () => {};
      const follow = () => {
        const ids = creatorSets(workspace.creators.state.getState().value).working.map(({ id }) => id);
        if (ids.join() === current) return;
        current = ids.join();
        stop();
        stop = start(ids);
      };
      follow();
      const stopFollowing = workspace.creators.state.subscribe(follow);
      return () => {
        stopFollowing();
        stop();
        desks.clear();
      };
    },
  };
}

/** The time, each second anew, for ages and countdowns. */
export function useNow({ clock }: Pick<Agent, 'clock'>): number {
  const [now, setNow] = useState(() => clock.millis());
  useEffect(() => {
    const timer = setInterval(() => setNow(clock.millis()), 1000);
    return () => clearInterval(timer);
  }, [clock]);
  return now;
}
