import { PLACEHOLDER_CREATOR_ID, type CreatorWithStats } from '../../../shared/creators.ts';

export interface CreatorSets {
  /** All but the agency's hidden placeholder. */
  listed: CreatorWithStats[];
  /** Not removed. */
  kept: CreatorWithStats[];
  /** Kept and not paused. */
  working: CreatorWithStats[];
  /** Working and shown in the Fansly workspace. */
  visible: CreatorWithStats[];
}

export function creatorSets(creators: CreatorWithStats[]): CreatorSets {
  const listed = creators.filter((creator) => creator.platform_creator_id !== PLACEHOLDER_CREATOR_ID);
  const kept = listed.filter((creator) => creator.status !== 'removed');
  const working = kept.filter((creator) => creator.status !== 'inactive');
  const visible = working.filter((creator) => (creator.is_visible ?? 1) === 1);
  return { listed, kept, working, visible };
}
