/*
 * Lists the fans that the page in front reports as online, in a modal that closes by clearing a
 * flag in the desk's state. Who is in front decides which page's state is read, so the dialog
 * follows a change of creator while it is open.
 */
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import { DesktopModal } from '../../shell/ui/modal.tsx';
import { pageStatusLine } from '../pages/page-state.ts';
import styles from './online-fans-dialog.module.css';
import { useDesk, useFront } from './use-desk.ts';

/** Who is online on the page in front. */
export function OnlineFansDialog() {
  const { t, say } = useTexts();
  const { state, pages } = useDesk();
  const { creatorId } = useFront();
  const page = useStore(pages.states, (states) => states[creatorId]);
  // A page without a state gives 0 and an empty list. Count and names are separate reports: with a
  // count of 7 and no names, the title says 7 and the empty text gets the 7 too. The list's keys
  // join index and name, since two fans can share a name.
  const { onlineCount = 0, onlineFans = [] } = page ?? {};
  return (
    <DesktopModal
      title={`${t('onlineFans')} (${onlineCount})`}
      label={t('onlineFans')}
      subtitle={pageStatusLine(page)}
      closeLabel={say('Close online fans', 'Stäng onlineföljare')}
      onClose={() => state.setState({ onlineFansOpen: false })}
    >
      {onlineFans.length > 0 ? (
        <ul className={styles.fans}>
          {onlineFans.map(({ name }, index) => (
            <li key={`${index} ${name}`}>
              <Initial text={name} size={28} />
              <b>{name}</b>
              <small>{t('onlineNow')}</small>
            </li>
          ))}
        </ul>
      ) : (
        <p>{t('onlineFansEmpty').replace('{count}', String(onlineCount))}</p>
      )}
    </DesktopModal>
  );
}
