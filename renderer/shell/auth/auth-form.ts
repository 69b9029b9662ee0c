/*
 * Holds the state of the sign-in forms in a zustand store and carries a submission from the typed
 * values to the service and back. submit checks the values with validate, builds the request with
 * requestOf, sends it and passes the parsed answer to onAuthenticated, showSuccess or showFailure.
 * Messages go through tell, which remembers how they were made so that retell can word them anew.
 * Beside the store, the closure keeps that recipe in lastWords, and in postponed the values of an
 * attempt that first needs a login.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { currentTerms, type AuthPayload } from '../../../shared/accounts.ts';
import { messageOf, textOr, type Service } from '../data/service.ts';
import type { Texts } from '../texts/texts.tsx';
import { parseAuthResponse, type AuthAnswer } from './auth-answer.ts';
import { digitsOnly } from '../ui/code-digits.ts';
import { remainingFaults, validate, type FieldErrors } from './auth-rules.ts';

export type AuthMode = 'register' | 'login' | 'forgot' | 'reset' | 'invite';

export interface AuthValues {
  displayName: string;
  agencyName: string;
  email: string;
  password: string;
  confirmPassword: string;
  inviteToken: string;
  resetToken: string;
  resetPassword: string;
  resetConfirmPassword: string;
  mfaCode: string;
  termsAccepted: boolean;
}

export interface AuthFormState {
  mode: AuthMode;
  values: AuthValues;
  errors: FieldErrors;
  error: string;
  notice: string;
  busy: boolean;
  passwordShown: boolean;
  /** The service asked for a code from the authenticator app. */
  codeNeeded: boolean;
}

export interface AuthForm {
  state: StoreApi<AuthFormState>;
  change<Name extends keyof AuthValues>(name: Name, value: AuthValues[Name]): void;
  togglePassword(): void;
  switchMode(mode: AuthMode): void;
  submit(): Promise<void>;
  /** Says again what still stands there, in the language of now. */
  retell(): void;
}

type Words = Partial<Pick<AuthFormState, 'errors' | 'error' | 'notice'>>;

interface Dependencies {
  service: Service;
  texts: () => Texts;
  /** The page's query: an invitation or a reset link opens its own form. */
  query: URLSearchParams;
  /** Known already. */
  email?: string;
  onAuthenticated: (payload: AuthPayload) => void;
}

/** The forms whose success opens the workspace. */
const signingIn = new Set<AuthMode>(['register', 'login', 'invite']);
const noPasswords = { password: '', confirmPassword: '', resetPassword: '', resetConfirmPassword: '' };
/**
 * Spread into the state wherever old messages have to go. The errors object is shared by those
 * states, so replace errors rather than change it in place.
 */
const clean = { errors: {}, error: '', notice: '' };

