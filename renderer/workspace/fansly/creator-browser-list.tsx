/*
 * Lists the creators a user may see beside the embedded pages, with a search, the controls of the
 * front page and two live counts. The search text lives in the desk's state and the filtered rows
 * are worked out from it on each render. Who is in front comes from a separate store, which the
 * list reads to mark the chosen row. The counts sit in small components with their own
 * subscriptions, so a changing page needn't redraw the whole list.
 */
import { TextInput } from '@mantine/core';
import { useStore } from 'zustand';
import { isOwner } from '../../shell/state/session.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPlus, IconRefresh, IconSearch, IconUsers } from '../../shell/ui/icons.ts';
import { VirtualGrid } from '../../shell/ui/virtual-grid.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import { unreadTotal } from '../pages/page-state.ts';
import { BrowserControls } from './browser-controls.tsx';
import styles from './creator-browser-list.module.css';
import { CreatorRow } from './creator-row.tsx';
import { useDesk, useFront, usePage } from './use-desk.ts';

export function CreatorBrowserList() {
  const { t, say } = useTexts();
  const { navigation } = useAppWindow();
  const { state, front, reloadPage } = useDesk();
  const { visible } = useCreators();
  // Selecting just the id keeps other changes in the front store from rendering the list again.
  const inFront = useStore(front, ({ creatorId }) => creatorId);
  const { agency } = useAuth();
  const search = useStore(state, (desk) => desk.search);
  const wanted = search.toLowerCase();
  const rows = visible.filter((creator) =>
    [creator.display_name, creator.handle, creator.platform_creator_id]
      .map((text) => text ?? '')
      .join(' ')
      .toLowerCase()
      .includes(wanted),
  );
  // The number in the summary counts all visible creators and doesn't shrink with the search. If
  // the search hides the creator in front, findIndex gives -1 and no row is the chosen one. The
  // button for adding is shown to owners alone.
  return (
    <aside className={styles.list} aria-label={t('creators')}>
      <div className={styles.search}>
        <TextInput
          size="xs"
          type="search"
          placeholder={t('search')}
          aria-label={t('search')}
          leftSection={<IconSearch size={14} aria-hidden="true" />}
          value={search}
          onChange={({ currentTarget }) => state.setState({ search: currentTarget.value })}
        />
        <button
          type="button"
          className={styles.icon}
          aria-label={say('Reload Fansly', 'Ladda om Fansly')}
          title={say('Reload Fansly', 'Ladda om Fansly')}
          onClick={reloadPage}
        >
          <IconRefresh size={16} aria-hidden="true" />
        </button>
      </div>
      <div className={styles.summary}>
        <button type="button" className={styles.scope}>
          {t('allCreators')} ⌄
        </button>
        <span>
          <b>{visible.length}</b> {t('visibleCount')}
        </span>
        <UnreadTotal />
      </div>
      <OnlineFansButton />
      <BrowserControls />
      {rows.length > 0 ? (
        <VirtualGrid
          className={styles.rows}
          items={rows}
          keyOf={({ id }) => id}
          label={t('creators')}
          rowHeight={48}
          chosen={rows.findIndex(({ id }) => id === inFront)}
        >
          {(creator, tabIndex) => <CreatorRow creator={creator} tabIndex={tabIndex} />}
        </VirtualGrid>
      ) : (
        <p className={`${styles.rows} ${styles.empty}`}>{t('noVisibleCreatorsMatch')}</p>
      )}
      {isOwner(agency) && (
        <button type="button" className={styles.add} onClick={() => navigation.show('creators')}>
          <IconPlus size={15} aria-hidden="true" />
          {t('addCreator')}
        </button>
      )}
    </aside>
  );
}

/**
 * Sums over the state of the pages rather than over the filtered rows, so searching leaves the
 * total as it is.
 */
function UnreadTotal() {
  const { t } = useTexts();
  const { pages } = useDesk();
  const total = useStore(pages.states, unreadTotal);
  return (
    <span>
      <b>{total}</b> {t('unread')}
    </span>
  );
}

/**
 * Concerns the page in front, so the number changes with the creator chosen. A click only raises a
 * flag in the desk's state, and whatever shows the fans has to watch that flag.
 */
function OnlineFansButton() {
  const { t } = useTexts();
  const { state } = useDesk();
  const { creatorId } = useFront();
  // A dash stands for a count not yet observed, which keeps it apart from a real 0.
  const count = usePage(creatorId, ({ onlineObserved, onlineCount }) => (onlineObserved ? onlineCount : '—'));
  return (
    <button type="button" className={styles.online} onClick={() => state.setState({ onlineFansOpen: true })}>
      <IconUsers size={15} aria-hidden="true" />
      {t('onlineFans')}
      <b>{count}</b>
    </button>
  );
}
