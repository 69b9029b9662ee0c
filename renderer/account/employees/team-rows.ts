import type { TeamItem } from '../../../shared/accounts.ts';
import type { CreatorWithStats } from '../../../shared/creators.ts';

type NamedCreator = Pick<CreatorWithStats, 'id' | 'display_name' | 'handle'>;

const creatorName = ({ id, display_name, handle }: NamedCreator) => display_name || handle || `#${id}`;

/** The names of the creators that an invitation grants; members don't list theirs. */
export function assignedCreatorNames({ creator_ids }: TeamItem, creators: NamedCreator[]): string[] {
  const names = new Map(creators.map((creator) => [creator.id, creatorName(creator)]));
  return idList(creator_ids).flatMap((id) => names.get(Number(id)) ?? []);
}

function idList(ids: TeamItem['creator_ids']): unknown[] {
  if (Array.isArray(ids)) return ids;
  try {
    const parsed: unknown = JSON.parse(ids ?? '');
    return Array.isArray(parsed) ? parsed : [];
  } catch {
    return [];
  }
}

/** The rows that match the search by name, address, role or granted creator, in the service's order. */
export function shownRows(
  employees: TeamItem[],
  creators: NamedCreator[],
  { pendingOnly, search }: { pendingOnly: boolean; search: string },
) {
  const wanted = search.trim().toLowerCase();
  return employees.filter((row) => {
    if (pendingOnly && row.kind !== 'invitation') return false;
    const texts = [row.display_name, row.email, row.role, ...assignedCreatorNames(row, creators)];
    return texts.some((text) => text?.toLowerCase().includes(wanted));
  });
}
