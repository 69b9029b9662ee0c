/*
 * Lays out the version, support address and download link as rows, with the update control inside
 * the version row. The support and download targets come from `productLinks`, so they are changed
 * there and not here.
 */
import { productLinks } from '../../../shared/product.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopUpdatePanel } from '../../shell/updates/update-panel.tsx';
import { BrandLogo } from '../../shell/ui/brand.tsx';
import { usePreferences } from '../../shell/window-context.tsx';
import { Row, Rows, Section } from './section.tsx';

export function AboutSection() {
  const { t, say } = useTexts();
  // Without a version the row shows the product name instead; '1.2.0' shows as 'v1.2.0'.
  const { appVersion } = usePreferences();
  return (
    <Section title={t('aboutSettingsTitle')} text={t('aboutSettingsBody')} aside={<BrandLogo />}>
      <Rows>
        <Row
          label={t('version')}
          value={appVersion ? `v${appVersion}` : 'Dovra'}
          text={say(
            'The update control below shows live when a verified new version is available for this device.',
            'Uppdateringskontrollen nedan visar live om en verifierad ny version finns för den här enheten.',
          )}
        >
          <DesktopUpdatePanel />
        </Row>
        <Row
          label={t('supportEmail')}
          value={<a href={`mailto:${productLinks.support}`}>{productLinks.support}</a>}
          text={say(
            'Contact Dovra for help with your account, sync or installation.',
            'Kontakta Dovra för hjälp med konto, synk eller installation.',
          )}
        />
        <Row
          label={t('downloads')}
          value={
            <a href={productLinks.downloads} target="_blank" rel="noopener noreferrer">
              {productLinks.downloads.replace('https://', '')}
            </a>
          }
          text={say(
            'Official, up-to-date releases for Windows and Mac.',
            'Officiella och uppdaterade versioner för Windows och Mac.',
          )}
        />
      </Rows>
    </Section>
  );
}
