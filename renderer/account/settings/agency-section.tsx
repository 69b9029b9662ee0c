/*
 * Shows the agency's name, data protection and platforms, with the name editable for the owner
 * alone. An owner gets a ProfileForm whose field writes into the shared profile, while others get
 * the saved name as a plain row. The rows of facts are the same for both and are built once before
 * that choice.
 */
import { TextInput } from '@mantine/core';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAuth } from '../../shell/window-context.tsx';
import { ProfileForm } from './profile-form.tsx';
import fields from './profile-form.module.css';
import { Row, Rows, Section } from './section.tsx';
import type { Outcome } from './use-outcome.ts';
import type { Profile } from './use-profile.ts';
import { WorkspaceDataActions } from './workspace-data-actions.tsx';

interface AgencySectionProps {
  /**
   * Profile and outcome belong to the settings workspace, so the draft and its messages are shared
   * with the account section.
   */
  profile: Profile;
  outcome: Outcome;
  owner: boolean;
}

export function AgencySection({ profile, outcome, owner }: AgencySectionProps) {
  const { t, say } = useTexts();
  const { agency } = useAuth();
  // The fallback covers a missing agency or a value that is no list. An empty list is kept and
  // gives an empty value in the row.
  const platforms = Array.isArray(agency?.selectedPlatforms) ? agency.selectedPlatforms : ['fansly'];
  // Each platform name gets a capital first letter and they are joined by commas: ['fansly'] is
  // shown as 'Fansly'.
  const facts = (
    <>
      <Row
        label={say('Data protection', 'Dataskydd')}
        value={say('Isolated workspace', 'Isolerad arbetsyta')}
        text={say(
          'Your agency data is separated from every other Dovra account.',
          'Din byrås data är separerad från alla andra Dovra-konton.',
        )}
      />
      <Row
        label={t('selectedPlatforms')}
        value={platforms.map((name) => name.charAt(0).toUpperCase() + name.slice(1)).join(', ')}
        text={say(
          'Selected platform. Connection health is verified separately for each creator under Creators.',
          'Vald plattform. Anslutningsstatus verifieras separat per modell under Modeller.',
        )}
      />
    </>
  );
  // The owner's field shows the draft in profile.form, the row for others shows agency.name. The
  // data actions get the same outcome as the form around them, so what they report there appears
  // in the form's notices.
  return (
    <Section title={t('agencySettingsTitle')} text={t('agencySettingsBody')}>
      {owner ? (
        <ProfileForm profile={profile} outcome={outcome}>
          <TextInput
            className={fields.field}
            label={t('agencyName')}
            placeholder={t('agencyPlaceholder')}
            autoComplete="organization"
            value={profile.form.agencyName}
            onChange={(event) => profile.change({ agencyName: event.currentTarget.value })}
          />
          <Rows>
            {facts}
            <WorkspaceDataActions outcome={outcome} />
          </Rows>
        </ProfileForm>
      ) : (
        <Rows>
          <Row
            label={t('agencyName')}
            value={agency?.name}
            text={say('Only the owner can change the name.', 'Bara ägaren kan ändra namnet.')}
          />
          {facts}
        </Rows>
      )}
    </Section>
  );
}
