/*
 * Provides a clock reading that keeps a component current, and the formatters the payout cards
 * share. The formatters follow the language and calendar of the window, and give a fixed text
 * where there is nothing to format.
 */
import { useEffect, useState } from 'react';
import { every } from '../../../shared/clock.ts';
import { formatInstant } from '../../shell/calendar.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useCalendar } from '../../shell/window-context.tsx';
import type { Payouts } from './payouts.ts';

/** The time to the minute, and at once when the window shows again. */
export function useNow(): number {
  const { clock } = useAppWindow().environment;
  const [now, setNow] = useState(() => clock.millis());
  useEffect(() => {
    const update = () => {
      // Ticks are dropped while the window is hidden; the visibilitychange listener makes up for
      // them.
      if (!document.hidden) setNow(clock.millis());
    };
    const timer = every(clock, 60_000, update);
    document.addEventListener('visibilitychange', update);
    // Both must go, or an unmounted component would still be updated.
    return () => {
      timer.cancel();
      document.removeEventListener('visibilitychange', update);
    };
  }, [clock]);
  return now;
}

export function useFormats() {
  const { language, say } = useTexts();
  const calendar = useCalendar();
  const short: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric', year: 'numeric' };
  return {
    // The fallback applies to an empty string as well as to null.
    date: (date: string | null, options = short) =>
      formatInstant(date, calendar, language, options) || say('Not synced yet', 'Ej synkad ännu'),
    unlock: ({ nextAt }: Payouts) =>
      formatInstant(nextAt, calendar, language, { weekday: 'long', month: 'long', day: 'numeric' }) || '--',
    time: (date: string | null) =>
      formatInstant(date, calendar, language, { hour: '2-digit', minute: '2-digit' }) || '--:--',
    // Only a bank transfer has a Swedish name, matched whatever its case: "Bank Transfer" becomes
    // "Banköverföring". Other methods appear as synced.
    method: (method: string | null) =>
      !method
        ? say('Not synced', 'Inte synkad')
        : method.toLowerCase() === 'bank transfer'
          ? say(method, 'Banköverföring')
          : method,
  };
}
