import type { AppWindow } from '../../shell/app-window.ts';
import { creatorSets } from '../../shell/state/creator-sets.ts';
import { isOwner } from '../../shell/state/session.ts';

/**
 * Whose figures the analytics screens show: a creator's id, or "all". Managers never see all creators' figures; until
 * they choose one, the service answers with the first that is assigned to them, and the screens must say so.
 */
export function currentScope({ session, navigation, workspace }: AppWindow): string {
  const { activeCreatorId } = navigation.state.getState();
  if (isOwner(session.state.getState().auth.agency)) return activeCreatorId;
  const { value, status } = workspace.creators.state.getState();
  const { working } = creatorSets(value);
  // The chosen creator may be assigned to them no longer.
  const isTheirs = status !== 'ready' || working.some(({ id }) => String(id) === activeCreatorId);
  if (activeCreatorId !== 'all' && isTheirs) return activeCreatorId;
  const [first] = working.map(({ id }) => id).sort((a, b) => a - b);
  return first === undefined ? 'all' : String(first);
}

/** Calls back whenever the scope may have changed. */
export function onScopeChange(
  { session, navigation, workspace }: AppWindow,
  changed: () => void,
): () => void {
  const stops = [
    session.state.subscribe(changed),
    navigation.state.subscribe(changed),
    workspace.creators.state.subscribe(changed),
  ];
  return () => stops.forEach((stop) => stop());
}
