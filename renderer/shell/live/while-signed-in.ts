import type { Session } from '../state/session.ts';
import type { PublicAgency, PublicUser } from '../../../shared/accounts.ts';

export interface Identity {
  user: PublicUser;
  agency: PublicAgency;
}

/** Runs work for as long as one user is signed in to one agency, and anew when either changes. */
export function whileSignedIn(session: Session, start: (identity: Identity) => (() => void) | void) {
  let current = '';
  let stop: (() => void) | void;
  const follow = () => {
    const { authenticated, user, agency } = session.state.getState().auth;
    const identity = authenticated && user && agency ? `${user.id} ${agency.id}` : '';
    if (identity === current) return;
    current = identity;
    stop?.();
    stop = identity && user && agency ? start({ user, agency }) : undefined;
  };
  follow();
  session.state.subscribe(follow);
}
