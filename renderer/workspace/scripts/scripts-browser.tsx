/*
 * Narrows a list of scripts by category tab and search text, cuts the result into pages and shows
 * one of them as a table. The scripts come from the parent; only the tab, the search and the
 * wanted page are state here, and the rest is worked out on each render. Choosing a tab or
 * applying a search goes back to page one. Adding, editing, deleting and retrying are passed up to
 * the parent.
 */
import { Button, TextInput } from '@mantine/core';
import { useMemo, useState } from 'react';
import type { ScriptRow } from '../../../shared/scripts.ts';
import type { ResourceState } from '../../shell/data/resource.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconChevronLeft, IconChevronRight, IconPlus } from '../../shell/ui/icons.ts';
import { LoadFailure } from '../../shell/ui/load-failure.tsx';
import { ScreenLoading } from '../../shell/ui/screen-loading.tsx';
import { TabBar } from '../../shell/ui/tab-bar.tsx';
import { filterScripts, scriptCategories, scriptCategoryLabel } from './script-filter.ts';
import styles from './scripts-browser.module.css';
import { ScriptsTable } from './scripts-table.tsx';

/**
 * 41 scripts make three pages of 20, 20 and 1.
 */
const rowsPerPage = 20;

interface ScriptsBrowserProps {
  /** Whose scripts they are. Another's begin at their first page, under the same search. */
  scope: string;
  scripts: readonly ScriptRow[];
  /**
   * Loading and failure take the place of the table, and the empty state only appears once neither
   * holds.
   */
  status: ResourceState<unknown>['status'];
  onRetry: () => Promise<void>;
  onAdd: () => void;
  onEdit: (script: ScriptRow) => void;
  onDelete: (script: ScriptRow) => void;
}

/** Narrows the scripts down by category and text, and shows them page by page. */
export function ScriptsBrowser(props: ScriptsBrowserProps) {
  const { scope, scripts, status, onRetry, onAdd, onEdit, onDelete } = props;
  const { language, t, say } = useTexts();
  const [tab, setTab] = useState<string>('All');
  // What stands in the search field. It filters nothing until the form is submitted and it becomes
  // the query.
  const [typed, setTyped] = useState('');
  const [query, setQuery] = useState('');
  // The page is stored with the scope it was chosen in. When the scope changes, the stored page no
  // longer counts and page one is shown in that very render, without an effect to reset it. Back
  // in the old scope, with no page chosen meanwhile, the old page counts again.
  const [wanted, setWanted] = useState({ scope, page: 1 });
  const setPage = (page: number) => setWanted({ scope, page });
  // Typing in the search field renders anew but leaves these three inputs alone, so the list isn't
  // filtered again on each key.
  const found = useMemo(() => filterScripts(scripts, tab, query), [scripts, tab, query]);
  // At least one, so that an empty result still has a valid page and both page buttons are
  // disabled.
  const pages = Math.max(1, Math.ceil(found.length / rowsPerPage));
  // A deleted script may have taken the last page along.
  const page = wanted.scope === scope ? Math.min(wanted.page, pages) : 1;
  // Pages count from one: page 3 of 41 scripts is slice(40, 60), which holds the single last one.
  const shown = found.slice((page - 1) * rowsPerPage, page * rowsPerPage);

  // Applies a search. The text is passed in because state set in the same event can't be read back
  // yet: Reset calls this with '' while typed still holds the old text.
  const filter = (text: string) => {
    setQuery(text.trim());
    setPage(1);
  };
  return (
    <>
      <TabBar role="group" label={say('Category', 'Kategori')}>
        {scriptCategories.map((category) => (
          <button
            key={category}
            type="button"
            aria-pressed={category === tab}
            onClick={() => {
              setTab(category);
              // A page chosen under the former category would open the new one somewhere in its
              // middle.
              setPage(1);
            }}
          >
            {scriptCategoryLabel(category, language)}
          </button>
        ))}
      </TabBar>
      <form
        className={styles.search}
        role="search"
        onSubmit={(event) => {
          // Keeps the browser from loading the page anew; the search is done here in the window.
          event.preventDefault();
          filter(typed);
        }}
      >
        <TextInput
          label={t('search')}
          placeholder={t('scriptSearchPlaceholder')}
          value={typed}
          onChange={({ currentTarget }) => setTyped(currentTarget.value)}
        />
        <Button
          variant="default"
          onClick={() => {
            // The field and the query are separate states, so both have to be emptied. The
            // category stays as it is.
            setTyped('');
            filter('');
          }}
        >
          {t('scriptReset')}
        </Button>
        <Button type="submit" variant="light">
          {t('scriptFilter')}
        </Button>
      </form>
      {status === 'loading' ? (
        <ScreenLoading />
      ) : status === 'failed' ? (
        <LoadFailure onRetry={onRetry}>{t('scriptLoadFailed')}</LoadFailure>
      ) : shown.length > 0 ? (
        <ScriptsTable scripts={shown} onEdit={onEdit} onDelete={onDelete} />
      ) : (
        <div className={styles.empty}>
          <h2>{t('scriptNoData')}</h2>
          <p>{t('scriptNoDataBody')}</p>
          <Button leftSection={<IconPlus size={15} />} onClick={onAdd}>
            {t('addScript')}
          </Button>
        </div>
      )}
      {found.length > 0 && (
        <footer className={styles.footer}>
          <span>
            {t('scriptTotalRecords')}: {found.length} {t('scriptRecords')}
          </span>
          <Button
            size="xs"
            variant="default"
            aria-label={say('Previous page', 'Föregående sida')}
            disabled={page === 1}
            onClick={() => setPage(page - 1)}
          >
            <IconChevronLeft size={14} />
          </Button>
          <b aria-live="polite">{page}</b>
          <Button
            size="xs"
            variant="default"
            aria-label={say('Next page', 'Nästa sida')}
            disabled={page === pages}
            onClick={() => setPage(page + 1)}
          >
            <IconChevronRight size={14} />
          </Button>
        </footer>
      )}
    </>
  );
}
