import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AuthPayload, PublicAgency, PublicUser } from '../../../shared/accounts.ts';
import { type Clock, every } from '../../../shared/clock.ts';
import { act, messageOf, readObject, textOr, type Service } from '../data/service.ts';
import type { Page } from '../environment.ts';
import type { Texts } from '../texts/texts.tsx';

/** Who is signed in, as the service last answered. */
export interface AuthState {
  /** False until a check of the session has answered. */
  ready: boolean;
  authenticated: boolean;
  user: PublicUser | null;
  agency: PublicAgency | null;
  /** Set after a check that the service or the cloud could not answer. */
  unavailable?: boolean;
  code?: string;
  error?: string;
}

/** An answer without a role is an owner's: the service refuses what a manager may not do in any case. */
export const isOwner = (agency: Pick<PublicAgency, 'role'> | null) => (agency?.role ?? 'owner') === 'owner';

export interface SessionState {
  auth: AuthState;
  isLoggingOut: boolean;
  logoutError: string;
  /** The session is over while somebody was at work, and why. What is open waits behind a new sign-in. */
  ended: { reason: string } | null;
}

export interface Session {
  state: StoreApi<SessionState>;
  /** Checks the session, and again on a schedule while it cannot be answered. */
  start(): void;
  /** The user asks for another check at once. */
  retry(): void;
  /** Shows the loading screen until the page that is about to load takes over. */
  suspend(): void;
  /** Goes on after a session that has ended. False when somebody else has signed in. */
  resume(payload: AuthPayload): boolean;
  /** For what the service refused because the session was over. */
  onceResumed(goOn: () => void): void;
  /** Takes over a changed user or agency. */
  merge(change: Partial<AuthState>): void;
  /** Ends the session once everything has been finished that was to be. */
  logout(): Promise<void>;
  /** Work that needs the session to its end, such as booking what was sent. */
  finishFirst<Result>(work: Promise<Result>): Promise<Result>;
  /** Whether such work is under way. */
  isAtWork(): boolean;
}

interface Dependencies {
  service: Service;
  clock: Clock;
  page: Pick<Page, 'onOnline'>;
  texts: () => Texts;
  /** Runs when the service has said that nobody is signed in. An outage or a check that is under way says nothing. */
  onSignedOut: () => void;
  /** Runs once the service knows the session no more, with the address to go on at. */
  onEnded: (address: string) => void;
}

const signedOut: AuthState = { ready: false, authenticated: false, user: null, agency: null };

/** How soon the window learns that somebody's role has changed, or that the session is over. */
const lookInterval = 45_000;

/** Checks follow after 3, 6, 12 and then every 24 seconds. */
const retryDelay = (attempt: number) => Math.min(30_000, 3_000 * 2 ** Math.min(attempt, 3));

