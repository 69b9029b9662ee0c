/*
 * Draws the navigation from the entries that railEntries lets through for this user, in the order
 * of `views`. It decides nothing about access itself: owner-only views are already gone from the
 * list and `locked` comes with each entry.
 */
import type { View } from '../screen-group.ts';
import { isOwner } from '../state/session.ts';
import { useTexts } from '../texts/texts.tsx';
import { BrandLogo } from '../ui/brand.tsx';
import { useAppWindow, useAuth, useCreators } from '../window-context.tsx';
import { railEntries } from './access.ts';
import styles from './rail.module.css';

interface RailProps {
  views: readonly View[];
  /**
   * Undefined while the creators load, and then no entry is marked as the current page.
   */
  current: View | undefined;
}

export function Rail({ views, current }: RailProps) {
  const { t, say } = useTexts();
  const { navigation } = useAppWindow();
  const { agency } = useAuth();
  const creators = useCreators();
  return (
    <nav className={styles.rail} aria-label={say('Main navigation', 'Huvudnavigering')}>
      <BrandLogo compact />
      {railEntries(views, isOwner(agency), creators).map(({ id, label, Icon, Badge, locked }) => {
        // Serves as label, visible text and tooltip. A locked entry stays clickable: only its
        // tooltip changes to the reason, and a click leads to `overview` instead of its own view.
        const name = say(...label);
        return (
          <button
            key={id}
            type="button"
            title={locked ? t('addCreatorLockedTitle') : name}
            aria-label={name}
            aria-current={current?.id === id ? 'page' : undefined}
            data-locked={locked}
            data-view={id}
            onClick={() => navigation.show(locked ? 'overview' : id)}
          >
            <Icon size={21} stroke={1.5} aria-hidden="true" />
            <span>{name}</span>
            {Badge && (
              <span className={styles.badge}>
                <Badge />
              </span>
            )}
          </button>
        );
      })}
    </nav>
  );
}
