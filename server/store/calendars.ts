import { type Calendar, calendarOf, firstTimeZone, isTimeZone } from '../../shared/calendar.ts';
import { parseInstant } from '../base/clock.ts';
import type { Reader } from './database.ts';

// Whatever is a day in the records is one of the workspace's calendar, wherever this machine stands.

export const workspaceCalendar = (db: Reader, agencyId: number): Calendar =>
  calendarIn(db.value('SELECT time_zone FROM workspace_calendar WHERE agency_id = ?', [agencyId]));

export const creatorCalendar = (db: Reader, creatorId: number): Calendar =>
  calendarIn(
    db.value('SELECT time_zone FROM workspace_calendar JOIN creators c USING (agency_id) WHERE c.id = ?', [
      creatorId,
    ]),
  );

/** Another build may know zones that this one doesn't. */
const calendarIn = (timeZone: unknown): Calendar =>
  calendarOf(isTimeZone(timeZone) ? timeZone : firstTimeZone);

/** The day of a stored time; that which it names itself when it can't be read. */
export function dayIn(time: string, timeZone: unknown): string {
  const instant = parseInstant(time);
  return Number.isNaN(instant) ? time.slice(0, 10) : calendarIn(timeZone).dayOf(instant);
}
