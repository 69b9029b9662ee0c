/*
 * Keeps a component's copy of the updater state in step with the shell: an effect subscribes to
 * later states and asks once for the current one, and both end in the same setter.
 */
import { useEffect, useState } from 'react';
import type { DesktopBridge, UpdateState } from '../../../shared/desktop-bridge.ts';

/** The updater's state as the shell tells it; null where there is no updater. */
export function useUpdateState({
  isDesktop,
  getUpdateState,
  onUpdateState,
}: DesktopBridge): UpdateState | null {
  // Until the first answer callers get an idle state without a version, not null, as null stands
  // for no updater.
  const [state, setState] = useState<UpdateState>(unknown);
  useEffect(() => {
    if (!getUpdateState) return;
    let showing = true;
    // Subscribing comes before asking, so that a change during the request isn't missed.
    const stop = onUpdateState?.(setState);
    getUpdateState()
      .then((first) => showing && setState(first))
      .catch(() => undefined);
    return () => {
      // A reply that comes after the cleanup is ignored.
      showing = false;
      stop?.();
    };
  }, [getUpdateState, onUpdateState]);
  return isDesktop && getUpdateState ? state : null;
}

const unknown: UpdateState = {
  status: 'idle',
  currentVersion: '',
  availableVersion: null,
  percent: 0,
  error: null,
  channel: null,
  lastCheckedAt: null,
};
