/*
 * Draws one creator as a button: avatar or initial, name, a status line and the count of unread
 * messages. What it shows of the page comes from the desk's page states, keyed by the creator's
 * id, while the name and avatar come from the creator it is given. A click hands the id to the
 * navigation, and the row marks itself as current once the front store holds that id.
 */
import { memo } from 'react';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { CountBadge } from '../../shell/ui/count-badge.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import styles from './creator-browser-list.module.css';
import { useFront, usePage } from './use-desk.ts';

interface CreatorRowProps {
  creator: CreatorWithStats;
  tabIndex: 0 | -1;
}

/** It follows its own page alone: what forty others report leaves it as it is. */
export const CreatorRow = memo(function CreatorRow({ creator, tabIndex }: CreatorRowProps) {
  const { t } = useTexts();
  const { navigation } = useAppWindow();
  const { id, avatar_url: avatar } = creator;
  const isInFront = useFront().creatorId === id;
  // Both reads give a number or a string, so a report that leaves the result equal causes no
  // redraw. A page that has not reported yet reads as an empty state, which gives 0 here.
  const unread = usePage(id, ({ unreadCount }) => unreadCount ?? 0);
  // A missing login hint wins over any online count.
  const status = usePage(id, ({ loggedInHint, onlineObserved, onlineCount }) => {
    if (!loggedInHint) return t('openSession');
    return onlineObserved ? `${onlineCount ?? 0} ${t('onlineLive')}` : t('liveStatusUnavailable');
  });
  const name = creator.display_name || creator.handle || '';
  // Only the button's label speaks this text: 0 gives the sentence for none, 1 the singular, 2 the
  // plural.
  const news =
    unread === 0
      ? t('noUnreadMessagesDetected')
      : `${unread} ${t(unread === 1 ? 'unreadMessage' : 'unreadMessages')}`;
  return (
    <button
      type="button"
      className={styles.row}
      tabIndex={tabIndex}
      aria-label={`${name || t('creator')} · ${news}`}
      aria-current={isInFront}
      title={name}
      onClick={() => navigation.openFansly(id)}
    >
      {avatar ? <img src={avatar} alt="" referrerPolicy="no-referrer" /> : <Initial text={name} size={32} />}
      <span className={styles.who}>
        <b>{name}</b>
        <small>{status}</small>
      </span>
      <CountBadge count={unread} />
    </button>
  );
});
