/*
 * Draws a single alert for all sessions that need attention: the first is named and gets the
 * button, the others are only counted. The list comes from the notices store, so once the first
 * session leaves it, the next one takes its place without any step here.
 */
import { Button } from '@mantine/core';
import { IconPlugConnectedX } from '../ui/icons.ts';
import { useStore } from 'zustand';
import { useTexts } from '../texts/texts.tsx';
import { useAppWindow } from '../window-context.tsx';
import styles from './session-notice.module.css';

/** Names the first creator whose Fansly session needs a new login, or another one. */
export function SessionNotice() {
  const { say } = useTexts();
  const { navigation, notices } = useAppWindow();
  // With three sessions, `first` is the one named and `count` becomes 2. With an empty list
  // `first` is undefined and nothing is drawn.
  const [first, ...others] = useStore(notices.state, ({ sessions }) => sessions);
  if (!first) return null;
  // Zero leaves out the closing sentence, so a single session gets only its own text. Any status
  // other than `wrong_account` gets the words for reconnecting.
  const count = others.length;
  return (
    <div className={styles.notice} role="alert">
      <IconPlugConnectedX size={18} stroke={1.6} aria-hidden="true" />
      {/* Before the text, which differs in length: the button stays where it is. */}
      <Button size="xs" variant="default" onClick={() => navigation.openFansly(first.creatorId)}>
        {say('Open Fansly', 'Öppna Fansly')}
      </Button>
      <p>
        {first.status === 'wrong_account' ? (
          <>
            <strong>
              {say('Wrong account for', 'Fel konto för')} {first.creatorName}
            </strong>{' '}
            {say(
              'Nothing is read or sent for this creator until her own account is signed in.',
              'Inget läses eller skickas för denna modell förrän hennes eget konto är inloggat.',
            )}
          </>
        ) : (
          <>
            <strong>
              {say('Reconnect Fansly for', 'Koppla Fansly igen för')} {first.creatorName}
            </strong>{' '}
            {say(
              'Ondi is safely paused for this creator until the session is verified.',
              'Ondi är säkert pausad för denna modell tills sessionen är verifierad.',
            )}
          </>
        )}
        {count > 0 &&
          ` ${say(`${count} more creator needs reconnecting.`, `Ytterligare ${count} modell behöver kopplas.`)}`}
      </p>
    </div>
  );
}
