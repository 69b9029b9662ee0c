/*
 * Reads how the agent works for a creator and hands out complete, bounded values. agentSettingsRow
 * brings together the stored row and the permissions that decide which mode really holds, then
 * passes the fields through the helpers further down. Those helpers take unknown input, so they
 * serve for values from a request as well as for stored ones. Nothing here writes: an odd stored
 * value is mended as it is read and stays as it is in the table.
 */
import {
  type AgentMode,
  type AgentSettings,
  defaultAgentSettings as defaults,
  replyWindowsMinutes,
} from '../../../shared/agent.ts';
import { isPilotCreator } from '../../../shared/agent-pilot.ts';
import type { Settings } from '../../base/settings.ts';
import { safeJsonArray, toNumber } from '../../base/values.ts';
import { clean } from '../../creator-voice-engine/text.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentSettingsRow, CreatorRow } from '../../store/rows.ts';
import { normalizeOndiTimeZone } from './quiet-hours.ts';

export interface SettingsDeps {
  db: Reader;
  settings: Pick<Settings, 'pilotHandle' | 'fanslyAutomationApproved'>;
}

/** The agent works for the pilot creator alone. */
export const ondiAutoPilotAllowed = (deps: SettingsDeps, creatorId: number, agencyId: number): boolean =>
  isPilotCreator(
    deps.db.get<CreatorRow>('SELECT * FROM creators WHERE id = ? AND agency_id = ?', [creatorId, agencyId]),
    deps.settings.pilotHandle,
  );

/** How the agent works for a creator. What isn't stored, or can't be read, has its default. */
export function agentSettingsRow(deps: SettingsDeps, creatorId: number, agencyId: number): AgentSettings {
  const row = deps.db.get<AiAgentSettingsRow>(
    'SELECT * FROM ai_agent_settings WHERE creator_id = ? AND agency_id = ?',
    [creatorId, agencyId],
  );
  const autoPilotAllowed = ondiAutoPilotAllowed(deps, creatorId, agencyId);
  const autoDeliveryApproved = deps.settings.fanslyAutomationApproved;
  // A stored 'auto' counts only while the creator is the pilot. Without a row this is false, and
  // the mode is 'approval'.
  const automatic = row?.mode === 'auto' && autoPilotAllowed;
  // With 'auto' stored for the pilot but delivery not approved, mode becomes 'shadow' while
  // requestedMode stays 'auto'.
  const automaticMode: AgentMode = autoDeliveryApproved ? 'auto' : 'shadow';
  const access = {
    mode: automatic ? automaticMode : 'approval',
    requestedMode: automatic ? 'auto' : 'approval',
    autoPilotAllowed,
    autoDeliveryApproved,
  } as const;
  // The access values come last, so they win over a mode among the defaults.
  if (!row) return { ...defaults, ...access };
  // The `||` fields take their default for an empty string too, so an emptied tone or sales rule
  // reads as the default one.
  return {
    ...access,
    paused: row.paused !== 0,
    timezone: normalizeOndiTimeZone(row.timezone),
    tone: row.tone || defaults.tone,
    replyLength: row.reply_length || defaults.replyLength,
    languages: row.languages ? safeJsonArray(row.languages).map(String) : defaults.languages,
    forbiddenTopics: row.forbidden_topics || defaults.forbiddenTopics,
    salesRule: row.sales_rule || defaults.salesRule,
    quietHoursStart: row.quiet_hours_start || defaults.quietHoursStart,
    quietHoursEnd: row.quiet_hours_end || defaults.quietHoursEnd,
    autoDelaySeconds: autoDelay(row.auto_delay_seconds),
    autoDailyLimit: autoLimit(row.auto_daily_limit),
    replyMaxAgeMinutes: replyWindow(row.reply_max_age_minutes),
    pinnedVoiceExamples: normalizeOndiVoiceLines(safeJsonArray(row.pinned_voice_examples)),
    forbiddenVoicePhrases: forbiddenPhrases(safeJsonArray(row.forbidden_voice_phrases)),
    ppvSequence: scriptOrder(safeJsonArray(row.ppv_sequence)),
    personaAge: row.persona_age.trim().slice(0, 20),
    personaLocation: row.persona_location.trim().slice(0, 80),
    updatedAt: row.updated_at,
  };
}

/** In these modes the agent works on its own all the time, whether it may send or not. */
export const ondiContinuousMode = ({ mode }: Pick<AgentSettings, 'mode'>): boolean => mode !== 'approval';

/**
 * Zero takes the fallback, not the least value, because `||` passes over it. With the bounds 60
 * and 120, 75.4 gives 75 and 500 gives 120, while 0.4 isn't zero yet, rounds to 0 and ends at 60.
 */
const clamped = (value: unknown, fallback: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, Math.round(toNumber(value) || fallback)));

export const autoDelay = (value: unknown) => clamped(value, defaults.autoDelaySeconds, 60, 120);
export const autoLimit = (value: unknown) => clamped(value, defaults.autoDailyLimit, 1, 500);
/**
 * Only an exact window counts. A number between two windows isn't moved to the nearer one but
 * gives the default.
 */
export const replyWindow = (value: unknown): number =>
  replyWindowsMinutes.find((minutes) => minutes === toNumber(value)) ?? defaults.replyMaxAgeMinutes;

/** Lines of text from a list or a text field: clean, short and each once, whatever its case. */
export function normalizeOndiVoiceLines(value: unknown, maxLines = 40, maxLength = 280): string[] {
  // Anything but a list or a string becomes one empty entry, which is dropped below, so the result
  // is an empty list.
  const entries: unknown[] = Array.isArray(value)
    ? value
    : (typeof value === 'string' ? value : '').split(/\r?\n/);
  const lines = new Map<string, string>();
  for (const entry of entries) {
    // Cleaning comes before the comparison, so lines that differ only in what it removes count as
    // one. The first spelling stays: "Hey" and then "hey" give "Hey".
    const line = clean(entry, maxLength);
    const key = line.toLocaleLowerCase('sv');
    if (line && !lines.has(key)) lines.set(key, line);
    if (lines.size === maxLines) break;
  }
  return [...lines.values()];
}

export const forbiddenPhrases = (value: unknown) => normalizeOndiVoiceLines(value, 30, 80);

/** Script ids in the order of a list, each once. */
export function scriptOrder(value: unknown): number[] {
  const ids = (Array.isArray(value) ? value : []).map((id) => toNumber(id));
  // The cut to 100 comes after doubles and bad ids are gone, so these take no places: [3, 3, 0,
  // 2.5, 7] gives [3, 7].
  return [...new Set(ids.filter((id) => Number.isSafeInteger(id) && id > 0))].slice(0, 100);
}