export function createAuthForm({
  service,
  texts,
  query,
  email = '',
  onAuthenticated,
}: Dependencies): AuthForm {
  const inviteToken = query.get('invite') ?? '';
  const resetToken = query.get('resetToken') ?? '';
  const state = createStore<AuthFormState>(() => ({
    mode: firstMode(query),
    values: {
      displayName: '',
      agencyName: '',
      email,
      ...noPasswords,
      inviteToken,
      resetToken,
      mfaCode: '',
      termsAccepted: false,
    },
    ...clean,
    busy: false,
    passwordShown: false,
    codeNeeded: false,
  }));
  const { getState, setState } = state;
  let lastWords: (texts: Texts) => Words = () => ({});
  const tell = (words: (texts: Texts) => Words) => {
    lastWords = words;
    setState(words(texts()));
  };
  /** Somebody who has an account was told to sign in to it first. */
  let postponed: AuthValues | undefined;

  /** The session that the invitation opens, or the one that is open when it has nothing to offer any more. */
  async function acceptPostponed(signedIn: AuthAnswer): Promise<AuthAnswer> {
    const isTheirs = (email: string) =>
      email.trim().toLowerCase() === getState().values.email.trim().toLowerCase();
    if (!postponed || !isTheirs(postponed.email)) return signedIn;
    const { path, body } = requestOf('invite', postponed, texts().language);
    // A failed send must not undo a login that has already succeeded, so a rejection becomes
    // undefined and the next line falls back to signedIn.
    const response = await service.send(path, { method: 'POST', body }).catch(() => undefined);
    return response?.ok ? parseAuthResponse(response) : signedIn;
  }

  // Names, email and accepted terms stay, while passwords, code and messages go. A token survives
  // only on its own form, and kept is spread last so that it wins over both rules. busy is left
  // alone: a request under way keeps blocking submit on the next form too.
  function switchMode(mode: AuthMode, kept: Partial<AuthValues> = {}) {
    const { values } = getState();
    setState({
      mode,
      ...clean,
      passwordShown: false,
      codeNeeded: false,
      values: {
        ...values,
        ...noPasswords,
        mfaCode: '',
        inviteToken: mode === 'invite' ? values.inviteToken : '',
        resetToken: mode === 'reset' ? values.resetToken : '',
        ...kept,
      },
    });
  }

  // Reached for forgot and reset only, since success in the other modes goes to onAuthenticated.
  // switchMode clears the notice, so tell has to follow it.
  function showSuccess(mode: AuthMode, answer: AuthAnswer) {
    if (mode === 'forgot') {
      if (answer.devResetToken) {
        switchMode('reset', { resetToken: answer.devResetToken });
        return tell(({ t }) => ({ notice: t('resetTokenCreatedDev') }));
      }
      return tell(({ t }) => ({ notice: textOr(answer.message, t('resetInstructionsReady')) }));
    }
    switchMode('login');
    tell(({ t }) => ({ notice: textOr(answer.message, t('passwordUpdatedLogin')) }));
  }

  function showFailure(mode: AuthMode, answer: AuthAnswer) {
    // A required code is a further step, so codeNeeded is set and no error is told. A wrong code
    // sets it as well, but goes on to put the error at mfaCode.
    const isCodeWrong = mode === 'login' && answer.code === 'mfa_invalid';
    if (isCodeWrong || (mode === 'login' && answer.code === 'mfa_required')) setState({ codeNeeded: true });
    if (mode === 'login' && answer.code === 'mfa_required') return;
    // A reset names its field "password", as the service knows it.
    const named = mode === 'reset' && answer.field === 'password' ? 'resetPassword' : answer.field;
    const field = isCodeWrong ? 'mfaCode' : named;
    // Several faults in fields win over the single named field. With neither, errors stays empty
    // and only the general error is shown.
    tell((now) => {
      const error = textOr(answer.error, now.t('couldNotAuthenticate'));
      return {
        error: error + waitingTime(answer, now),
        errors: answer.fields ?? (field ? { [field]: error } : {}),
      };
    });
  }

  return {
    state,
    change(name, value) {
      // The old state is passed on too, because remainingFaults compares the faults before and
      // after the change.
      const before = getState();
      const typed = name === 'mfaCode' ? digitsOnly(String(value)) : value;
      const values = { ...before.values, [name]: typed };
      setState({ values, ...remainingFaults(before, values, name, texts()) });
    },
    togglePassword: () => setState(({ passwordShown }) => ({ passwordShown: !passwordShown })),
    switchMode,
    async submit() {
      const { mode, values, busy } = getState();
      if (busy) return;
      if (validate(mode, values, texts())) {
        // Validates again on the values of the moment, so that retell describes the faults that
        // stand by then. clean goes first and supplies the empty notice, which validate doesn't
        // return.
        return tell((now) => ({ ...clean, ...validate(mode, getState().values, now) }));
      }
      setState({ ...clean, busy: true });
      // Whoever has gone on to another form meanwhile isn't called back.
      const isStillHere = () => getState().mode === mode;
      try {
        const { path, body } = requestOf(mode, values, texts().language);
        const response = await service.send(path, { method: 'POST', body });
        const answer = await parseAuthResponse(response);
        // Keeps the submitted snapshot, because moving to login empties the passwords and the
        // invitation token in the store. A later successful login takes it up in acceptPostponed.
        if (answer.code === 'existing_account_login_required') postponed = values;
        if (response.ok && signingIn.has(mode)) {
          const payload = mode === 'login' ? await acceptPostponed(answer) : answer;
          onAuthenticated(payload as unknown as AuthPayload);
        } else if (isStillHere()) (response.ok ? showSuccess : showFailure)(mode, answer);
      } catch (error) {
        if (isStillHere()) tell(({ t }) => ({ error: messageOf(error, t('couldNotAuthenticate')) }));
      } finally {
        // Runs after success and failure alike; if busy stayed true, submit would return at once
        // from then on.
        setState({ busy: false });
      }
    },
    retell() {
      const { errors, error, notice } = getState();
      const again = lastWords(texts());
      const names = Object.keys(errors) as (keyof AuthValues)[];
      // A message cleared since then stays empty, and only fields that still show an error are
      // reworded. Where lastWords has nothing for one of them, the old text remains.
      setState({
        errors: Object.fromEntries(names.map((name) => [name, again.errors?.[name] ?? errors[name]])),
        error: error && (again.error ?? error),
        notice: notice && (again.notice ?? notice),
      });
    },
  };
}

function waitingTime({ retryAfter }: AuthAnswer, { say }: Texts) {
  if (!retryAfter) return '';
  // Rounded up so that the wait isn't understated: 60 seconds give 1 minute, 61 give 2. The texts
  // begin with a space because they are appended to the error.
  const minutes = Math.ceil(retryAfter / 60);
  return minutes === 1
    ? say(' The next attempt is possible in a minute.', ' Nästa försök är möjligt om en minut.')
    : say(
        ` The next attempt is possible in ${minutes} minutes.`,
        ` Nästa försök är möjligt om ${minutes} minuter.`,
      );
}

function firstMode(query: URLSearchParams): AuthMode {
  // An invitation goes before a reset token, and both before auth. An empty parameter counts as
  // absent.
  if (query.get('invite')) return 'invite';
  if (query.get('resetToken')) return 'reset';
  return query.get('auth') === 'login' ? 'login' : 'register';
}

function requestOf(mode: AuthMode, values: AuthValues, preferredLanguage: string) {
  const { displayName, agencyName, email, password, mfaCode, termsAccepted } = values;
  switch (mode) {
    case 'register':
      return {
        path: '/api/auth/register',
        body: {
          displayName,
          agencyName,
          email,
          password,
          preferredLanguage,
          termsAccepted,
          termsVersion: currentTerms,
        },
      };
    case 'login':
      return { path: '/api/auth/login', body: { email, password, mfaCode } };
    case 'forgot':
      return { path: '/api/auth/password-reset/request', body: { email } };
    case 'invite':
      return {
        path: '/api/invitations/accept',
        body: { token: values.inviteToken, displayName, email, password, preferredLanguage },
      };
    case 'reset':
      return {
        path: '/api/auth/password-reset/confirm',
        body: { token: values.resetToken, password: values.resetPassword },
      };
  }
}
