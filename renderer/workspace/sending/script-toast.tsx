import { useStore } from 'zustand';
import styles from './script-toast.module.css';
import type { ScriptToast } from './toast.ts';

/** How a script fares on its way to the chat. */
export const ScriptSendToast = ({ toast }: { toast: ScriptToast }) => {
  const text = useStore(toast.text);
  return (
    <div role="status">
      {text && (
        <p className={styles.toast} title={text}>
          {text}
        </p>
      )}
    </div>
  );
};
