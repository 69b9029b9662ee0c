/*
 * Picks the text key for a creator's link state: no creator comes first, then an established
 * connection, and only an unconnected creator is judged by its platform id.
 */
import { PLACEHOLDER_CREATOR_ID, type CreatorWithStats } from '../../../shared/creators.ts';
import type { TextKey } from '../../shell/texts/dictionary/index.ts';

type Connection = Pick<CreatorWithStats, 'connection_status' | 'platform_creator_id'>;

export function creatorConnectionLabel(creator: Connection | undefined): TextKey {
  if (!creator) return 'noCreatorSelected';
  if (creator.connection_status === 'connected') return 'connected';
  return creator.platform_creator_id === PLACEHOLDER_CREATOR_ID ? 'waitingForFansly' : 'needsFanslyLink';
}
