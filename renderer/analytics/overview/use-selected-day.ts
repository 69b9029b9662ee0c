import { useEffect, useState } from 'react';
import { every } from '../../../shared/clock.ts';
import { localDayKey } from '../../shell/calendar.ts';
import { useAppWindow } from '../../shell/window-context.tsx';

/** The day on show. It is today again after midnight, and whenever the user comes back to the window. */
export function useSelectedDay(): [day: string, select: (day: string) => void] {
  const { clock } = useAppWindow().environment;
  const [day, setDay] = useState(() => localDayKey(new Date(clock.millis())));
  useEffect(() => {
    const today = () => localDayKey(new Date(clock.millis()));
    let lastToday = today();
    const showToday = () => setDay((lastToday = today()));
    const showIfVisible = () => {
      if (!document.hidden) showToday();
    };
    window.addEventListener('focus', showToday);
    document.addEventListener('visibilitychange', showIfVisible);
    const midnight = every(clock, 30_000, () => {
      if (today() !== lastToday) showToday();
    });
    return () => {
      window.removeEventListener('focus', showToday);
      document.removeEventListener('visibilitychange', showIfVisible);
      midnight.cancel();
    };
  }, [clock]);
  return [day, (chosen) => setDay(chosen || localDayKey(new Date(clock.millis())))];
}