export function createSession({ onSignedOut, onEnded, ...world }: Dependencies): Session {
  const { service, clock, page, texts } = world;
  const state = createStore<SessionState>(() => ({
    auth: signedOut,
    isLoggingOut: false,
    logoutError: '',
    ended: null,
  }));
  const setAuth = (auth: AuthState) => state.setState({ auth });
  let attempt = 0;
  let latestCheck = 0;
  let stopWaiting: (() => void) | undefined;
  let asking = false;
  const unfinished = new Set<Promise<unknown>>();

  async function check() {
    const mine = ++latestCheck;
    const auth = await readSession(service);
    if (mine !== latestCheck) return;
    setAuth(auth);
    if (auth.unavailable) {
      if (!stopWaiting) waitForNext();
      return;
    }
    endWait();
    if (!auth.authenticated) onSignedOut();
  }

  /** The next wait starts together with its check, so a slow answer doesn't stretch the schedule. */
  function waitForNext() {
    endWait();
    const advance = () => {
      attempt++;
      waitForNext();
      void check();
    };
    const timer = clock.after(retryDelay(attempt), advance);
    const cancelOnline = page.onOnline(advance);
    stopWaiting = () => {
      timer.cancel();
      cancelOnline();
    };
  }

  function endWait() {
    stopWaiting?.();
    stopWaiting = undefined;
  }

  const isSignedIn = () => {
    const { auth, isLoggingOut, ended } = state.getState();
    return auth.authenticated && !isLoggingOut && !ended;
  };

  function end(address: string) {
    state.setState({ auth: signedOut, isLoggingOut: false, ended: null });
    onSignedOut();
    onEnded(address);
  }

  /**
   * A refused request may only mean a wrong password. When the session itself is over, ended on another device or by
   * the workspace's owner, a sign-in covers the window, and what was typed there waits.
   */
  async function lookAgain() {
    if (asking || !isSignedIn()) return;
    asking = true;
    const { agency, authenticated, unavailable, error = '' } = await readSession(service);
    asking = false;
    if (!isSignedIn() || unavailable) return;
    const before = state.getState().auth.agency;
    if (!authenticated) {
      state.setState({ ended: { reason: error } });
      onSignedOut();
    } else if (workspaceOf(agency) !== workspaceOf(before)) {
      // The cloud has moved the session. Nothing of one agency may show beside another's.
      end('/');
    } else if (agency?.role !== before?.role) state.setState(({ auth }) => ({ auth: { ...auth, agency } }));
  }
  service.observe((outcome) => {
    if ('status' in outcome && outcome.status === 401) void lookAgain();
  });

  return {
    state,
    start() {
      void check();
      every(clock, lookInterval, () => void lookAgain());
    },
    resume(payload) {
      const { auth, ended } = state.getState();
      const isSame =
        payload.user.email === auth.user?.email && workspaceOf(payload.agency) === workspaceOf(auth.agency);
      if (!ended || !isSame) return false;
      state.setState({ auth: { ...signedOut, ...payload, ready: true }, ended: null });
      return true;
    },
    onceResumed(goOn) {
      const stop = state.subscribe(({ ended }, before) => {
        if (ended || !before.ended || !isSignedIn()) return;
        stop();
        goOn();
      });
    },
    retry() {
      endWait();
      attempt++;
      setAuth(signedOut);
      void check();
    },
    suspend: () => setAuth(signedOut),
    merge: (change) => setAuth({ ...state.getState().auth, ...change }),
    async logout() {
      if (state.getState().isLoggingOut) return;
      state.setState({ isLoggingOut: true, logoutError: '' });
      const { say } = texts();
      while (unfinished.size > 0) await Promise.allSettled(unfinished);
      try {
        await act(
          service,
          '/api/auth/logout',
          { method: 'POST' },
          say('Logout could not be confirmed.', 'Utloggningen kunde inte bekräftas.'),
        );
      } catch (error) {
        const fallback = say(
          'Logout could not be confirmed. You are still signed in.',
          'Utloggningen kunde inte bekräftas. Du är fortfarande inloggad.',
        );
        state.setState({ isLoggingOut: false, logoutError: messageOf(error, fallback) });
        return;
      }
      end('/');
    },
    async finishFirst(work) {
      unfinished.add(work);
      try {
        return await work;
      } finally {
        unfinished.delete(work);
      }
    },
    isAtWork: () => unfinished.size > 0,
  };
}

/** The same on every machine and after each restart, where ids may differ. */
export const workspaceOf = (agency: PublicAgency | null) => agency?.sessionNamespace ?? agency?.id;

async function readSession(service: Service): Promise<AuthState> {
  const unavailable = (code: unknown, error?: unknown): AuthState => ({
    ...signedOut,
    ready: true,
    unavailable: true,
    code: textOr(code, 'cloud_unavailable'),
    error: textOr(error, 'Dovra Cloud is temporarily unavailable.'),
  });
  try {
    const response = await service.send('/api/auth/me');
    const body = await readObject(response);
    if (response.status >= 500) return unavailable(body.code, body.error);
    return { ...signedOut, ...(body as Partial<AuthPayload>), ready: true };
  } catch {
    return unavailable('network_unavailable');
  }
}
