import { createContext, useContext } from 'react';
import { createPortal } from 'react-dom';
import styles from './passing-notice.module.css';

/** The window's notice line; nothing outside it, such as in a preview. */
export const NoticePlace = createContext<HTMLElement | null>(null);

interface PassingNoticeProps {
  /** Empty while there is nothing to say. */
  text: string;
  tone?: 'good' | 'bad';
}

/** Tells how something went, from any screen: in the notice line, where it covers nothing. */
export function PassingNotice({ text, tone }: PassingNoticeProps) {
  const place = useContext(NoticePlace);
  const notice = (
    <div role={tone === 'bad' ? 'alert' : 'status'}>
      {text && (
        <p className={styles.notice} title={text} data-tone={tone}>
          {text}
        </p>
      )}
    </div>
  );
  return place && createPortal(notice, place);
}
