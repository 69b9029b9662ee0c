/*
 * Draws a creator's portrait, named after the display name, else the handle without its leading
 * "@", else "?".
 */
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { Portrait } from '../../shell/ui/portrait.tsx';

interface CreatorAvatarProps {
  creator: Pick<CreatorWithStats, 'avatar_url' | 'display_name' | 'handle'>;
  size: number;
}

export const CreatorAvatar = ({ creator, size }: CreatorAvatarProps) => (
  <Portrait
    url={creator.avatar_url}
    name={creator.display_name || creator.handle?.replace(/^@/, '') || '?'}
    size={size}
  />
);
