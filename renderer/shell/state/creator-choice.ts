/*
 * Carries the choice of creator over a restart by way of the desktop bridge. A restore needs both
 * the stored choice and a ready list of creators; whichever arrives last sets it off. In the other
 * direction, changes of the two ids in the navigation are written back.
 */
import type { CreatorChoice, DesktopBridge } from '../../../shared/desktop-bridge.ts';
import { sanitizeCreatorChoice } from '../../../shared/feature-preferences.ts';
import { creatorSets } from './creator-sets.ts';
import type { Navigation } from './navigation.ts';
import type { Workspace } from './workspace.ts';

/** Whom the user worked with last is chosen again at the next start, as long as nobody else has been chosen. */
export function keepCreatorChoice(
  bridge: Pick<DesktopBridge, 'getFeaturePreferences' | 'setFeaturePreferences'>,
  navigation: Navigation,
  { creators }: Pick<Workspace, 'creators'>,
) {
  // Set by the bridge's answer and emptied by the first restore that finds the list ready, so
  // later reloads of the list don't choose again.
  let kept: CreatorChoice | null = null;

  const restore = () => {
    const { value, status } = creators.state.getState();
    if (!kept || status !== 'ready') return;
    const { activeCreatorId, lastCreatorId } = kept;
    kept = null;
    // A creator chosen before both answers were in wins over the stored one.
    if (navigation.state.getState().lastCreatorId) return;
    const isThere = (id: string) => creatorSets(value).working.some((creator) => String(creator.id) === id);
    if (!isThere(lastCreatorId)) return;
    navigation.state.setState({ lastCreatorId, ...(isThere(activeCreatorId) && { activeCreatorId }) });
  };
  creators.state.subscribe(restore);
  void bridge.getFeaturePreferences?.().then(
    (answer) => {
      kept = sanitizeCreatorChoice(answer);
      restore();
    },
    () => undefined,
  );

  navigation.state.subscribe(({ activeCreatorId, lastCreatorId }, before) => {
    if (activeCreatorId === before.activeCreatorId && lastCreatorId === before.lastCreatorId) return;
    // The choice holds in this window all the same.
    void bridge.setFeaturePreferences?.({ activeCreatorId, lastCreatorId }).catch(() => undefined);
  });
}
