import type { ResourceState } from '../data/resource.ts';
import type { CreatorSets } from '../state/creator-sets.ts';
import type { ViewId } from '../state/navigation.ts';
import type { View } from '../screen-group.ts';

type Entry = Pick<View, 'id' | 'ownersOnly' | 'needsCreator'>;

// Only an owner can add the first creator. To a manager without one every view is open, and says who can help.

/** The rail's entries for this user, and which of them wait for the first creator. Nothing is locked on a guess. */
export function railEntries<View extends Entry>(
  views: readonly View[],
  owner: boolean,
  { kept, status }: Pick<CreatorSets, 'kept'> & { status: ResourceState<unknown>['status'] },
) {
  return views
    .filter((view) => owner || !view.ownersOnly)
    .map((view) => ({
      ...view,
      locked: owner && Boolean(view.needsCreator) && status === 'ready' && kept.length === 0,
    }));
}

/**
 * The view that is shown when `wanted` is asked for. One that the user can't open, also because all creators
 * are paused, gives way to the first that opens.
 */
export function openView<View extends Entry>(
  wanted: ViewId,
  views: readonly View[],
  owner: boolean,
  { working }: Pick<CreatorSets, 'working'>,
): View | undefined {
  const opens = views.filter(
    (view) => (owner || !view.ownersOnly) && (!owner || !view.needsCreator || working.length > 0),
  );
  return opens.find(({ id }) => id === wanted) ?? opens[0];
}
