/*
 * Draws one medium as a small figure with its kind, its length if it is a video, and the marks and
 * buttons its caller asks for. It keeps no state: title, kind and duration are worked out from the
 * medium at every render.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto, IconVideo, IconX } from '../../shell/ui/icons.ts';
import { Thumbnail } from '../vault/thumbnail.tsx';
import {
  formatMediaDuration,
  vaultMediaKind,
  vaultMediaTitle,
  type MediaKind,
  type NamedMedium,
} from '../vault/vault-media.ts';
import styles from './media-thumb.module.css';

interface ScriptMediaThumbProps {
  medium: NamedMedium & { duration_seconds?: number | null };
  /**
   * Goes before the kind that is read from the medium.
   */
  kind?: MediaKind;
  /** Sent free beside what is sold. */
  preview?: boolean;
  /**
   * Without it there is no remove button, as in the hover preview of the chat's scripts.
   */
  onRemove?: () => void;
}

export function ScriptMediaThumb({ medium, kind, preview = false, onRemove }: ScriptMediaThumbProps) {
  const { t } = useTexts();
  const shownKind = kind ?? vaultMediaKind(medium);
  const KindIcon = shownKind === 'video' ? IconVideo : IconPhoto;
  // False for anything but a video, so the caption leaves the length out.
  const duration = shownKind === 'video' && formatMediaDuration(medium);
  const title = vaultMediaTitle(medium);
  // The caption needs a path, so a medium without one claims no kind. The free mark and the remove
  // button don't depend on it, and such an entry can still be taken out.
  return (
    <figure className={styles.thumb} data-preview={preview} title={title}>
      <Thumbnail path={medium.path} alt={title}>
        <IconPhoto size={22} stroke={1.3} aria-label={title} />
      </Thumbnail>
      {medium.path && (
        <figcaption>
          <KindIcon size={12} aria-hidden="true" />
          {t(shownKind === 'video' ? 'scriptMediaVideo' : 'scriptMediaImage')}
          {duration && <span>{duration}</span>}
        </figcaption>
      )}
      {preview && <span className={styles.free}>{t('scriptFree')}</span>}
      {onRemove && (
        <button type="button" aria-label={`${t('remove')}: ${title}`} title={t('remove')} onClick={onRemove}>
          <IconX size={12} />
        </button>
      )}
    </figure>
  );
}
