/*
 * Holds at most one question for the window and draws it as a dialog until it is closed.
 */
import { useEffect, useState } from 'react';
import { Question } from '../ui/modal.tsx';
import { useAppWindow } from '../window-context.tsx';
import type { AppQuestion } from '../state/reload.ts';

/** Shows what the window has to ask by itself, whatever the view. */
export function AskedQuestion() {
  const { reload } = useAppWindow();
  const [question, setQuestion] = useState<AppQuestion | null>(null);
  // What askWith returns becomes the effect's cleanup.
  useEffect(() => reload.askWith(setQuestion), [reload]);
  if (!question) return null;
  const { text, onClosed, ...rest } = question;
  const close = () => {
    // Cleared before onClosed runs, so that a question raised in there isn't wiped out.
    setQuestion(null);
    onClosed?.();
  };
  return (
    <Question {...rest} onClose={close}>
      {text}
    </Question>
  );
}
