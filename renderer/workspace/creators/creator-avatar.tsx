import type { CreatorWithStats } from '../../../shared/creators.ts';
import { Initial } from '../../shell/ui/initial.tsx';
import styles from './creator-avatar.module.css';

interface CreatorAvatarProps {
  creator: Pick<CreatorWithStats, 'avatar_url' | 'display_name' | 'handle'>;
  size: number;
}

/** The creator's picture, else the first letter. The name always stands beside it. */
export const CreatorAvatar = ({ creator, size }: CreatorAvatarProps) =>
  creator.avatar_url ? (
    <img
      className={styles.avatar}
      src={creator.avatar_url}
      alt=""
      width={size}
      height={size}
      referrerPolicy="no-referrer"
      draggable={false}
    />
  ) : (
    <Initial text={creator.display_name || creator.handle?.replace(/^@/, '') || '?'} size={size} />
  );
