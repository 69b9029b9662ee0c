/*
 * Draws the scripts it is given as a table, one Row each, in the order they come; filtering and
 * paging are done before. It keeps no state: the buttons hand the whole script back through onEdit
 * and onDelete, and the owner of the list decides what happens.
 */
import { Button } from '@mantine/core';
import type { ScriptRow } from '../../../shared/scripts.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto } from '../../shell/ui/icons.ts';
import { scriptCategoryLabel, scriptTags } from './script-filter.ts';
import styles from './scripts-table.module.css';

interface ScriptsTableProps {
  scripts: readonly ScriptRow[];
  onEdit: (script: ScriptRow) => void;
  /**
   * Only reports the wish to delete. Nothing is asked or removed here.
   */
  onDelete: (script: ScriptRow) => void;
}

export function ScriptsTable({ scripts, onEdit, onDelete }: ScriptsTableProps) {
  const { t } = useTexts();
  // Keys of the heading texts. Their order has to match the order of the cells in Row, as nothing
  // else ties a heading to its column.
  const columns = [
    'scriptName',
    'scriptMessage',
    'scriptTags',
    'scriptNotes',
    'scriptStatistics',
    'scriptOperations',
  ] as const;
  return (
    <table className={styles.table}>
      <thead>
        <tr>
          {columns.map((column) => (
            <th key={column} scope="col">
              {t(column)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {scripts.map((script) => (
          <Row key={script.id} script={script} onEdit={onEdit} onDelete={onDelete} />
        ))}
      </tbody>
    </table>
  );
}

/**
 * Fills in where a script has gaps: without a body a substitute text is shown, without notes a
 * dash. Media that are present count as at least one, so has_media with a media_count of 0 shows
 * 1. A price above 0 is shown as an amount, otherwise the script is marked free. Tags may repeat
 * in stored data, so the key of each also has its index.
 */
function Row({ script, onEdit, onDelete }: { script: ScriptRow } & Omit<ScriptsTableProps, 'scripts'>) {
  const { language, t } = useTexts();
  // Every row has the same two buttons. Their aria-describedby points to this id, so a screen
  // reader can tell which script they belong to. It must be unique on the page, which the script's
  // id provides.
  const titleId = `script-${script.id}`;
  // Pairs of value and name. The name is also the React key, so the three texts must differ. A
  // count that is missing is shown as 0.
  const figures = [
    [script.use_count || 0, t('scriptSent')],
    [script.sale_count || 0, t('scriptSales')],
    [formatCents(script.revenue_cents), t('scriptRevenue')],
  ] as const;
  return (
    <tr>
      <td>
        <strong id={titleId}>{script.title}</strong>
        <small>{scriptCategoryLabel(script.category, language)}</small>
      </td>
      <td>
        {script.body ? (
          <p className={styles.text}>{script.body}</p>
        ) : (
          <em className={styles.text}>{t('scriptDynamicCopy')}</em>
        )}
      </td>
      <td>
        <div className={styles.tags}>
          <span data-priced={script.price_cents > 0}>
            {script.price_cents > 0 ? formatCents(script.price_cents) : t('scriptFree')}
          </span>
          {script.has_media && (
            <span>
              <IconPhoto size={12} aria-label="Media" /> {Math.max(1, script.media_count || 0)}
            </span>
          )}
          {scriptTags(script).map((tag, index) => (
            <span key={`${tag} ${index}`}>{tag}</span>
          ))}
        </div>
      </td>
      <td>
        <p className={styles.text}>{script.internal_notes || '—'}</p>
      </td>
      <td>
        <dl className={styles.figures}>
          {figures.map(([value, name]) => (
            <div key={name} title={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      </td>
      <td>
        <div className={styles.actions}>
          <Button size="xs" variant="default" aria-describedby={titleId} onClick={() => onEdit(script)}>
            {t('scriptEdit')}
          </Button>
          <Button size="xs" variant="default" aria-describedby={titleId} onClick={() => onDelete(script)}>
            {t('scriptDelete')}
          </Button>
        </div>
      </td>
    </tr>
  );
}
