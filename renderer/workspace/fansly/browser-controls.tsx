/*
 * Shows which Fansly section the front creator's page is in and steers that page. The section is
 * derived from the page's address on each render, with the last chosen section passed along as a
 * second hint. Whether the menu is open and what was chosen last live in the desk's shared state,
 * so they outlast this component and other parts of the desk can change them. Navigation itself is
 * left to the pages object.
 */
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconArrowLeft, IconChevronDown, IconRefresh } from '../../shell/ui/icons.ts';
import { navigateFanslySection } from '../pages/navigate-section.ts';
import { currentFanslySection, fanslyDestinations, type FanslySection } from '../pages/sections.ts';
import styles from './browser-controls.module.css';
import { useDesk, useFront, usePage } from './use-desk.ts';

/** Leads the page in front: to a section, back, or to a fresh start. */
export function BrowserControls() {
  const { t, say } = useTexts();
  const { state, pages, reloadPage } = useDesk();
  const { creatorId } = useFront();
  const { menuOpen, lastSection } = useStore(state);
  // The page's url serves as long as no address is known.
  const address = usePage(creatorId, (page) => page.address || page.url);
  // Returned as a whole section, since the button needs its label and icon. The menu marks an
  // entry as current by identity, so this has to be the very object from the list and not a copy.
  const current = currentFanslySection(address, lastSection);

  // Closes the menu and records the section first, so the bar can react before the page has
  // loaded. The navigation isn't awaited.
  function choose(section: FanslySection) {
    state.setState({ menuOpen: false, lastSection: section.id });
    void navigateFanslySection(pages, creatorId, section);
  }

  // Escape is caught on the wrapper because key events bubble, so it closes the menu from the
  // bar's buttons as well as from the entries. Going back does nothing while the creator has no
  // page element.
  return (
    <div
      className={styles.controls}
      onKeyDown={({ key }) => key === 'Escape' && state.setState({ menuOpen: false })}
    >
      <div className={styles.bar}>
        <button
          type="button"
          className={styles.section}
          title={say(...current.label)}
          aria-expanded={menuOpen}
          onClick={() => state.setState({ menuOpen: !menuOpen })}
        >
          <current.Icon size={15} aria-hidden="true" />
          <span>{say(...current.label)}</span>
          <IconChevronDown size={14} aria-hidden="true" />
        </button>
        <button
          type="button"
          aria-label={t('back')}
          title={t('back')}
          onClick={() => pages.element(creatorId)?.goBack()}
        >
          <IconArrowLeft size={15} aria-hidden="true" />
        </button>
        <button type="button" aria-label={t('reload')} title={t('reload')} onClick={reloadPage}>
          <IconRefresh size={15} aria-hidden="true" />
        </button>
      </div>
      {menuOpen && (
        <nav className={styles.menu} aria-label={t('fanslySections')}>
          {fanslyDestinations.map((section) => (
            <button
              key={section.id}
              type="button"
              title={say(...section.label)}
              aria-current={section === current}
              onClick={() => choose(section)}
            >
              <section.Icon size={15} aria-hidden="true" />
              {say(...section.label)}
            </button>
          ))}
        </nav>
      )}
    </div>
  );
}
