/*
 * Puts the two-factor card and the activity history on one page around a single log. The refresh
 * button and the card both reload that log, and ActivityLog draws it and can extend it.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { ActivityLog } from './activity-log.tsx';
import { Row, Rows, Section } from './section.tsx';
import { TwoFactor } from './two-factor.tsx';
import { useActivityLog } from './use-activity-log.ts';

/** For owners: two-factor sign-in, and who did what in the workspace. */
export function SecuritySection() {
  const { say } = useTexts();
  // Created here and not in ActivityLog, because three parts need the same instance; with a log of
  // their own, the button and the card would reload something that is not on screen.
  const log = useActivityLog();
  return (
    <Section
      title={say('Security and activity', 'Säkerhet och aktivitet')}
      text={say(
        'A traceable history of the important account, team and data changes in this workspace.',
        'En spårbar historik över viktiga konto-, team- och dataändringar i den här arbetsytan.',
      )}
      aside={
        <WorkButton variant="default" busy={log.loading} onClick={() => void log.load()}>
          {say('Refresh', 'Uppdatera')}
        </WorkButton>
      }
    >
      <TwoFactor onChanged={() => void log.load()} />
      <Rows>
        <Row
          label={say('Secrets are never shown', 'Hemligheter visas aldrig')}
          text={say(
            'Passwords, tokens and cookies are filtered out on the server.',
            'Lösenord, nycklar och cookies filtreras bort på servern.',
          )}
        />
      </Rows>
      <ActivityLog log={log} />
    </Section>
  );
}
