import { useEffect, useState } from 'react';
import { useToday } from '../../shell/window-context.tsx';

/** The day on show. It is today again after midnight, and whenever the user comes back to the window. */
export function useSelectedDay(): [day: string, select: (day: string) => void] {
  const today = useToday();
  const [chosen, setChosen] = useState({ day: '', on: '' });
  useEffect(() => {
    const showToday = () => setChosen({ day: '', on: '' });
    const showIfVisible = () => {
      if (!document.hidden) showToday();
    };
    window.addEventListener('focus', showToday);
    document.addEventListener('visibilitychange', showIfVisible);
    return () => {
      window.removeEventListener('focus', showToday);
      document.removeEventListener('visibilitychange', showIfVisible);
    };
  }, []);
  return [chosen.on === today ? chosen.day : today, (day) => setChosen({ day, on: day && today })];
}
