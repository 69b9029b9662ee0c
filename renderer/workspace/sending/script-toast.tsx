import { useStore } from 'zustand';
import { PassingNotice } from '../../shell/ui/passing-notice.tsx';
import type { ScriptToast } from './toast.ts';

/** How a script fares on its way to the chat. */
export const ScriptSendToast = ({ toast }: { toast: ScriptToast }) => (
  <PassingNotice text={useStore(toast.text)} />
);
