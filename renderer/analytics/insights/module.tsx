/*
 * Renders the cards, the grid and the figure tiles that the insights tabs are built from. A card
 * keeps no state of its own: it compares its id with the single `expanded` id in the shared
 * insights state, and its button hands that id to `toggleExpanded`. Opening one card therefore
 * closes whichever was open before.
 */
import { useId, type ReactNode } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import { InfoMark } from '../../shell/ui/info-mark.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import styles from './module.module.css';
import type { Insights } from './use-insights.ts';

interface InsightsModuleProps {
  insights: Pick<Insights, 'expanded' | 'toggleExpanded'>;
  /**
   * The key in the `expanded` state, not a DOM id. Two cards with the same id would expand
   * together.
   */
  id: string;
  title: string;
  help?: string;
  /** `wide` spans two columns, `full` the whole row. */
  width?: 'wide' | 'full';
  children: ReactNode;
}

/** A card of the insights' grid, which can take the whole row to show more. */
export function InsightsModule({ insights, id, title, help, width, children }: InsightsModuleProps) {
  const { say } = useTexts();
  // Generated, so that the button's `aria-controls` finds this card's body whatever `id` holds.
  const body = useId();
  const expanded = insights.expanded === id;
  return (
    <Panel
      className={expanded ? styles.full : width && styles[width]}
      title={title}
      info={help}
      actions={
        <button
          type="button"
          className={styles.expand}
          aria-expanded={expanded}
          aria-controls={body}
          aria-label={`${expanded ? say('Collapse', 'Minimera') : say('Expand', 'Expandera')} ${title}`}
          onClick={() => insights.toggleExpanded(id)}
        >
          {expanded ? '−' : '+'}
        </button>
      }
    >
      <div id={body} className={styles.body}>
        {children}
      </div>
    </Panel>
  );
}

export const Grid = ({ children }: { children: ReactNode }) => <div className={styles.grid}>{children}</div>;

export interface Tile {
  label: string;
  /**
   * Only undefined brings the dash; an empty string is shown as it is.
   */
  value?: string;
  help?: string;
}

/** Small figures side by side; what nothing tells yet is a dash. */
export const Tiles = ({ tiles }: { tiles: readonly Tile[] }) => (
  <dl className={`${styles.tiles} ${styles.full}`}>
    {tiles.map(({ label, value = '—', help }) => (
      <div key={label}>
        <dt>
          {label} {help && <InfoMark label={label}>{help}</InfoMark>}
        </dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
);
