/*
 * Shows a row of album buttons above the media, with the active one pressed. It keeps no state: a
 * click hands the album's id to the caller, whose new activeId then moves the pressed mark.
 */
import type { VaultAlbum } from '../../../shared/fansly/vault.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto } from '../../shell/ui/icons.ts';
import styles from './vault-albums.module.css';
import type { VaultRow } from './vault-media.ts';

interface VaultAlbumsProps {
  albums: readonly VaultAlbum[];
  items: readonly VaultRow[];
  activeId: string;
  onChoose: (id: string) => void;
}

export function VaultAlbums({ albums, items, activeId, onChoose }: VaultAlbumsProps) {
  const { t } = useTexts();
  // Stands in while there are no albums, so that the row isn't bare. Its count is the number of
  // rows loaded so far, and its cover is the first row's picture; an empty cover falls back to the
  // icon.
  const everything = { id: 'All', name: 'All', count: items.length, coverUrl: items[0]?.local_path ?? '' };
  return (
    <div>
      <h3 className={styles.heading}>{t('scriptMyAlbums')}</h3>
      <div className={styles.albums}>
        {(albums.length ? albums : [everything]).map(({ id, name, count, coverUrl }) => (
          <button
            key={id}
            type="button"
            aria-pressed={albums.length ? id === activeId : true}
            onClick={() => onChoose(id)}
          >
            <span>
              {coverUrl ? (
                <img src={coverUrl} alt="" loading="lazy" referrerPolicy="no-referrer" draggable={false} />
              ) : (
                <IconPhoto size={16} aria-hidden="true" />
              )}
            </span>
            <strong>{name}</strong>
            <small>{count || 0}</small>
          </button>
        ))}
      </div>
    </div>
  );
}
