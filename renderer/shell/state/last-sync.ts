import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { Texts } from '../texts/texts.tsx';

const minute = 60_000;

/** How long ago a creator was synced, in the largest unit that fits. */
export function formatLastSyncAge(instant: string | null | undefined, now: number, t: Texts['t']): string {
  const then = Date.parse(instant ?? '');
  if (Number.isNaN(then)) return t('notSynced');
  const minutes = Math.floor(Math.max(0, now - then) / minute);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  const units = [
    ['syncYears', Math.floor(days / 365)],
    ['syncMonths', Math.floor(days / 30)],
    ['syncWeeks', Math.floor(days / 7)],
    ['syncDays', days],
    ['syncHours', hours],
    ['syncMinutes', minutes],
  ] as const;
  const unit = units.find(([, count]) => count > 0);
  return unit ? t(unit[0]).replace('{value}', String(unit[1])) : t('syncRecently');
}

/** "Last sync: 5m ago" for the chosen creator, or for the one synced last; empty without a working creator. */
export function lastSyncBadge(
  working: Pick<CreatorWithStats, 'id' | 'last_sync_at'>[],
  activeCreatorId: string,
  now: number,
  t: Texts['t'],
): string {
  const time = ({ last_sync_at }: Pick<CreatorWithStats, 'last_sync_at'>) =>
    Date.parse(last_sync_at ?? '') || 0;
  const [first, ...others] = working;
  if (!first) return '';
  const reference =
    activeCreatorId === 'all'
      ? others.reduce((latest, creator) => (time(creator) > time(latest) ? creator : latest), first)
      : working.find(({ id }) => String(id) === activeCreatorId);
  const syncedAt = reference?.last_sync_at;
  return `${t('lastSync')}: ${syncedAt ? formatLastSyncAge(syncedAt, now, t) : t('waitingForSync')}`;
}
