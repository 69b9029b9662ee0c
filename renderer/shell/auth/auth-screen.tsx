/*
 * Lays out the sign-in page and creates the form that its card works on. firstForm picks the
 * starting query and email from the session state, useAuthForm builds the form with them once, and
 * a successful sign-in is handed to app.completeSignIn. The screen itself only follows the
 * session's end, which gives the card its reason, and the service's end, which adds a notice above
 * it.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import type { AppWindow } from '../app-window.ts';
import { useTexts, type Texts } from '../texts/texts.tsx';
import { LanguageToggle, ThemeToggle } from '../ui/choices.tsx';
import { ServiceEnded } from '../views/service-ended.tsx';
import { useAppWindow } from '../window-context.tsx';
import { AuthCard } from './auth-card.tsx';
import { createAuthForm } from './auth-form.ts';
import styles from './auth-screen.module.css';
import { BrandPanel } from './brand-panel.tsx';

/** Registration, sign-in, password reset and invitations. */
export default function AuthScreen() {
  const texts = useTexts();
  const { say, language } = texts;
  const ended = useStore(useAppWindow().session.state, (state) => state.ended);
  const form = useAuthForm();
  const hasEnded = useStore(useAppWindow().serviceEnd, ({ ended }) => ended);
  return (
    <div className={styles.screen} lang={language}>
      <BrandPanel />
      <div className={styles.side}>
        <header className={styles.top}>
          <strong>dovra</strong>
          <LanguageToggle />
          <ThemeToggle />
        </header>
        {hasEnded && <ServiceEnded />}
        <main>
          <AuthCard form={form} reason={ended && endedText(ended.reason, texts)} />
        </main>
        <footer className={styles.foot}>
          <span>Windows &amp; macOS</span>
          <span>{say('Your workspace. Everywhere.', 'Ditt workspace. Överallt.')}</span>
        </footer>
      </div>
    </div>
  );
}

/** Whoever was signed in until now only has to enter the password. */
function firstForm({ session }: AppWindow) {
  const { ended, auth } = session.state.getState();
  // The page's own query counts only while no session has ended. Afterwards a fixed auth=login
  // replaces it, so an invitation or reset token in the address can't open another form.
  if (!ended) return { query: new URLSearchParams(window.location.search) };
  return { query: new URLSearchParams({ auth: 'login' }), email: auth.user?.email };
}

/**
 * An empty reason would leave two spaces between the sentences, which replace reduces to one.
 */
const endedText = (reason: string, { say }: Texts) =>
  say(
    `Your session has ended. ${reason} Sign in again to go on where you were.`,
    `Din session har avslutats. ${reason} Logga in igen för att fortsätta där du var.`,
  ).replace('  ', ' ');

function useAuthForm() {
  const app = useAppWindow();
  // The initializer runs on the first render only. Creating the form on each render would throw
  // away what has been typed.
  const [form] = useState(() =>
    createAuthForm({
      service: app.service,
      texts: app.texts,
      ...firstForm(app),
      onAuthenticated: (payload) => app.completeSignIn(payload),
    }),
  );
  return form;
}
