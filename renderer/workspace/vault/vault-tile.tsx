/*
 * Draws one medium as a toggle button, with its picture or an icon for its kind, its title and,
 * for a video, its length. The selection lives with the caller; the tile only reports clicks.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto, IconVideo } from '../../shell/ui/icons.ts';
import { Thumbnail } from './thumbnail.tsx';
import { formatMediaDuration, vaultMediaKind, vaultMediaTitle, type VaultRow } from './vault-media.ts';
import styles from './vault-tile.module.css';

interface VaultTileProps {
  item: VaultRow;
  selected: boolean;
  /**
   * Set by the grid, which decides which tile the Tab key reaches; -1 leaves a tile focusable by
   * script only.
   */
  tabIndex: 0 | -1;
  onToggle: () => void;
}

export function VaultTile({ item, selected, tabIndex, onToggle }: VaultTileProps) {
  const { t } = useTexts();
  const isVideo = vaultMediaKind(item) === 'video';
  // Images get an empty string, which hides both the badge and the text after the kind, as does a
  // video of unknown length.
  const duration = isVideo ? formatMediaDuration(item) : '';
  const Icon = isVideo ? IconVideo : IconPhoto;
  return (
    <button
      type="button"
      className={styles.tile}
      aria-pressed={selected}
      tabIndex={tabIndex}
      onClick={onToggle}
    >
      <span className={styles.picture}>
        <Thumbnail path={item.local_path} alt="">
          <Icon size={26} stroke={1.2} aria-hidden="true" />
        </Thumbnail>
        <i aria-hidden="true">{selected ? '✓' : '+'}</i>
        {duration && <b aria-hidden="true">{duration}</b>}
      </span>
      <strong>{vaultMediaTitle(item)}</strong>
      <small>
        {t(isVideo ? 'scriptMediaVideo' : 'scriptMediaImage')}
        {duration && ` · ${duration}`}
      </small>
    </button>
  );
}
