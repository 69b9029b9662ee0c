/*
 * Picks the creators that a status and a search text leave over, and sums up a list's headline
 * figures. Neither function changes the list it is given.
 */
import type { CreatorWithStats } from '../../../shared/creators.ts';

export type StatusFilter = 'active' | 'paused' | 'all';

export const isPaused = ({ status }: Pick<CreatorWithStats, 'status'>) => status === 'inactive';

export function filterCreators(
  creators: readonly CreatorWithStats[],
  filter: StatusFilter,
  search: string,
): CreatorWithStats[] {
  // An empty search is part of any text, so it drops only creators with none of the three texts
  // below.
  const wanted = search.trim().toLocaleLowerCase();
  return creators.filter(
    (creator) =>
      (filter === 'all' || isPaused(creator) === (filter === 'paused')) &&
      [creator.display_name, creator.handle, creator.gender].some((text) =>
        text?.toLocaleLowerCase().includes(wanted),
      ),
  );
}

export function creatorTotals(creators: readonly CreatorWithStats[]) {
  // Connections are counted among active creators only, while the revenue below takes in paused
  // ones too.
  const active = creators.filter(({ status }) => status === 'active');
  return {
    active: active.length,
    connected: active.filter(({ connection_health }) => connection_health === 'connected').length,
    revenueCents: creators.reduce((sum, creator) => sum + (creator.verified_revenue_cents || 0), 0),
  };
}
