/*
 * Draws the card around one AuthForm: heading, tabs, fields, messages, submit button and the links
 * to the other forms. The form object holds the mode, values, faults and messages in its store,
 * and the components here read from it and call its switchMode, submit and retell. A change of
 * mode therefore redraws every part of the card at once. After a submit the card looks through the
 * drawn page for a faulty field and moves the focus there.
 */
import { useEffect, useRef, type ReactNode } from 'react';
import { useStore } from 'zustand';
import { useTexts, type Texts } from '../texts/texts.tsx';
import { Notice } from '../ui/notice.tsx';
import { TabBar } from '../ui/tab-bar.tsx';
import { WorkButton } from '../ui/work-button.tsx';
import styles from './auth-card.module.css';
import { AuthFields } from './auth-fields.tsx';
import type { AuthForm, AuthMode } from './auth-form.ts';
import { LegalLink } from './legal-links.tsx';

export function AuthCard({ form, reason }: { form: AuthForm; reason?: string | null }) {
  const texts = useTexts();
  // Without a selector this follows the whole state, so the card renders again on every keystroke.
  // Tab picks out a single value instead.
  const { mode, busy, error, notice } = useStore(form.state);
  const element = useRef<HTMLFormElement>(null);
  const { t, language } = texts;
  // Messages already on show were written in the language of their time, so a change of language
  // has the form tell them again.
  useEffect(() => form.retell(), [form, language]);

  // Each form begins at its first empty field, also when the button that led to it has gone.
  useEffect(() => {
    // An email carried over to the login leaves the password as the first empty input, and the
    // focus goes there. With nothing empty, the first input gets it. A checkbox without a value
    // attribute reports "on", so the terms box is never taken for an empty field.
    const inputs = [...(element.current?.querySelectorAll('input') ?? [])];
    (inputs.find(({ value }) => !value) ?? inputs[0])?.focus();
  }, [mode]);

  // The state is read again after the wait, because the values of this render date from before the
  // answer. No marked field, be it success or a fault that belongs to no field, leaves the focus
  // where it is.
  async function submit() {
    await form.submit();
    if (Object.keys(form.state.getState().errors).length === 0) return;
    // The faulty fields are only marked once the page has drawn them.
    setTimeout(() => element.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus());
  }

  // The key on AuthFields gives each mode fresh inputs instead of reusing those of the last one.
  // noValidate keeps the browser's own messages away, so faults are told by the form alone. The
  // forgotten-password button stands inside the form element and needs its type, or a click would
  // submit.
  return (
    <section className={styles.card}>
      <Intro mode={mode} texts={texts} />
      {reason && <p className={styles.reason}>{reason}</p>}
      {(mode === 'login' || mode === 'register') && (
        <TabBar role="navigation">
          <Tab form={form} to="login">
            {t('login')}
          </Tab>
          <Tab form={form} to="register">
            {t('createAccount')}
          </Tab>
        </TabBar>
      )}
      <form
        ref={element}
        className={styles.form}
        noValidate
        onSubmit={(event) => {
          // Otherwise the browser would send the form itself and load the page anew.
          event.preventDefault();
          void submit();
        }}
      >
        <AuthFields key={mode} form={form} />
        <Notice tone="bad">{error}</Notice>
        <Notice tone="good">{notice}</Notice>
        {mode === 'login' && (
          <button type="button" className={styles.link} onClick={() => form.switchMode('forgot')}>
            {t('forgotPassword')}
          </button>
        )}
        <WorkButton type="submit" size="md" busy={busy}>
          {busy ? t('working') : submitLabel(mode, texts)}
        </WorkButton>
      </form>
      <Ways form={form} mode={mode} texts={texts} />
      <Legal texts={texts} />
    </section>
  );
}

/**
 * The other tab passes undefined, so React leaves aria-current out instead of writing "false".
 */
function Tab({ form, to, children }: { form: AuthForm; to: AuthMode; children: ReactNode }) {
  const isCurrent = useStore(form.state, ({ mode }) => mode === to);
  return (
    <button type="button" aria-current={isCurrent || undefined} onClick={() => form.switchMode(to)}>
      {children}
    </button>
  );
}

function Intro({ mode, texts: { say } }: { mode: AuthMode; texts: Texts }) {
  const start = say(
    'Start securely and connect your first creator when ready.',
    'Starta säkert och koppla din första modell när du är redo.',
  );
  const help = say(
    'We will help you get back into your account.',
    'Vi hjälper dig tillbaka till ditt konto.',
  );
  // The texts for all modes are built on each render and one pair is picked by the mode.
  // Registration and invitation share a line, as do the two password forms.
  const [title, line] = {
    login: [
      say('Log in to your workspace', 'Logga in i ditt workspace'),
      say(
        'Continue to creators, team and revenue insights.',
        'Fortsätt till modeller, team och intäktsinsikter.',
      ),
    ],
    register: [say('Create your Dovra workspace', 'Skapa ditt Dovra-workspace'), start],
    forgot: [say('Reset your password', 'Återställ ditt lösenord'), help],
    reset: [say('Choose a new password', 'Välj ett nytt lösenord'), help],
    invite: [say('Join your team', 'Gå med i teamet'), start],
  }[mode];
  return (
    <div className={styles.intro}>
      <p>{mode === 'login' ? `${say('Welcome back', 'Välkommen tillbaka')} 👋` : 'DOVRA WORKSPACE'}</p>
      <h1>{title}</h1>
      <p>{line}</p>
    </div>
  );
}

/**
 * The const assertion keeps the values as literal text keys instead of widening them to string.
 */
function submitLabel(mode: AuthMode, { t }: Texts) {
  const keys = {
    register: 'createAgencyWorkspace',
    login: 'login',
    forgot: 'preparePasswordReset',
    invite: 'acceptInvite',
    reset: 'updatePassword',
  } as const;
  return t(keys[mode]);
}

/** The ways from one form to the others. */
function Ways({ form, mode, texts: { t, say } }: { form: AuthForm; mode: AuthMode; texts: Texts }) {
  // The Record type demands an entry for each mode. From "forgot" there are two ways, since
  // someone may already hold a reset code and need no new one.
  const ways: Record<AuthMode, [AuthMode, string][]> = {
    login: [['register', say('Create new account', 'Skapa nytt konto')]],
    register: [['login', say('I already have an account', 'Jag har redan ett konto')]],
    forgot: [
      ['login', t('backToLogin')],
      ['reset', t('hasResetToken')],
    ],
    reset: [['login', t('backToLogin')]],
    invite: [['login', t('backToLogin')]],
  };
  return (
    <div className={styles.ways}>
      {ways[mode].map(([to, label]) => (
        <button key={to} type="button" className={styles.link} onClick={() => form.switchMode(to)}>
          {label}
        </button>
      ))}
    </div>
  );
}

/**
 * The spaces around the links belong to the phrases, since JSX drops the line breaks between
 * elements. Trimmed, the words would run together.
 */
function Legal({ texts: { say } }: { texts: Texts }) {
  return (
    <p className={styles.legal}>
      {say("By continuing, you agree to Dovra's ", 'Genom att fortsätta godkänner du Dovras ')}
      <LegalLink to="terms">{say('Terms of Service', 'villkor')}</LegalLink>
      {say(' and ', ' och ')}
      <LegalLink to="privacy">{say('Privacy Policy', 'integritetspolicy')}</LegalLink>.
    </p>
  );
}
