/*
 * Tells the user that the cloud can't be reached and offers one button for another attempt. It
 * holds no state and starts no attempt itself; whoever renders it decides through onRetry what a
 * retry does.
 */
import { Button } from '@mantine/core';
import { IconCloudOff } from '../ui/icons.ts';
import { useTexts } from '../texts/texts.tsx';
import { BrandLogo } from '../ui/brand.tsx';
import { CenteredScreen } from '../ui/centered-screen.tsx';
import styles from './cloud-unavailable-screen.module.css';

export default function CloudUnavailableScreen({ onRetry }: { onRetry: () => void }) {
  const { say } = useTexts();
  // The alert role lets screen readers announce the message when it appears, while the icon and
  // the written name are hidden from them as decoration. onRetry is passed straight to onClick, so
  // it also receives the click event.
  return (
    <CenteredScreen role="alert">
      <p className={styles.brand}>
        <BrandLogo compact />
        <span aria-hidden="true">Dovra</span>
      </p>
      <IconCloudOff size={36} stroke={1.4} aria-hidden="true" />
      <h1>{say('Dovra Cloud is temporarily unavailable', 'Molnet går inte att nå just nu')}</h1>
      <p>
        {say(
          'You have not been signed out and your session was not deleted. Dovra never presents empty or unsynced data as current.',
          'Du är inte utloggad och din session har inte raderats. Dovra visar aldrig tom eller osynkad data som om den vore aktuell.',
        )}
      </p>
      <Button onClick={onRetry}>{say('Try connecting again', 'Försök ansluta igen')}</Button>
      <small>
        {say(
          'Dovra will reconnect automatically. Check your internet connection if the problem continues.',
          'Dovra försöker ansluta automatiskt igen. Kontrollera internetanslutningen om problemet fortsätter.',
        )}
      </small>
    </CenteredScreen>
  );
}
