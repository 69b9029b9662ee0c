/*
 * A dialog for choosing media from one creator's vault. The outer component owns the selection and
 * the frame, and the inner one owns a vault library, subscribes to its store and draws albums,
 * grid and status from it. Clicks on tiles change only the selected ids; the rows behind them are
 * looked up when the choice is handed over. Without a creator it shows just a hint and a disabled
 * sync button, and no library is made.
 */
import { Button } from '@mantine/core';
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconRefresh } from '../../shell/ui/icons.ts';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { VirtualGrid } from '../../shell/ui/virtual-grid.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import type { MediaRole } from '../scripts/script-media.ts';
import { VaultAlbums } from './vault-albums.tsx';
import { createVaultLibrary } from './vault-library.ts';
import { mediaOfAlbum, type VaultRow } from './vault-media.ts';
import styles from './vault-picker.module.css';
import { VaultTile } from './vault-tile.tsx';

interface VaultMediaPickerProps {
  creatorId: number | null;
  /** What the media are picked as. */
  mode: MediaRole;
  onSelect: (media: VaultRow[], mode: MediaRole) => void;
  onClose: () => void;
}

/** Picks media from a creator's vault. */
export default function VaultMediaPicker({ creatorId, ...props }: VaultMediaPickerProps) {
  const { t } = useTexts();
  // Kept out here rather than in Vault because the dialog takes it as its draft. It holds row ids,
  // not rows, so a reloaded row with the same id stays selected.
  const [selected, setSelected] = useState<ReadonlySet<number>>(new Set());
  return (
    <DesktopModal title={t('scriptMediaVault')} width="full" draft={[...selected]} onClose={props.onClose}>
      {creatorId ? (
        <Vault
          key={creatorId}
          creatorId={creatorId}
          selected={selected}
          onSelected={setSelected}
          {...props}
        />
      ) : (
        <>
          <div className={styles.head}>
            <p>{t('scriptVaultSelectHint')}</p>
            <Button size="xs" variant="default" disabled>
              {t('scriptVaultSync')}
            </Button>
          </div>
          <p>{t('selectedCreator')}</p>
        </>
      )}
    </DesktopModal>
  );
}

interface VaultProps extends VaultMediaPickerProps {
  /**
   * Narrowed from the picker's nullable id, since Vault is rendered only when there is a creator.
   */
  creatorId: number;
  selected: ReadonlySet<number>;
  onSelected: (ids: ReadonlySet<number>) => void;
}

function Vault({ creatorId, selected, onSelected, mode, onSelect, onClose }: VaultProps) {
  const { t } = useTexts();
  const app = useAppWindow();
  // The initializer runs once per mount, so later renders keep the same store. A change of creator
  // still gets a new library, because the key on Vault remounts it.
  const [library] = useState(() => createVaultLibrary(app, creatorId));
  const { items, albums, albumId, status, loading, syncing, nextCursor } = useStore(library.state);
  // Filtering and removing duplicates walks the whole vault, so it is repeated only when the rows,
  // the albums or the choice change, not at each click on a tile.
  const shown = useMemo(() => mediaOfAlbum(items, albums, albumId), [items, albums, albumId]);

  // Loads on mount. The cleanup makes pages still on their way stale, and a second mount of the
  // same library can simply open it again, as loading continues from the stored cursor.
  useEffect(() => {
    void library.open();
    return () => library.close();
  }, [library]);

  const toggle = (id: number) => {
    // A copy, because React compares state by reference and would skip the render if the same set
    // were changed in place.
    const next = new Set(selected);
    // Set.delete tells whether the id was there: if it was, it is now gone; if not, it is added.
    if (!next.delete(id)) next.add(id);
    onSelected(next);
  };
  // Counts the picks of all albums, not just the one on show. The rows below are likewise sought
  // among all items, so a medium picked in one album is still handed over after switching to
  // another.
  const count = selected.size;
  // The rest of a big vault may still be on its way; it isn't waited for.
  const picked = useMemo(() => items.filter(({ id }) => selected.has(id)), [items, selected]);

  return (
    <>
      <div className={styles.head}>
        <p>{t('scriptVaultSelectHint')}</p>
        <WorkButton
          size="xs"
          variant="default"
          leftSection={<IconRefresh size={14} />}
          busy={syncing}
          onClick={() => void library.syncVaultFromFansly()}
        >
          {t(syncing ? 'scriptVaultLoading' : 'scriptVaultSync')}
        </WorkButton>
      </div>
      <VaultAlbums albums={albums} items={items} activeId={albumId} onChoose={library.chooseAlbum} />
      <div className={styles.media}>
        {shown.length > 0 && (
          <VirtualGrid
            key={albumId}
            className={styles.grid}
            items={shown}
            keyOf={({ id }) => id}
            label="Media"
            rowHeight={190}
            minColumnWidth={150}
          >
            {(item, tabIndex) => (
              <VaultTile
                item={item}
                selected={selected.has(item.id)}
                tabIndex={tabIndex}
                onToggle={() => toggle(item.id)}
              />
            )}
          </VirtualGrid>
        )}
        {!shown.length && !loading && !syncing && <p className={styles.empty}>{t('scriptVaultEmpty')}</p>}
      </div>
      {nextCursor && !loading && (
        <Button size="xs" variant="default" onClick={() => void library.loadNextVaultPage()}>
          {t('scriptVaultLoadMore')}
        </Button>
      )}
      <p className={styles.status} role="status">
        {status && t(status.key).replace('{count}', String(status.count))}
      </p>
      <ModalActions>
        <span className={styles.count}>
          {count
            ? t('scriptVaultSelectedCount').replace('{count}', String(count))
            : t('scriptVaultSelectToContinue')}
        </span>
        <Button variant="default" onClick={onClose}>
          {t('cancel')}
        </Button>
        <Button disabled={!picked.length} onClick={() => onSelect(picked, mode)}>
          {t('scriptAddMedias')}
          {count > 0 && ` (${count})`}
        </Button>
      </ModalActions>
    </>
  );
}
