/*
 * Shows a full-screen alert with a retry button in one of two versions, chosen by isServiceGone.
 * That flag decides the icon, the heading, the text and the closing note together, so that the
 * user learns which connection is broken. The component keeps no state, and the button leaves the
 * new attempt to onRetry.
 */
import { Button } from '@mantine/core';
import { serviceEnded } from '../live/service-watch.ts';
import { IconCloudOff, IconPlugConnectedX } from '../ui/icons.ts';
import { useTexts } from '../texts/texts.tsx';
import { BrandLogo } from '../ui/brand.tsx';
import { CenteredScreen } from '../ui/centered-screen.tsx';
import styles from './unavailable-screen.module.css';

interface UnavailableScreenProps {
  /** The local service doesn't answer. Otherwise it does, and can't reach the cloud. */
  isServiceGone: boolean;
  /**
   * Called from the button in both cases, so it has to suit a silent local service as well as an
   * unreachable cloud.
   */
  onRetry: () => void;
}

/** Stands in for the workspace while nobody can say who is signed in. */
export function UnavailableScreen({ isServiceGone, onRetry }: UnavailableScreenProps) {
  const { say } = useTexts();
  const Icon = isServiceGone ? IconPlugConnectedX : IconCloudOff;
  // serviceEnded.title and serviceEnded.text are spread into say, so each must list its texts in
  // the order of say's parameters. The note about reconnecting belongs to the cloud case alone, as
  // it speaks of the internet connection.
  return (
    <CenteredScreen role="alert">
      <p className={styles.brand}>
        <BrandLogo compact />
        <span aria-hidden="true">Dovra</span>
      </p>
      <Icon size={36} stroke={1.4} aria-hidden="true" />
      {isServiceGone ? (
        <>
          <h1>{say(...serviceEnded.title)}</h1>
          <p>{say(...serviceEnded.text)}</p>
        </>
      ) : (
        <>
          <h1>{say('Dovra Cloud is temporarily unavailable', 'Molnet går inte att nå just nu')}</h1>
          <p>
            {say(
              'You have not been signed out and your session was not deleted. Dovra never presents empty or unsynced data as current.',
              'Du är inte utloggad och din session har inte raderats. Dovra visar aldrig tom eller osynkad data som om den vore aktuell.',
            )}
          </p>
        </>
      )}
      <Button onClick={onRetry}>{say('Try connecting again', 'Försök ansluta igen')}</Button>
      {!isServiceGone && (
        <small>
          {say(
            'Dovra will reconnect automatically. Check your internet connection if the problem continues.',
            'Dovra försöker ansluta automatiskt igen. Kontrollera internetanslutningen om problemet fortsätter.',
          )}
        </small>
      )}
    </CenteredScreen>
  );
}
