/*
 * Lists the scripts that match a search and hands the chosen one to the chat. Rows come from the
 * shared script list, are narrowed by the query and drawn in a virtual grid, with a larger preview
 * of the row under the pointer or the keyboard focus. The query belongs to the parent, while the
 * hovered row is the panel's own. A reload is asked for on mounting, and its failure is swallowed
 * here because the list's status tells of it.
 */
import { TextInput } from '@mantine/core';
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import type { ScriptRow } from '../../../shared/scripts.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto, IconSearch } from '../../shell/ui/icons.ts';
import { LoadFailure } from '../../shell/ui/load-failure.tsx';
import { ScreenLoading } from '../../shell/ui/screen-loading.tsx';
import { VirtualGrid } from '../../shell/ui/virtual-grid.tsx';
import styles from './chat-scripts-panel.module.css';
import type { ChatScriptsPanelProps } from './chat-scripts.ts';
import { ScriptMediaThumb } from './media-thumb.tsx';
import { searchChatScripts } from './script-filter.ts';
import type { ScriptList } from './script-list.ts';

/**
 * Leaves out the chat itself: the panel finds and offers scripts without knowing whom they go to.
 */
interface Props extends Omit<ChatScriptsPanelProps, 'chat'> {
  scripts: Pick<ScriptList, 'state' | 'reload'>;
  /** Outlasts the panel, so that it opens as it was left. */
  query: string;
  setQuery: (query: string) => void;
}

/** Picks the script to send in the open chat. */
export function ChatScriptsPanel({ scripts, query, setQuery, onPick, onMore }: Props) {
  const { t } = useTexts();
  const { value: all, status } = useStore(scripts.state);
  // Kept between renders, so moving the pointer over the rows doesn't run the search again.
  const found = useMemo(() => searchChatScripts(all, query), [all, query]);
  const [hovered, setHovered] = useState<ScriptRow | null>(null);
  // Looked up again by id and not shown from the hovered row itself. After a reload the preview
  // has the new text, and it disappears when the search no longer finds the script.
  const preview = found.find(({ id }) => id === hovered?.id);
  // Somebody else may have saved one since. What is here stays usable meanwhile, and when that fails.
  useEffect(() => void scripts.reload().catch(() => undefined), [scripts]);
  // The status is asked before the length, so an empty list isn't called empty while it loads or
  // after it failed. The empty text serves both a creator without scripts and a search without a
  // match. In a row, a price of 0 reads as free, and a script with media but a count of 0 or null
  // still shows 1.
  return (
    <section className={styles.panel} aria-label={t('scripts')}>
      <div className={styles.tabs}>
        <b>{t('all')}</b>
      </div>
      {status === 'loading' ? (
        <ScreenLoading />
      ) : status === 'failed' ? (
        <LoadFailure onRetry={() => scripts.reload().catch(() => undefined)}>
          {t('scriptLoadFailed')}
        </LoadFailure>
      ) : found.length > 0 ? (
        <VirtualGrid
          className={styles.list}
          items={found}
          keyOf={({ id }) => id}
          label={t('scripts')}
          rowHeight={62}
        >
          {(script, tabIndex) => (
            <button
              type="button"
              className={styles.script}
              tabIndex={tabIndex}
              onClick={() => onPick(script)}
              onPointerEnter={() => setHovered(script)}
              onPointerLeave={() => setHovered(null)}
              onFocus={() => setHovered(script)}
              onBlur={() => setHovered(null)}
            >
              <strong>{script.title}</strong>
              <span className={styles.price}>
                {script.price_cents > 0 ? formatCents(script.price_cents) : t('scriptFree')}
                {script.has_media && (
                  <>
                    <IconPhoto size={12} aria-label="Media" />
                    {Math.max(1, script.media_count || 0)}
                  </>
                )}
              </span>
              <small>{script.body || t('scriptDynamicCopy')}</small>
            </button>
          )}
        </VirtualGrid>
      ) : (
        <p className={styles.empty}>{t('scriptNoData')}</p>
      )}
      {preview && <HoverPreview script={preview} />}
      <footer className={styles.footer}>
        <TextInput
          type="search"
          autoFocus
          aria-label={t('scriptSearchChat')}
          placeholder={t('scriptSearchChat')}
          leftSection={<IconSearch size={14} />}
          value={query}
          onChange={({ currentTarget }) => setQuery(currentTarget.value)}
          // What is typed next replaces the search that was left.
          onFocus={({ currentTarget }) => currentTarget.select()}
          onKeyDown={(event) => {
            // Enter picks when the search has come down to exactly one script; with two or none it
            // does nothing, so no script is picked by guess. While an input method is composing,
            // Enter confirms the typed characters and must not pick.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing || found.length !== 1) return;
            // The rest of the key press would reach the button that gets the keyboard now.
            event.preventDefault();
            // The length was tested above, so there is a first one.
            onPick(found[0]!);
          }}
        />
        <button type="button" onClick={onMore}>
          {t('scriptMoreScripts')}
        </button>
      </footer>
    </section>
  );
}

/** Beside the list, so that nothing in it moves. */
function HoverPreview({ script }: { script: ScriptRow }) {
  // Hidden from screen readers, since the row that has the focus already says the title and the
  // text.
  const { t } = useTexts();
  // The free preview's picture goes before the sold one. An empty path counts as none, and with
  // neither the preview is text alone.
  const path = script.preview_vault_path || script.vault_path;
  return (
    <aside className={styles.preview} aria-hidden="true">
      {path && <ScriptMediaThumb medium={{ path, title: script.title }} />}
      <strong>{script.title}</strong>
      <p>{script.body || t('scriptDynamicCopy')}</p>
    </aside>
  );
}
