/*
 * Draws a group of toggle buttons, one per working creator, and passes the chosen id to the
 * window's navigation; the pressed state comes back through `scope`.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import { isOwner } from '../../shell/state/session.ts';
import { Portrait } from '../../shell/ui/portrait.tsx';
import { useChosenInSight } from '../../shell/ui/use-chosen-in-sight.ts';
import styles from './scope-chips.module.css';

/** Chooses whose figures show. Managers have no figures of all creators. */
export function CreatorScopeChips({ scope, compact = false }: { scope: string; compact?: boolean }) {
  const { t } = useTexts();
  const { navigation } = useAppWindow();
  const { agency } = useAuth();
  const { working } = useCreators();
  const list = useChosenInSight();
  // Ids are compared as strings, because `scope` holds either 'all' or a creator id in text form.
  // That is why the caller below wraps the id in String: the number 7 would never equal '7'.
  // Without a portrait argument, as for 'all', only the label is drawn.
  const chip = (id: string, label: string, portrait?: { url: string | null }) => (
    <button key={id} type="button" aria-pressed={scope === id} onClick={() => navigation.selectCreator(id)}>
      {portrait && <Portrait url={portrait.url} name={label.replace(/^@/, '')} size={compact ? 18 : 24} />}
      <span>{label}</span>
    </button>
  );
  return (
    <div
      ref={list}
      className={styles.chips}
      data-compact={compact}
      role="group"
      aria-label={t('creatorRevenueScope')}
    >
      {isOwner(agency) && chip('all', t('allCreators'))}
      {working.map(({ id, display_name, handle, avatar_url }) =>
        chip(String(id), display_name || handle || '?', { url: avatar_url }),
      )}
    </div>
  );
}
