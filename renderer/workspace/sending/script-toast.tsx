/*
 * Shows the sender's passing text and, in a second notice, its newest failure with the number of
 * earlier ones; dismissing that failure brings up the next.
 */
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { PassingNotice } from '../../shell/ui/passing-notice.tsx';
import type { ScriptToast } from './toast.ts';

/** How scripts fare on their way to their chats. */
export function ScriptSendToast({ toast }: { toast: ScriptToast }) {
  const { say } = useTexts();
  const [failure, ...earlier] = useStore(toast.failures);
  // With no earlier failure this is 0, which `|| ''` below keeps out of the text.
  const more = earlier.length && ` ${say(`(${earlier.length} more)`, `(${earlier.length} till)`)}`;
  return (
    <>
      <PassingNotice text={useStore(toast.text)} />
      <PassingNotice
        text={failure ? failure.text + (more || '') : ''}
        tone="bad"
        onDismiss={() => failure && toast.dismiss(failure.id)}
      />
    </>
  );
}
