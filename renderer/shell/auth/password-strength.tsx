/*
 * Shows the score from passwordScore as a labelled bar of three segments, and nothing while the
 * field is empty.
 */
import { useTexts } from '../texts/texts.tsx';
import { passwordScore } from './auth-rules.ts';
import styles from './password-strength.module.css';

export function PasswordStrengthMeter({ value }: { value: string }) {
  const { say } = useTexts();
  if (!value) return null;
  const score = passwordScore(value);
  // Indexed by the score, so the order must follow 0 to 3. Score 2 reads "Good" and lights bars 1
  // and 2.
  const labels = [
    say('Too short', 'För kort'),
    say('Minimum met', 'Minimikrav uppfyllt'),
    say('Good', 'Bra'),
    say('Strong', 'Starkt'),
  ];
  return (
    <div
      className={styles.meter}
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={3}
      aria-valuenow={score}
      aria-label={`${say('Password strength', 'Lösenordsstyrka')}: ${labels[score]}`}
    >
      {[1, 2, 3].map((bar) => (
        <i key={bar} data-lit={score >= bar} />
      ))}
      <span>{labels[score]}</span>
    </div>
  );
}
