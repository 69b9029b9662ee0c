import { createDeskCore, type DeskDeps } from './core.ts';
import { draftActions } from './draft-actions.ts';
import { playbookActions } from './playbook-actions.ts';
import { voiceActions } from './voice-actions.ts';

export type Desk = ReturnType<typeof createDesk>;

/**
 * One creator's agent as an operator works with it. A desk belongs to its creator from the first read to the last
 * answer, so that nothing of another one can show or be saved here.
 */
export function createDesk(deps: DeskDeps, creatorId: number) {
  const core = createDeskCore(deps, creatorId);
  const { state, open, load, hearInbox, set } = core;
  return {
    creatorId,
    state,
    open,
    load,
    hearInbox,
    selectFan: (selectedFanId: number) => set({ selectedFanId }),
    ...playbookActions(core),
    ...draftActions(deps, core),
    ...voiceActions(core),
  };
}
