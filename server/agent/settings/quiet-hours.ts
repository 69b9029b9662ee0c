import type { AgentSettings } from '../../../shared/agent.ts';
import { defaultAgentSettings } from '../../../shared/agent.ts';
import { toText } from '../../base/values.ts';

/** A time zone that this machine knows, spelled as given, else the default one. */
export function normalizeOndiTimeZone(value: unknown): string {
  const zone = toText(value).trim().slice(0, 80);
  if (!zone) return defaultAgentSettings.timezone;
  try {
    new Intl.DateTimeFormat('en', { timeZone: zone });
    return zone;
  } catch {
    return defaultAgentSettings.timezone;
  }
}

/** The creator's hours of rest hold back automatic messages, not drafts. */
export function ondiQuietHoursState(
  settings: Pick<AgentSettings, 'quietHoursStart' | 'quietHoursEnd' | 'timezone'>,
  at: number,
): { active: boolean } {
  const start = minutesOf(settings.quietHoursStart);
  const end = minutesOf(settings.quietHoursEnd);
  if (start === null || end === null || start === end) return { active: false };
  const local = minutesOf(
    new Intl.DateTimeFormat('en-GB', {
      timeZone: normalizeOndiTimeZone(settings.timezone),
      hour: '2-digit',
      minute: '2-digit',
      hourCycle: 'h23',
    }).format(at),
  )!;
  // Most nights begin before midnight and end after it.
  return { active: start < end ? start <= local && local < end : local >= start || local < end };
}

function minutesOf(time: string): number | null {
  const [, hours, minutes] = /^(\d\d):(\d\d)$/.exec(time) ?? [];
  return hours !== undefined && Number(hours) <= 23 && Number(minutes) <= 59
    ? Number(hours) * 60 + Number(minutes)
    : null;
}
