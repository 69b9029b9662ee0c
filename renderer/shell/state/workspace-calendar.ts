import { createStore, type StoreApi } from 'zustand/vanilla';
import { timeZoneHeader } from '../../../shared/accounts.ts';
import { type Calendar, calendarOf, firstTimeZone, isTimeZone } from '../../../shared/calendar.ts';
import type { Service } from '../data/service.ts';

export type CalendarState = StoreApi<{ calendar: Calendar }>;

/** The service names the workspace's time zone with each answer, since another machine may change it. */
export function followCalendar(service: Pick<Service, 'observe'>): CalendarState {
  const state = createStore(() => ({ calendar: calendarOf(firstTimeZone) }));
  service.observe((outcome) => {
    const timeZone = 'headers' in outcome && outcome.headers.get(timeZoneHeader);
    if (!isTimeZone(timeZone) || timeZone === state.getState().calendar.timeZone) return;
    state.setState({ calendar: calendarOf(timeZone) });
  });
  return state;
}
