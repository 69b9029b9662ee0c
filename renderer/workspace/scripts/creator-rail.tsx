/*
 * Offers the creators as a searchable column of buttons and reports which one was chosen. The
 * choice is held by the parent as text and merely marked here, while the search and the running
 * reload are local. Searching therefore never changes the choice, even when it hides the chosen
 * creator.
 */
import { Button, TextInput } from '@mantine/core';
import { useState } from 'react';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconRefresh, IconSearch, IconUsers } from '../../shell/ui/icons.ts';
import { useChosenInSight } from '../../shell/ui/use-chosen-in-sight.ts';
import { CreatorAvatar } from '../creators/creator-avatar.tsx';
import styles from './creator-rail.module.css';

interface CreatorRailProps {
  creators: readonly CreatorWithStats[];
  /** A creator's id as text, or "all". */
  scope: string;
  /**
   * Gets the same form that the scope has, so a creator with the id 7 is passed as "7".
   */
  onChoose: (scope: string) => void;
  onReload: () => Promise<void>;
}

/** Chooses whose scripts are listed. */
export function CreatorRail({ creators, scope, onChoose, onReload }: CreatorRailProps) {
  const { t } = useTexts();
  const list = useChosenInSight();
  const [search, setSearch] = useState('');
  const [reloading, setReloading] = useState(false);
  // Name and handle are searched as one text without regard to case. For "Mia" with the handle
  // "mia_x", both "MIA" and "a mia" are found. An empty search keeps everybody, and a missing
  // handle adds nothing.
  const shown = creators.filter(({ display_name, handle }) =>
    `${display_name} ${handle ?? ''}`.toLowerCase().includes(search.toLowerCase()),
  );

  async function reload() {
    // The button is marked busy but not disabled, so a second click gets this far and is dropped
    // here.
    if (reloading) return;
    setReloading(true);
    // The list stays as it was.
    await onReload().catch(() => undefined);
    // Reached after a failure as well, because the rejection was caught above. Otherwise one
    // failed reload would block the button for good.
    setReloading(false);
  }

  // The choice of all creators stands outside the search and can be reached even when nobody
  // matches.
  return (
    <nav className={styles.rail} aria-label={t('creators')}>
      <div className={styles.head}>
        <TextInput
          type="search"
          aria-label={t('search')}
          placeholder={t('search')}
          leftSection={<IconSearch size={15} />}
          value={search}
          onChange={({ currentTarget }) => setSearch(currentTarget.value)}
        />
        <Button
          h={34}
          px={9}
          variant="default"
          aria-label={t('reload')}
          title={t('reload')}
          aria-busy={reloading}
          onClick={() => void reload()}
        >
          <IconRefresh size={15} />
        </Button>
      </div>
      <div ref={list} className={styles.creators}>
        <button
          type="button"
          aria-current={scope === 'all' ? 'true' : undefined}
          onClick={() => onChoose('all')}
        >
          <span className={styles.everyone}>
            <IconUsers size={16} aria-hidden="true" />
          </span>
          <strong>{t('allCreators')}</strong>
        </button>
        {shown.map((creator) => (
          <button
            key={creator.id}
            type="button"
            aria-current={scope === String(creator.id) ? 'true' : undefined}
            onClick={() => onChoose(String(creator.id))}
          >
            <CreatorAvatar creator={creator} size={30} />
            <span>
              <strong>{creator.display_name || creator.handle}</strong>
              <small>{creator.handle || 'Fansly'}</small>
            </span>
          </button>
        ))}
        {!shown.length && <p>{t('noVisibleCreatorsMatch')}</p>}
      </div>
    </nav>
  );
}
