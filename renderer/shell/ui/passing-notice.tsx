import { createContext, useContext } from 'react';
import { createPortal } from 'react-dom';
import { useTexts } from '../texts/texts.tsx';
import { IconX } from './icons.ts';
import styles from './passing-notice.module.css';

/** The window's notice line; nothing outside it, such as in a preview. */
export const NoticePlace = createContext<HTMLElement | null>(null);

interface PassingNoticeProps {
  /** Empty while there is nothing to say. */
  text: string;
  tone?: 'good' | 'bad';
  /** For what stays until somebody has seen it. */
  onDismiss?: () => void;
}

/** Tells how something went, from any screen: in the notice line, where it covers nothing. */
export function PassingNotice({ text, tone, onDismiss }: PassingNoticeProps) {
  const { say } = useTexts();
  const place = useContext(NoticePlace);
  const notice = (
    <div role={tone === 'bad' ? 'alert' : 'status'} className={styles.place}>
      {text && onDismiss && (
        <button
          type="button"
          className={styles.dismiss}
          aria-label={say('Dismiss', 'Stäng')}
          onClick={onDismiss}
        >
          <IconX size={14} />
        </button>
      )}
      {text && (
        <p className={styles.notice} title={text} data-tone={tone}>
          {text}
        </p>
      )}
    </div>
  );
  return place && createPortal(notice, place);
}
