/*
 * Draws two dashboard panels: one offers a fan to act on from certain smart lists, the other shows
 * a short feed of recent events. Both read a ready Dashboard prop and keep no state of their own.
 * Display texts come as English and Swedish pairs through `say`, and amounts in cents go through
 * `formatCents`. Clicks in the first panel go to the window's navigation, while the feed's button
 * calls back to the parent.
 */
import { Button } from '@mantine/core';
import type { SmartList } from '../../../shared/dashboard.ts';
import { revenueTypeOf } from '../../../shared/revenue-types.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import type { Dashboard } from '../data/dashboard-data.ts';
import {
  IconBroadcast,
  IconCoin,
  IconLock,
  IconPhoto,
  IconSparkles,
  IconStar,
} from '../../shell/ui/icons.ts';
import { Empty, Panel } from '../../shell/ui/panel.tsx';
import { eventTypeLabel } from './event-types.ts';
import styles from './people.module.css';

type Pair = readonly [english: string, swedish: string];

/**
 * The order here is the order of the rows. The first item indexes `smartLists`, and each pair is
 * spread into `say`, so English must come first. A new entry opens a chat with its fan unless the
 * click handler below also names its list.
 */
const opportunities: readonly [SmartList, what: Pair, action: Pair][] = [
  ['whales', ['Whale online', 'Storkund online'], ['Open chat', 'Öppna chatt']],
  ['needsFollowUp', ['VIP waiting', 'VIP väntar'], ['View queue', 'Visa kö']],
  ['cold', ['Whale inactive', 'Inaktiv storkund'], ['Re-engage', 'Återaktivera']],
  // Fansly doesn't tell since when somebody follows.
  ['newFans', ['New in Dovra', 'Ny i Dovra'], ['Start chat', 'Starta chatt']],
];

/** The first fan of each list that may bring income today. */
export function Opportunities({ dashboard: { smartLists } }: { dashboard: Dashboard }) {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  const openFansly = () => navigation.openFansly();
  // A list without a first fan yields an empty array, which flatMap drops. If only whales and cold
  // have fans, two rows remain, in that order. One fan may lead several lists, which is why rows
  // are keyed by list and not by fan.
  const rows = opportunities.flatMap(([list, what, action]) => {
    const fan = smartLists[list][0];
    return fan ? [{ list, what, action, fan }] : [];
  });
  return (
    <Panel
      title={say('Revenue opportunities', 'Intäktsmöjligheter')}
      actions={
        <Button size="xs" variant="subtle" onClick={openFansly}>
          {say('View all', 'Visa alla')}
        </Button>
      }
    >
      {rows.length === 0 && (
        <Empty>
          {say(
            'Opportunities appear after Fansly data has synced.',
            'Möjligheter visas när Fan-data har synkats.',
          )}
        </Empty>
      )}
      <ul className={styles.list}>
        {rows.map(({ list, what, action, fan }) => (
          <li key={list}>
            <Initial text={fan.display_name || fan.handle?.replace(/^@/, '') || '?'} />
            <div>
              <small>{say(...what)}</small>
              <b>{fan.display_name || fan.handle || say('Fansly fan', 'Fansly-fan')}</b>
              <small>
                {formatCents(fan.total_spend_cents)} {say('spent', 'spenderat')}
              </small>
            </div>
            <Button
              size="xs"
              variant="default"
              onClick={() => (list === 'needsFollowUp' ? openFansly() : navigation.openChat(fan))}
            >
              {say(...action)}
            </Button>
          </li>
        ))}
      </ul>
    </Panel>
  );
}

/**
 * Indexed by the result of `revenueTypeOf`, so a new revenue type needs an entry here before the
 * feed can draw it.
 */
const icons = {
  media: IconPhoto,
  subscription: IconStar,
  tip: IconCoin,
  live: IconBroadcast,
  locked_text: IconLock,
  other: IconSparkles,
};

const shownEvents = 5;

export function LiveFeed({ dashboard, onOpen }: { dashboard: Dashboard; onOpen: () => void }) {
  const { say, language } = useTexts();
  // Takes from the front without sorting, so the order of `recentEvents` decides what is shown.
  // Fewer than five events simply give fewer rows.
  const events = dashboard.recentEvents.slice(0, shownEvents);
  return (
    <Panel
      title={say('Live feed', 'Liveflöde')}
      actions={
        <Button size="xs" variant="subtle" onClick={onOpen}>
          {say('View all', 'Visa alla')}
        </Button>
      }
    >
      {events.length === 0 && (
        <Empty>
          {say(
            'New purchases, tips and followers appear here in real time.',
            'Nya köp, tips och följare visas här i realtid.',
          )}
        </Empty>
      )}
      <ul className={styles.list}>
        {events.map((event) => {
          // The grouped type picks the icon and the styling hook, while the label below is still
          // made from the raw event type.
          const type = revenueTypeOf(event.type);
          const Icon = icons[type];
          return (
            <li key={event.id}>
              <span className={styles.icon} data-type={type}>
                <Icon size={16} aria-hidden="true" />
              </span>
              <div>
                <b>{event.handle || event.display_name || say('New activity', 'Ny aktivitet')}</b>
                <small>{eventTypeLabel(event.type, language)}</small>
              </div>
              <strong>{formatCents(event.amount_cents)}</strong>
            </li>
          );
        })}
      </ul>
    </Panel>
  );
}
