/*
 * Leads the user through switching two-factor sign-in on, in two steps, or off, in one. A password
 * starts the setup, the server answers with a key, and a code made from it confirms. Each step
 * goes through run, which posts to the server and hands the answer to a callback; finish then
 * updates the session, empties the form and tells the parent. Which step is shown follows from the
 * session's user and the setup held in the form.
 */
import { TextInput } from '@mantine/core';
import { useRef, useState, type ReactNode } from 'react';
import { act, messageOf } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { digitsOnly, isCode } from '../../shell/ui/code-digits.ts';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { useAppWindow, useAuth } from '../../shell/window-context.tsx';
import styles from './two-factor.module.css';

/**
 * A setup that is not null means the key has been issued but not yet confirmed. It lives only in
 * this state, so a reset to untouched drops the key along with the password and code.
 */
const untouched = {
  setup: null as { secret?: string } | null,
  code: '',
  password: '',
  busy: false,
  error: '',
};

/** Turns the code of an authenticator app on and off for the signed-in user. */
export function TwoFactor({ onChanged }: { onChanged: () => void }) {
  const { say } = useTexts();
  const { service, session } = useAppWindow();
  const { user } = useAuth();
  const [form, setForm] = useState(untouched);
  const { setup, code, password, busy, error } = form;
  const card = useRef<HTMLElement>(null);
  const enabled = Boolean(user?.mfaEnabled);
  // Merges into the newest state and not into the form of this render, so a patch made after an
  // await does not undo what was typed meanwhile.
  const change = (patch: Partial<typeof untouched>) => setForm((shown) => ({ ...shown, ...patch }));

  // On success busy is not cleared here: done must replace the form, as finish and the setup
  // callback do, or the button would stay busy.
  async function run(route: string, body: object, fallback: string, done: (answer: object) => void) {
    change({ busy: true, error: '' });
    try {
      // Because done runs inside the try, an error thrown by it is also shown in the card.
      done(await act(service, `/api/auth/mfa/${route}`, { method: 'POST', body }, fallback));
    } catch (failure) {
      // The typed password and code are kept, so the user can correct one and try again.
      change({ busy: false, error: messageOf(failure, fallback) });
    }
  }
  const finish = (mfaEnabled: boolean) => {
    // Read anew from the store, since the user of this render may be out of date once the request
    // has returned. If nobody is signed in by then, the session is left alone.
    const { user } = session.state.getState().auth;
    if (user) session.merge({ user: { ...user, mfaEnabled } });
    setForm(untouched);
    onChanged();
    // The form with the focus goes; the card that tells the outcome takes it over.
    card.current?.focus();
  };

  // A plain function returning an element, not a component: a component defined in here would be a
  // new type at each render, and the input would lose its focus with every key.
  const passwordField = (label: string) => (
    <TextInput
      type="password"
      label={label}
      autoComplete="current-password"
      value={password}
      onChange={(event) => change({ password: event.currentTarget.value })}
    />
  );
  // Focus is taken only in the confirming step, where this is the sole field; when disabling, the
  // password comes first.
  const codeField = (label: string, autoFocus = false) => (
    <TextInput
      autoFocus={autoFocus}
      label={label}
      placeholder="000000"
      inputMode="numeric"
      autoComplete="one-time-code"
      value={code}
      onChange={(event) => change({ code: digitsOnly(event.currentTarget.value) })}
    />
  );

  function body() {
    // Asked before setup, so once the session says enabled the setup key is no longer shown.
    if (enabled) {
      return (
        <Step
          ready={password !== '' && isCode(code)}
          busy={busy}
          danger
          label={say('Disable 2FA', 'Stäng av 2FA')}
          onSubmit={() =>
            run('disable', { password, code }, 'Two-factor authentication could not be disabled', () =>
              finish(false),
            )
          }
        >
          {passwordField(say('Current password', 'Nuvarande lösenord'))}
          {codeField(say('Authenticator code', 'Autentiseringskod'))}
        </Step>
      );
    }
    // The confirming step sends only the code; the password was dropped when the setup answer came
    // in.
    if (setup) {
      return (
        <>
          <p>
            {say(
              'Add a new account in any authenticator app and enter the setup key. Then confirm with the current code.',
              'Lägg till ett nytt konto i valfri authenticator-app och skriv in setup-nyckeln. Bekräfta sedan med den aktuella koden.',
            )}
          </p>
          <code>{setup.secret}</code>
          <Step
            ready={isCode(code)}
            busy={busy}
            label={say('Verify and enable', 'Verifiera och aktivera')}
            onSubmit={() => run('confirm', { code }, 'The code could not be verified', () => finish(true))}
          >
            {codeField(say('Six-digit code', 'Sexsiffrig kod'), true)}
          </Step>
        </>
      );
    }
    // The answer replaces the whole form, which clears the password and busy and moves the card on
    // to the key.
    return (
      <Step
        ready={password !== ''}
        busy={busy}
        label={say('Enable 2FA', 'Aktivera 2FA')}
        onSubmit={() =>
          run('setup', { password }, 'Two-factor setup unavailable', (answer) =>
            setForm({ ...untouched, setup: answer }),
          )
        }
      >
        {passwordField(say('Confirm current password', 'Bekräfta nuvarande lösenord'))}
      </Step>
    );
  }

  // The negative tabIndex lets finish focus the card from code without adding a stop for the Tab
  // key.
  return (
    <section ref={card} className={styles.card} tabIndex={-1}>
      <header>
        <div>
          <h2>{say('Two-factor authentication', 'Tvåfaktorsautentisering')}</h2>
          <p>
            {enabled
              ? say(
                  'Active · every new sign-in requires a code from your authenticator app.',
                  'Aktiv · varje ny inloggning kräver en kod från din authenticator-app.',
                )
              : say(
                  'Protect the account with a time-based six-digit code.',
                  'Skydda kontot med en tidsbaserad sexsiffrig kod.',
                )}
          </p>
        </div>
        <span className={styles.badge} data-on={enabled}>
          {enabled ? say('ACTIVE', 'AKTIV') : say('OFF', 'AV')}
        </span>
      </header>
      {body()}
      <Notice tone="bad">{error}</Notice>
    </section>
  );
}

interface StepProps {
  /**
   * Whether the fields are filled in well enough to send. It disables the submit button, and
   * browsers then do not submit on Enter either.
   */
  ready: boolean;
  busy: boolean;
  danger?: boolean;
  label: string;
  onSubmit: () => Promise<void>;
  children: ReactNode;
}

function Step({ ready, busy, danger = false, label, onSubmit, children }: StepProps) {
  return (
    <form
      className={styles.step}
      onSubmit={(event) => {
        event.preventDefault();
        // The promise can be dropped because run catches a failed request and shows it in the
        // card.
        void onSubmit();
      }}
    >
      {children}
      <WorkButton type="submit" color={danger ? 'danger' : undefined} disabled={!ready} busy={busy}>
        {label}
      </WorkButton>
    </form>
  );
}
