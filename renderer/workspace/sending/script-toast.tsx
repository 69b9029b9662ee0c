import { useStore } from 'zustand';
import styles from './script-toast.module.css';
import type { ScriptToast } from './toast.ts';

/** How a script fares on its way to the chat. */
export const ScriptSendToast = ({ toast }: { toast: ScriptToast }) => {
  const text = useStore(toast.text);
  return (
    <div className={styles.place} role="status">
      {text && <p className={styles.toast}>{text}</p>}
    </div>
  );
};
