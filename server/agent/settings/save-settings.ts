import { type AgentSettings, agentTones, defaultAgentSettings, replyLengths } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { type JsonObject, toText } from '../../base/values.ts';
import { clean } from '../../creator-voice-engine/text.ts';
import type { Writer } from '../../store/database.ts';
import { writeCreatorRow } from '../creator-row.ts';
import { normalizeOndiTimeZone } from './quiet-hours.ts';
import {
  autoDelay,
  autoLimit,
  forbiddenPhrases,
  normalizeOndiVoiceLines,
  replyWindow,
  scriptOrder,
} from './settings.ts';

/** Stores what the playbook form sends. Lists that it leaves out stay, so that an older window can't wipe them. */
export function saveAgentSettings(
  { db, clock }: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
  stored: AgentSettings,
  input: JsonObject,
): { mode: 'auto' | 'approval'; pinnedVoiceExamples: string[] } {
  const given = (name: keyof AgentSettings): unknown => (name in input ? input[name] : stored[name]);
  const oneOf = (choices: readonly string[], name: 'tone' | 'replyLength') =>
    choices.find((choice) => choice === input[name]) ?? defaultAgentSettings[name];
  const hour = (name: 'quietHoursStart' | 'quietHoursEnd') =>
    /^\d\d:\d\d$/.test(toText(input[name])) ? toText(input[name]) : defaultAgentSettings[name];

  // Shadow is how an automatic playbook reads back while nothing may be sent.
  const mode = input.mode === 'auto' || input.mode === 'shadow' ? 'auto' : 'approval';
  const pinnedVoiceExamples = normalizeOndiVoiceLines(given('pinnedVoiceExamples'));
  const values = {
    mode,
    tone: oneOf(agentTones, 'tone'),
    reply_length: oneOf(replyLengths, 'replyLength'),
    forbidden_topics: toText(input.forbiddenTopics).trim().slice(0, 1200),
    sales_rule: toText(input.salesRule).trim().slice(0, 1600),
    quiet_hours_start: hour('quietHoursStart'),
    quiet_hours_end: hour('quietHoursEnd'),
    auto_delay_seconds: autoDelay(input.autoDelaySeconds),
    auto_daily_limit: autoLimit(input.autoDailyLimit),
    reply_max_age_minutes: replyWindow(input.replyMaxAgeMinutes),
    paused: input.paused === true,
    timezone: normalizeOndiTimeZone(input.timezone),
    pinned_voice_examples: JSON.stringify(pinnedVoiceExamples),
    forbidden_voice_phrases: JSON.stringify(forbiddenPhrases(given('forbiddenVoicePhrases'))),
    ppv_sequence: JSON.stringify(ownScripts(db, creatorId, agencyId, scriptOrder(given('ppvSequence')))),
    persona_age: adultAge(input.personaAge ?? stored.personaAge),
    persona_location: clean(input.personaLocation ?? stored.personaLocation, 80),
    updated_at: clock.now(),
  };
  writeCreatorRow(db, 'ai_agent_settings', { creatorId, agencyId }, values);
  return { mode, pinnedVoiceExamples };
}

function adultAge(value: unknown): string {
  const age = toText(value).replaceAll(/\D/g, '').slice(0, 2);
  return Number(age) >= 18 ? age : '';
}

/** The ids of scripts that the creator may sell: own ones and those of the whole agency. */
const ownScripts = (db: Writer, creatorId: number, agencyId: number, ids: number[]): number[] =>
  db
    .all<{ id: number }>(
      `SELECT s.id FROM json_each(?) ids JOIN scripts s ON s.id = ids.value
       WHERE s.agency_id = ? AND (s.creator_id IS NULL OR s.creator_id = ?) ORDER BY ids.key`,
      [JSON.stringify(ids), agencyId, creatorId],
    )
    .map(({ id }) => id);
