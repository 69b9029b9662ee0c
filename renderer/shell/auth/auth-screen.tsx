import { useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../texts/texts.tsx';
import { LanguageToggle, ThemeToggle } from '../ui/choices.tsx';
import { ServiceEnded } from '../views/service-ended.tsx';
import { useAppWindow } from '../window-context.tsx';
import { AuthCard } from './auth-card.tsx';
import { createAuthForm } from './auth-form.ts';
import styles from './auth-screen.module.css';
import { BrandPanel } from './brand-panel.tsx';

/** Registration, sign-in, password reset and invitations. */
export default function AuthScreen() {
  const { say, language } = useTexts();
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
          <AuthCard form={form} />
        </main>
        <footer className={styles.foot}>
          <span>Windows &amp; macOS</span>
          <span>{say('Your workspace. Everywhere.', 'Ditt workspace. Överallt.')}</span>
        </footer>
      </div>
    </div>
  );
}

function useAuthForm() {
  const app = useAppWindow();
  const [form] = useState(() =>
    createAuthForm({
      service: app.service,
      texts: app.texts,
      query: new URLSearchParams(window.location.search),
      onAuthenticated: (payload) => app.completeSignIn(payload),
    }),
  );
  return form;
}
