/*
 * Shows the media of a script as thumbnails and lets the user remove some or add more from a
 * vault. It holds no list of its own: a change is worked out from the media it was given and
 * handed to the parent as a new array. The one thing it remembers is the role being picked for,
 * which also decides whether the picker is open.
 */
import { lazy, Suspense, useState } from 'react';
import type { ScriptMediaItem } from '../../../shared/scripts.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPlus } from '../../shell/ui/icons.ts';
import { mergeScriptMedia, removeScriptMedia, scriptMediaKey } from './media-list.ts';
import styles from './media-row.module.css';
import { ScriptMediaThumb } from './media-thumb.tsx';
import type { MediaRole } from './script-media.ts';

/**
 * Loaded when the picker is first opened. Until it has arrived nothing stands in its place, as the
 * Suspense below has no fallback.
 */
const VaultMediaPicker = lazy(() => import('../vault/vault-picker.tsx'));

interface MediaRowProps {
  media: readonly ScriptMediaItem[];
  onChange: (media: ScriptMediaItem[]) => void;
  /** Whose vault there is to pick from. */
  creatorId: number | null;
}

/** What a message carries: what is sold, then the free previews, then the ways to more. */
export function MediaRow({ media, onChange, creatorId }: MediaRowProps) {
  const { t } = useTexts();
  const [picking, setPicking] = useState<MediaRole | null>(null);
  // Sorts for display alone. A preview A, a sold B and a preview C are shown as B, A, C, while the
  // list handed on keeps its own order.
  const ordered = [
    ...media.filter(({ role }) => role !== 'preview'),
    ...media.filter(({ role }) => role === 'preview'),
  ];
  const slots = [
    ['preview', t('scriptAddFreePreview')],
    ['paid', t('scriptSelectMedia')],
  ] as const;
  return (
    <div className={styles.row}>
      {ordered.map((item, index) => (
        <ScriptMediaThumb
          // Old scripts hold media without an id.
          key={`${scriptMediaKey(item)} ${index}`}
          medium={item}
          preview={item.role === 'preview'}
          onRemove={() => onChange(removeScriptMedia(media, item))}
        />
      ))}
      {slots.map(([role, label]) => (
        <button key={role} type="button" className={styles.slot} onClick={() => setPicking(role)}>
          <IconPlus size={16} aria-hidden="true" />
          {label}
        </button>
      ))}
      {picking && (
        <Suspense>
          <VaultMediaPicker
            creatorId={creatorId}
            mode={picking}
            onSelect={(picked, role) => {
              // Picking a medium again in the same role adds nothing. In the other role it becomes
              // a second entry.
              onChange(mergeScriptMedia(media, picked, role));
              setPicking(null);
            }}
            onClose={() => setPicking(null)}
          />
        </Suspense>
      )}
    </div>
  );
}
