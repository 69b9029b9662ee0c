/*
 * Lays out the settings as a menu beside sections, one of which is visible at a time. The profile,
 * its outcome and the alert health are created here and passed down, so the agency and account
 * sections work on one draft. Sections not chosen stay mounted but hidden, which keeps their local
 * state while the user moves about.
 */
import { Activity, useState } from 'react';
import { isOwner } from '../../shell/state/session.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { useAuth } from '../../shell/window-context.tsx';
import { AboutSection } from './about-section.tsx';
import { AccountSection } from './account-section.tsx';
import { AgencySection } from './agency-section.tsx';
import { FeaturesSection } from './features-section.tsx';
import { GeneralSection } from './general-section.tsx';
import { SecuritySection } from './security-section.tsx';
import styles from './settings-workspace.module.css';
import { useOutcome } from './use-outcome.ts';
import { type UnsavedProfile, useProfile } from './use-profile.ts';
import { useAlertHealth } from './use-settings-health.ts';

export type SettingsTab = 'general' | 'features' | 'agency' | 'account' | 'security' | 'about';

interface SettingsWorkspaceProps {
  /**
   * Comes from the caller, so that unsaved edits outlive this component when the user goes to
   * another screen.
   */
  unsaved: UnsavedProfile;
  initialTab?: SettingsTab;
}

/** All that can be set for this computer, the account and the agency. */
export default function SettingsWorkspace({ unsaved, initialTab = 'general' }: SettingsWorkspaceProps) {
  const { t, say } = useTexts();
  const { agency } = useAuth();
  // The initial tab counts only at the first render; a later change of the prop does not move the
  // user.
  const [current, setCurrent] = useState(initialTab);
  const outcome = useOutcome();
  // The profile reports into the same outcome that the forms display, so the outcome has to be
  // created first.
  const profile = useProfile(outcome, unsaved);
  const alerts = useAlertHealth();
  const owner = isOwner(agency);

  // The order here is the order of the menu. The const assertion keeps each id a literal, which
  // lets setCurrent accept it as a SettingsTab.
  const sections = [
    { id: 'general', label: t('general'), body: <GeneralSection alerts={alerts} /> },
    { id: 'features', label: say('Control center', 'Kontrollcenter'), body: <FeaturesSection /> },
    {
      id: 'agency',
      label: t('agency'),
      body: <AgencySection profile={profile} outcome={outcome} owner={owner} />,
    },
    { id: 'account', label: t('myAccount'), body: <AccountSection profile={profile} outcome={outcome} /> },
    {
      id: 'security',
      label: say('Security & activity', 'Säkerhet & aktivitet'),
      body: <SecuritySection />,
      hidden: !owner,
    },
    { id: 'about', label: t('about'), body: <AboutSection /> },
  ] as const;
  // Only some entries carry hidden, hence the check with in. A filtered section is not mounted at
  // all, so for anyone but the owner the activity log's hook never runs.
  const shown = sections.filter((section) => !('hidden' in section && section.hidden));

  return (
    <div className={styles.settings}>
      <nav className={styles.menu} aria-label={say('Settings sections', 'Inställningssektioner')}>
        {shown.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            aria-current={id === current ? 'page' : undefined}
            onClick={() => {
              // The outcome is shared between sections, so without this a message about one would
              // still stand in another.
              outcome.clear();
              setCurrent(id);
            }}
          >
            {label}
          </button>
        ))}
      </nav>
      <DesktopPage>
        {/* A section that is left keeps what was typed into it. */}
        {shown.map(({ id, body }) => (
          <Activity key={id} mode={id === current ? 'visible' : 'hidden'}>
            {body}
          </Activity>
        ))}
      </DesktopPage>
    </div>
  );
}
