import { Button } from '@mantine/core';
import type { Earner } from '../../../shared/dashboard.ts';
import { formatDayLabel } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import type { Dashboard } from '../data/dashboard-data.ts';
import { addDays } from '../days.ts';
import { groupedNumber } from '../figures.ts';
import { Panel } from '../../shell/ui/panel.tsx';
import type { DayFigures } from './day-cards.tsx';
import styles from './small-cards.module.css';

interface HighlightsProps {
  dashboard: Dashboard;
  figures: DayFigures;
  day: string;
  onOpen: (view: 'analytics' | 'income', focus: string) => void;
}

/** What the figures advise, and who and what did best the day before. */
export function Highlights({ dashboard, figures, day, onOpen }: HighlightsProps) {
  const { say, language } = useTexts();
  const { navigation } = useAppWindow();
  const { totals, smartListCounts, yesterdayHighlights } = dashboard;
  const waiting = smartListCounts.needsFollowUp;
  const insight = waiting
    ? `${groupedNumber(waiting, language)} ${say('fans are waiting for a reply.', 'följare väntar på ett svar.')}`
    : totals.fan_count > 0
      ? say(
          'No synced conversation needs follow-up right now.',
          'Ingen synkad konversation behöver följas upp just nu.',
        )
      : say(
          'Sync fan conversations to receive a data-driven insight.',
          'Synkronisera följarkonversationer för att få en datadriven insikt.',
        );
  const amountOf = (earner: Earner | null, none: string) => (earner ? formatCents(earner.total_cents) : none);
  const nameOf = (earner: Earner | null) => earner?.display_name || earner?.handle || '-';
  const { topFan } = yesterdayHighlights;
  const cards = [
    {
      title: say('Workspace insight', 'Arbetsyteinsikt'),
      note: insight,
      action: say('View insight', 'Se analys'),
      open: () => onOpen('analytics', 'insight'),
    },
    {
      title: say('Top performer yesterday', 'Toppresultat igår'),
      value: figures.before ? formatCents(figures.before.amount_cents) : '-',
      note: figures.before
        ? formatDayLabel(addDays(day, -1), language)
        : say('No synced data yet', 'Ingen synkad data ännu'),
      action: say('View income', 'Visa intäkter'),
      open: () => onOpen('income', 'performer'),
    },
    {
      title: say('Top fan yesterday', 'Toppfan igår'),
      value: nameOf(yesterdayHighlights.topFan),
      note: amountOf(
        yesterdayHighlights.topFan,
        say('No fan purchase was synced yesterday', 'Inget fan-köp har synkats för igår'),
      ),
      action: say('Open chat', 'Öppna chatt'),
      open: topFan && (() => navigation.openChat(topFan)),
    },
    {
      title: say('Top model yesterday', 'Toppmodell igår'),
      value: nameOf(yesterdayHighlights.topCreator),
      note: amountOf(
        yesterdayHighlights.topCreator,
        say('No creator revenue was synced yesterday', 'Ingen modellintäkt synkad för igår'),
      ),
      action: say('View model', 'Visa modell'),
      open: () => onOpen('income', 'model'),
    },
  ];
  return (
    <div className={styles.cards}>
      {cards.map(({ title, value, note, action, open }) => (
        <Panel key={title} className={styles.card}>
          <h2>{title}</h2>
          {value && <strong>{value}</strong>}
          <p>{note}</p>
          <Button size="xs" variant="default" disabled={!open} onClick={open ?? undefined}>
            {action}
          </Button>
        </Panel>
      ))}
    </div>
  );
}
