/*
 * Catches what is thrown while the screens beneath it are drawn. React calls
 * getDerivedStateFromError first, and the error it stores makes render choose the restart screen;
 * componentDidCatch then logs it. Nothing here clears the error again, so the way out is the
 * button that reloads the page.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { serviceEnded } from '../live/service-watch.ts';
import { documentTexts } from '../texts/texts.tsx';
import { CenteredScreen } from './centered-screen.tsx';
import styles from './error-boundary.module.css';

/** Replaces the whole window by a way to start it again when a screen fails to draw. */
export class AppErrorBoundary extends Component<{ children: ReactNode }, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };

  static getDerivedStateFromError(error: unknown) {
    // Code can throw a value of any type. Wrapping it gives RestartScreen a message to test and to
    // show: a thrown 'x' becomes an Error with the message 'x'.
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('Dovra render error', error, componentStack ?? '');
  }

  override render() {
    const { error } = this.state;
    return error ? <RestartScreen error={error} /> : this.props.children;
  }
}

/** As the browser tells of a part of the window that the local service didn't give out. */
const missingCode = /dynamically imported module|preload CSS/i;

function RestartScreen({ error }: { error: Error }) {
  // Without a TextsProvider above, useTexts would fall back to English, so the page's lang
  // attribute decides.
  const { say } = documentTexts();
  // This rests on the wording of the browser's message.
  const isServiceGone = missingCode.test(error.message);
  return (
    <CenteredScreen role="alert" className={styles.screen}>
      <h1>
        {isServiceGone
          ? say(...serviceEnded.title)
          : say('Dovra needs a quick restart', 'Dovra behöver startas om')}
      </h1>
      <p>
        {isServiceGone
          ? say(...serviceEnded.text)
          : say(
              'Your workspace data is safe. Reload the app to continue.',
              'Din arbetsyta är säker. Ladda om appen för att fortsätta.',
            )}
      </p>
      <button type="button" onClick={() => window.location.reload()}>
        {say('Reload Dovra', 'Ladda om Dovra')}
      </button>
      <details>
        <summary>{say('Technical details', 'Tekniska detaljer')}</summary>
        <code>{error.message}</code>
      </details>
    </CenteredScreen>
  );
}
