/*
 * Introduces Revenue Lab with a short explanation, three numbered steps and a button that leads to
 * the Scripts view. It takes no props and changes nothing itself; the button only asks the
 * window's navigation to switch.
 */
import { Button } from '@mantine/core';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import { IconFlask } from '../../shell/ui/icons.ts';
import styles from './revenue-lab-workspace.module.css';

export function RevenueLabEmptyState() {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  // Built on each render so that the steps follow the current language. The texts also serve as
  // React keys below, so within each language they must differ from one another.
  const steps = [
    say('Prepare a PPV in Scripts', 'Förbered PPV i Scripts'),
    say('Send to a verified chat', 'Skicka till en verifierad chatt'),
    say('Purchases match automatically', 'Köp matchas automatiskt'),
  ];
  return (
    <section className={styles.empty}>
      <IconFlask size={34} stroke={1.3} aria-hidden="true" />
      <small>REVENUE LAB · LIVE BETA</small>
      <h2>
        {say(
          'Your winning PPV ladder starts with clean data.',
          'Din vinnande PPV-stege börjar med ren data.',
        )}
      </h2>
      <p>
        {say(
          'Send priced scripts from Dovra. When a verified purchase arrives, Revenue Lab links the customer, title, price and media — without guessing.',
          'Skicka prissatta scripts från Dovra. När ett verifierat köp kommer in kopplar Revenue Lab ihop kund, titel, pris och media — utan att gissa.',
        )}
      </p>
      <ol>
        {steps.map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
      <Button onClick={() => navigation.show('scripts')}>{say('Open Scripts', 'Öppna Scripts')}</Button>
    </section>
  );
}
