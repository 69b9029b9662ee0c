/*
 * Shows the fixed title and text from the service watch as an alert; NoticeLine decides when.
 */
import { serviceEnded } from '../live/service-watch.ts';
import { useTexts } from '../texts/texts.tsx';
import styles from './service-ended.module.css';

export function ServiceEnded() {
  const { say } = useTexts();
  return (
    <p className={styles.ended} role="alert">
      <strong>{say(...serviceEnded.title)}</strong> {say(...serviceEnded.text)}
    </p>
  );
}
