/*
 * Shows the signed-in person's profile, role and logout button. Edits to the name go through
 * `profile.change` into a form that the caller provides, and `ProfileForm` is given that same
 * profile and `outcome`. Logging out runs apart from this, with its progress and error read from
 * the session store.
 */
import { TextInput } from '@mantine/core';
import { useStore } from 'zustand';
import { Initial } from '../../shell/ui/initial.tsx';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { useAppWindow, useAuth } from '../../shell/window-context.tsx';
import { ProfileForm } from './profile-form.tsx';
import fields from './profile-form.module.css';
import { Row, Rows, Section } from './section.tsx';
import type { Outcome } from './use-outcome.ts';
import type { Profile } from './use-profile.ts';

/**
 * The avatar text comes from the signed-in `user`, not from the form, so it doesn't follow the
 * typing; it falls back from name to address to 'D'. The email field shows the form's value but is
 * read-only and has no change handler.
 */
export function AccountSection({ profile, outcome }: { profile: Profile; outcome: Outcome }) {
  const { t, say } = useTexts();
  const { session } = useAppWindow();
  // `agency` may be absent or carry no role; the role row then reads 'owner'.
  const { agency, user } = useAuth();
  // Logout state lives in the session, not in this section, so it doesn't depend on the section
  // staying open. A failed logout shows below the form and not through `outcome`, which goes to
  // the profile form.
  const { isLoggingOut, logoutError } = useStore(session.state);
  return (
    <Section
      title={t('accountSettingsTitle')}
      text={t('accountSettingsBody')}
      aside={<Initial text={user?.displayName || user?.email || 'D'} size={44} />}
    >
      <ProfileForm
        profile={profile}
        outcome={outcome}
        action={
          <WorkButton variant="default" busy={isLoggingOut} onClick={() => void session.logout()}>
            {isLoggingOut ? say('Logging out...', 'Loggar ut...') : t('logout')}
          </WorkButton>
        }
      >
        <TextInput
          className={fields.field}
          label={t('userName')}
          placeholder={t('fullName')}
          autoComplete="name"
          value={profile.form.displayName}
          onChange={(event) => profile.change({ displayName: event.currentTarget.value })}
        />
        <TextInput
          className={fields.field}
          type="email"
          label={t('emailAddress')}
          placeholder="name@youragency.com"
          readOnly
          value={profile.form.email}
          inputWrapperOrder={['label', 'input', 'description']}
          description={say(
            'Email is your verified account identity. Contact support for a secure change with identity verification.',
            'E-post är din verifierade kontoidentitet. Kontakta support för ett säkert byte med identitetskontroll.',
          )}
        />
        <Rows>
          <Row
            label={t('membershipRole')}
            value={agency?.role ?? 'owner'}
            text={say(
              'Role controls access inside this workspace.',
              'Rollen styr åtkomst i detta workspace.',
            )}
          />
          <Row
            label={t('privacyNote')}
            value={say('Isolated account', 'Isolerat konto')}
            text={t('privacyNoteBody')}
          />
        </Rows>
      </ProfileForm>
      <Notice tone="bad">{logoutError}</Notice>
      <p className={fields.note}>
        {say(
          'Password reset is handled from the login screen.',
          'Lösenordsåterställning hanteras från inloggningssidan.',
        )}
      </p>
    </Section>
  );
}
