/*
 * Gathers the choices for this computer, theme and language, with the state of the session, the
 * cloud and the purchase alerts. The cloud's health comes from a store in the app window, the
 * alerts' health from the parent. Two helpers, cloudRow and alertRow, turn these into the props of
 * a Row, which are spread into the markup. Both cope with health that has not arrived yet.
 */
import { Button } from '@mantine/core';
import type { CloudHealth } from '../../../shared/accounts.ts';
import { useStore } from 'zustand';
import { hasCloud } from '../../shell/live/cloud-watch.ts';
import { localTime } from '../../shell/format.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { LanguageToggle, ThemeToggle } from '../../shell/ui/choices.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import { Row, Rows, Section } from './section.tsx';
import type { useAlertHealth } from './use-settings-health.ts';

interface GeneralSectionProps {
  /**
   * The result of the hook is passed in, so this section only reads the health and starts the
   * test.
   */
  alerts: ReturnType<typeof useAlertHealth>;
}

export function GeneralSection({ alerts }: GeneralSectionProps) {
  const texts = useTexts();
  const { t, say } = texts;
  // Selecting health alone means other changes in the cloud store do not render this section
  // again. It can be null, which cloudRow shows as a check in progress.
  const cloud = useStore(useAppWindow().cloud.state, ({ health }) => health);
  // The row about data kept on this computer needs a known health without a cloud. While health is
  // still null the sync row stands there instead, so nobody is told too early that the data is
  // only local.
  return (
    <Section title={t('generalSettingsTitle')} text={t('generalSettingsBody')}>
      <Rows>
        <Row
          label={say('Appearance', 'Utseende')}
          text={say(
            'Choose how Dovra looks on this computer.',
            'Välj hur Dovra ska se ut på den här datorn.',
          )}
        >
          <ThemeToggle />
        </Row>
        <Row
          label={t('language')}
          text={say(
            'Switch the entire app instantly between English and Swedish.',
            'Byt hela appen direkt mellan svenska och engelska.',
          )}
        >
          <LanguageToggle />
        </Row>
        <Row
          label={t('workspaceMode')}
          value={say('Tenant-isolated session', 'Tenant-isolerad session')}
          text={say(
            'Access is checked against your active workspace and role on every protected API request.',
            'Åtkomst kontrolleras mot ditt aktiva workspace och din roll på varje skyddat API-anrop.',
          )}
        />
        {cloud && !hasCloud(cloud) ? (
          <Row
            label={say('Your data', 'Dina data')}
            value={say('Saved on this computer', 'Sparas på den här datorn')}
            text={say('What you record in Dovra is kept here.', 'Det som du registrerar i Dovra finns här.')}
          />
        ) : (
          <Row label={t('cloudSyncStatus')} {...cloudRow(cloud, texts)} />
        )}
        <Row
          label={say('Secure Fansly session', 'Säker Fansly-session')}
          value={say('Device protected', 'Enhetsskyddad')}
          text={
            hasCloud(cloud)
              ? say(
                  'Only the Fansly sign-in session stays securely on this device so you remain signed in. CRM data stays in the cloud.',
                  'Endast Fanslys inloggningssession ligger säkert på enheten så att du förblir inloggad. CRM-data sparas i molnet.',
                )
              : say(
                  'The Fansly sign-in session stays securely on this device so you remain signed in.',
                  'Fanslys inloggningssession ligger säkert på enheten så att du förblir inloggad.',
                )
          }
        />
        <Row label={say('Live purchase alerts', 'Live köpnotiser')} {...alertRow(alerts.health, texts)}>
          <Button size="xs" variant="default" onClick={() => alerts.test()}>
            {say('Test live chain', 'Testa livekedjan')}
          </Button>
        </Row>
      </Rows>
    </Section>
  );
}

/**
 * Has three results: connected, degraded for any other status, and checking while there is no
 * health.
 */
function cloudRow(cloud: CloudHealth | null, { say, language }: Texts) {
  if (cloud?.status === 'connected') {
    // A connection without a recorded time still counts as verified, and the text then names this
    // session instead of a time.
    const time = cloud.lastSuccessAt
      ? localTime(cloud.lastSuccessAt, language)
      : say('this session', 'den här sessionen');
    // The const assertion keeps tone as the literal 'good'; widened to string it would not fit the
    // tone of a Row.
    return {
      tone: 'good',
      value: say('Connected and verified', 'Ansluten och verifierad'),
      text: `${say('Last verified', 'Senast verifierad')}: ${time}`,
    } as const;
  }
  // Only a known but unconnected cloud gets the warning tone. A check in progress leaves tone
  // undefined and so stays neutral.
  return {
    tone: cloud ? 'warn' : undefined,
    value: cloud
      ? say('Temporarily degraded', 'Tillfälligt begränsad')
      : say('Checking connection', 'Kontrollerar anslutningen'),
    text: say(
      'Data may be shown from the last verified state. Retry when the connection returns.',
      'Data kan visas från senast verifierade state. Försök igen när anslutningen är tillbaka.',
    ),
  } as const;
}

/**
 * Headline and detail each follow their own order of precedence. With 2 monitored creators, no
 * error and no alert shown yet, they give 'Monitoring configured' and '2 creators registered…'.
 */
function alertRow(health: GeneralSectionProps['alerts']['health'], { say, language }: Texts) {
  // Missing health counts as no monitored creators.
  const monitored = health?.monitoredCreators ?? 0;
  const shownAt = health?.lastNativeShownAt;
  return { value: headline(), text: detail() };

  function headline() {
    // Only an explicit false means unsupported; health that is missing or silent about it falls
    // through to the next checks.
    if (health?.supported === false) {
      return say('System notifications unavailable', 'Systemnotiser stöds inte');
    }
    // An alert that was really shown says more than a configuration, so it comes before the count.
    if (shownAt) return say('Desktop alert verified', 'Datornotis verifierad');
    if (monitored > 0) return say('Monitoring configured', 'Övervakning konfigurerad');
    return say('No active creator monitored', 'Ingen aktiv modell övervakas');
  }

  function detail() {
    // An error comes first, as it is the most useful thing to read, and is shown as it was
    // received, without translation.
    if (health?.lastNativeError) return health.lastNativeError;
    if (shownAt) {
      return `${say('Last verified', 'Senast verifierad')}: ${localTime(shownAt, language, { seconds: true })}`;
    }
    return say(
      `${monitored} creators registered in the live chain · test sound and desktop alert`,
      `${monitored} modeller är registrerade i livekedjan · testa ljud och datornotis`,
    );
  }
}
