/*
 * Wraps the fields it is given in a form that saves the shared profile and tells how that went.
 * Saving takes no values from the form element: the fields have already written them into the
 * profile. Progress comes back through profile.saving and messages through outcome.
 */
import type { ReactNode } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import styles from './profile-form.module.css';
import type { Outcome } from './use-outcome.ts';
import type { Profile } from './use-profile.ts';

interface ProfileFormProps {
  profile: Profile;
  outcome: Outcome;
  children: ReactNode;
  /** Stands beside the button that saves. */
  action?: ReactNode;
}

export function ProfileForm({ profile, outcome, children, action }: ProfileFormProps) {
  const { t, say } = useTexts();
  // With noValidate the browser's own checks are off, so a submit reaches save whatever the fields
  // hold.
  return (
    <form
      className={styles.form}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        void profile.save();
      }}
    >
      {children}
      <Notice tone="bad">{outcome.error}</Notice>
      <Notice tone="good">{outcome.success}</Notice>
      <div className={styles.actions}>
        <WorkButton type="submit" busy={profile.saving}>
          {profile.saving ? say('Saving...', 'Sparar...') : t('saveChanges')}
        </WorkButton>
        {action}
      </div>
    </form>
  );
}
