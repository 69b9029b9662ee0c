import { useState } from 'react';
import { messageOf } from '../../shell/data/service.ts';

const none = { success: '', error: '' };

/** What the last action of a section came to. */
export function useOutcome() {
  const [shown, setShown] = useState(none);
  return {
    ...shown,
    clear: () => setShown(none),
    /** Runs an action that answers its success text; a failure shows its own message, else the fallback. */
    async run(fallback: string, action: () => Promise<string>): Promise<boolean> {
      setShown(none);
      try {
        setShown({ ...none, success: await action() });
        return true;
      } catch (error) {
        setShown({ ...none, error: messageOf(error, fallback) });
        return false;
      }
    },
  };
}

export type Outcome = ReturnType<typeof useOutcome>;
