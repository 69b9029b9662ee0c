/*
 * Turns a scope string into a display name.
 */
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { Texts } from '../../shell/texts/texts.tsx';

/** Whose figures a screen shows, in words. */
export function creatorScopeName(
  creators: readonly Pick<CreatorWithStats, 'id' | 'display_name' | 'handle'>[],
  scope: string,
  t: Texts['t'],
  unknown: 'selectedCreator' | 'allCreators' = 'selectedCreator',
): string {
  if (scope === 'all') return t('allCreators');
  const creator = creators.find(({ id }) => String(id) === scope);
  // An empty display name falls through to the handle, and a creator missing from the list ends at
  // the text named by `unknown`.
  return creator?.display_name || creator?.handle || t(unknown);
}
