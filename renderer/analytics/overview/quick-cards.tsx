/*
 * Draws a row of buttons, each with a count and a destination, from one table of tuples. A click
 * either opens Fansly through the window's navigation or asks the parent to switch view.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import type { Dashboard } from '../data/dashboard-data.ts';
import { groupedNumber } from '../figures.ts';
import styles from './small-cards.module.css';

interface QuickCardsProps {
  dashboard: Dashboard;
  /**
   * `focus` goes with the view: here 'whales' with analytics and 'subscriptions' with income.
   */
  onOpen: (view: 'analytics' | 'income', focus: string) => void;
}

/** Counts that lead to the place where something can be done about them. */
export function QuickCards({ dashboard: { totals, smartListCounts }, onOpen }: QuickCardsProps) {
  const { say, language } = useTexts();
  const { navigation } = useAppWindow();
  const openFansly = () => navigation.openFansly();
  // An undefined count shows as a dash, so a 0 on a card is a real zero. The unread card must stay
  // first, because the inbox hint is chosen by index 0. Labels double as React keys and must
  // differ within each language.
  const cards: [label: string, count: number | undefined, open: () => void][] = [
    [say('Unread messages', 'Olästa meddelanden'), totals.unread_count, openFansly],
    [say('New in Dovra', 'Nya i Dovra'), smartListCounts.newFans, openFansly],
    [say('Whales online', 'Storkunder online'), smartListCounts.whales, () => onOpen('analytics', 'whales')],
    [
      say('Active subs', 'Aktiva prenumerationer'),
      totals.subscription_count,
      () => onOpen('income', 'subscriptions'),
    ],
    [say('Tasks', 'Uppgifter'), smartListCounts.needsFollowUp, openFansly],
  ];
  return (
    <div className={styles.cards}>
      {cards.map(([label, count, open], index) => (
        <button key={label} type="button" className={styles.quick} onClick={open}>
          <span>{label}</span>
          <small>
            {index === 0 ? say('open inbox', 'öppna inkorgen') : say('view details', 'visa detaljer')}
          </small>
          <strong>{count === undefined ? '—' : groupedNumber(count, language)}</strong>
        </button>
      ))}
    </div>
  );
}
