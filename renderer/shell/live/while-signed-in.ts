import { type Session, workspaceOf } from '../state/session.ts';
import type { PublicAgency, PublicUser } from '../../../shared/accounts.ts';

export interface Identity {
  user: PublicUser;
  agency: PublicAgency;
}

/**
 * Runs work for as long as one user is signed in to one agency in one role, and anew when any of them changes. What holds
 * a person's work outlasts a session that ends in the middle of it.
 */
export function whileSignedIn(
  session: Session,
  start: (identity: Identity) => (() => void) | void,
  { outlastsSession = false } = {},
) {
  let current = '';
  let stop: (() => void) | void;
  const follow = () => {
    const { auth, ended } = session.state.getState();
    const { user, agency } = auth;
    const isOn = auth.authenticated && (outlastsSession || !ended);
    const identity =
      isOn && user && agency
        ? `${user.email} ${workspaceOf(agency)} ${outlastsSession ? '' : agency.role}`
        : '';
    if (identity === current) return;
    current = identity;
    stop?.();
    stop = identity && user && agency ? start({ user, agency }) : undefined;
  };
  follow();
  session.state.subscribe(follow);
}
