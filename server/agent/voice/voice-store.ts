/*
 * Keeps how a creator writes: a profile row looked up by creator and agency, and a table of
 * example messages. Reading a profile lays the stored row over defaults worked out from message
 * statistics, and saving starts from that same read, so a partial input is completed before it is
 * written. The arrays `lists` and `scalars` drive both directions and keep them in step. Examples
 * are added and removed by source, then read back ranked against a current message, with fan names
 * cut out on the way to the caller.
 */
import {
  type CreatorMessageExample,
  type CreatorVoiceProfile,
  type StoredVoiceProfile,
  voiceLevels,
} from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { safeJsonArray } from '../../base/values.ts';
import type { ConversationClassification } from '../../creator-voice-engine/classify.ts';
import { rankCreatorExamples } from '../../creator-voice-engine/examples.ts';
import { detectMessageLanguage } from '../../creator-voice-engine/language.ts';
import { normalizeCreatorVoiceProfile } from '../../creator-voice-engine/profile.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { CreatorMessageExampleRow, CreatorVoiceProfileRow } from '../../store/rows.ts';
import { fanNames, namesIn, ordinaryWords, withoutNames } from '../conversation/fan-names.ts';
import { ondiVoiceProfile, type OndiVoiceStatistics } from '../conversation/voice-statistics.ts';
import { writeCreatorRow } from '../creator-row.ts';
import { normalizeOndiVoiceLines } from '../settings/settings.ts';

/**
 * These fields live in their columns as JSON text, parsed on reading and stringified on saving. A
 * new list field of the profile has to be named here, or it is neither loaded nor saved.
 */
const lists = [
  'languages',
  'preferredPhrases',
  'avoidedPhrases',
  'preferredEmojis',
  'avoidedEmojis',
] as const;
const scalars = [
  ...voiceLevels,
  'messageLength',
  'capitalizationStyle',
  'punctuationStyle',
  'toneDescription',
  'customInstructions',
  'autoSendThreshold',
  'version',
  'lastAnalysisAt',
  'analyzedMessageCount',
] as const;
/**
 * Turns a field name into its column name, so `autoSendThreshold` becomes `auto_send_threshold`. A
 * column that doesn't follow this pattern would read as undefined.
 */
const columnOf = (field: string) => field.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** How the creator writes. Before anything was saved, the statistics of real replies stand in. */
export function creatorVoiceProfileRow(
  db: Reader,
  creatorId: number,
  agencyId: number,
  statistics: OndiVoiceStatistics = ondiVoiceProfile(db, creatorId),
): StoredVoiceProfile {
  // Worked out even when a row exists, because the fallback also goes to the normalizer along with
  // the stored values.
  const fallback = profileFromStatistics(statistics);
  const row = db.get<CreatorVoiceProfileRow>(
    'SELECT * FROM creator_voice_profiles WHERE creator_id = ? AND agency_id = ?',
    [creatorId, agencyId],
  );
  // The null `updatedAt` is how a caller can tell that nothing was saved yet.
  if (!row) return { ...fallback, updatedAt: null };
  const stored = row as unknown as Record<string, unknown>;
  const input = Object.fromEntries([
    ...scalars.map((field) => [field, stored[columnOf(field)]]),
    ...lists.map((field) => [field, safeJsonArray(stored[columnOf(field)])]),
  ]) as Record<string, unknown>;
  return { ...normalizeCreatorVoiceProfile(input, fallback), updatedAt: row.updated_at };
}

function profileFromStatistics(statistics: OndiVoiceStatistics): CreatorVoiceProfile {
  // An average of 0 counts as 35, so a creator without measured messages starts as 'short' and not
  // as 'very_short'. Otherwise 20 characters still give 'very_short', 21 to 50 'short', and 51 or
  // more 'balanced'.
  const length = statistics.averageMessageCharacters || 35;
  const shortOrBalanced = length <= 50 ? 'short' : 'balanced';
  return normalizeCreatorVoiceProfile({
    preferredPhrases: [
      statistics.preferredLaughter,
      statistics.preferredAddress,
      ...statistics.preferredShortForms,
    ],
    avoidedPhrases: [...statistics.avoidTerms, ...statistics.forbiddenPhrases],
    preferredEmojis: statistics.favoriteEmojis,
    messageLength: length <= 20 ? 'very_short' : shortOrBalanced,
    analyzedMessageCount: statistics.sampleCount,
  });
}

/** Stores what the input holds; its other fields stay. The caller sets the version. */
export function saveCreatorVoiceProfile(
  { db, clock }: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
  input: unknown,
): StoredVoiceProfile {
  const profile = normalizeCreatorVoiceProfile(input, creatorVoiceProfileRow(db, creatorId, agencyId));
  const updatedAt = clock.now();
  // Writes all the columns, not just those the input named. The first save therefore also stores
  // the defaults that came from the statistics at that time.
  writeCreatorRow(
    db,
    'creator_voice_profiles',
    { creatorId, agencyId },
    {
      ...Object.fromEntries(scalars.map((field) => [columnOf(field), profile[field]])),
      ...Object.fromEntries(lists.map((field) => [columnOf(field), JSON.stringify(profile[field])])),
      updated_at: updatedAt,
    },
  );
  return { ...profile, updatedAt };
}

export const formatExample = (row: CreatorMessageExampleRow): CreatorMessageExample => ({
  id: row.id,
  originalContext: row.original_context,
  fanMessage: row.fan_message,
  creatorMessage: row.creator_message,
  language: row.language,
  tone: row.tone,
  conversationType: row.conversation_type,
  source: row.source,
  approved: row.approved !== 0,
  qualityScore: row.quality_score,
});

/** The creator's replies that help most with a message. */
export function creatorMessageExamples(
  db: Reader,
  creatorId: number,
  agencyId: number,
  classification: Partial<ConversationClassification> = {},
  currentMessage = '',
  limit = 12,
): CreatorMessageExample[] {
  // The best 240 by quality, the newer first among equals, go on to the ranking. This bounds its
  // work, but an example beyond them is not considered, however well it fits. A row with
  // `approved` 0 gets in only through one of the four listed sources, which leave out
  // 'approved_ai'.
  const rows = db.all<CreatorMessageExampleRow>(
    `SELECT * FROM creator_message_examples
     WHERE creator_id = ? AND agency_id = ?
       AND (approved <> 0 OR source IN ('manual', 'edited_ai', 'historical', 'imported_history'))
     ORDER BY quality_score DESC, updated_at DESC LIMIT 240`,
    [creatorId, agencyId],
  );
  const { language, tone, intent } = classification;
  // The intent is passed as `conversationType` because `addExample` stores the intent in the
  // `conversation_type` column.
  const ranked = rankCreatorExamples(
    rows,
    { currentMessage, language, tone, conversationType: intent },
    limit,
  );
  const ordinary = ordinaryWords(db, creatorId);
  // Names go after the ranking, so the ranking sees the text as stored. A message that is left
  // empty without its names is dropped after the limit was applied, so fewer than `limit` examples
  // can come back.
  return ranked.map((row) => forAnybody(db, row, ordinary)).filter(({ creatorMessage }) => creatorMessage);
}

/** An example without the name of the fan whose chat it comes from, as far as that is known. */
function forAnybody(
  db: Reader,
  row: CreatorMessageExampleRow,
  ordinary: ReadonlySet<string>,
): CreatorMessageExample {
  const example = formatExample(row);
  const { creatorMessage, fanMessage, originalContext } = example;
  // Example rows hold no fan id, so the fan is found by the text: a message of the same creator
  // and instant whose first 1000 characters equal it, or a feedback entry with it as the original
  // or edited wording. An example longer than 1000 characters can't match through `messages`.
  const ofFan = db.value<string>(
    `SELECT ${fanNames('source.fan_id')} FROM (
       SELECT fan_id FROM messages WHERE creator_id = @creatorId AND created_at = @createdAt
         AND substr(body, 1, 1000) = @text
       UNION ALL
       SELECT fan_id FROM ai_message_feedback WHERE creator_id = @creatorId
         AND @text IN (edited_message, original_message)) source
     LIMIT 1`,
    { creatorId: row.creator_id, createdAt: row.created_at, text: creatorMessage },
  );
  // When no fan was found, the names are looked for in the two messages themselves.
  const names = ofFan ?? namesIn(db, row.creator_id, [creatorMessage, fanMessage]);
  return {
    ...example,
    creatorMessage: withoutNames(creatorMessage, names, ordinary),
    fanMessage: withoutNames(fanMessage, names, ordinary),
    originalContext: withoutNames(originalContext, names, ordinary),
  };
}

export interface NewExample {
  creatorMessage: string;
  fanMessage?: string;
  classification?: Pick<ConversationClassification, 'tone' | 'intent'>;
  source: 'manual' | 'historical' | 'edited_ai' | 'approved_ai';
  quality: number;
  /**
   * The instant of the original message. `forAnybody` compares it with `messages.created_at` to
   * find the fan, so leaving it out for a reply taken from a chat loses that match.
   */
  createdAt?: string;
}

export function addExample(
  { db, clock }: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
  example: NewExample,
): void {
  const { creatorMessage, fanMessage = '', classification } = example;
  const now = clock.now();
  // The fan's message fills both `original_context` and `fan_message`, and the row is approved
  // from the start. `updated_at` is the present even when `createdAt` lies in the past, and it
  // decides between examples of equal quality.
  db.run(
    `INSERT INTO creator_message_examples (agency_id, creator_id, original_context, fan_message, creator_message,
       language, tone, conversation_type, source, approved, quality_score, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?, ?)`,
    [
      agencyId,
      creatorId,
      fanMessage,
      fanMessage,
      creatorMessage,
      detectMessageLanguage(creatorMessage),
      classification?.tone ?? 'casual',
      classification?.intent ?? 'conversation',
      example.source,
      example.quality,
      example.createdAt ?? now,
      now,
    ],
  );
}

/**
 * The sources travel as one JSON array, so the statement is the same for any number of them, and
 * an empty list deletes nothing.
 */
export const removeExamples = (
  db: Writer,
  creatorId: number,
  agencyId: number,
  sources: readonly string[],
): void =>
  void db.run(
    `DELETE FROM creator_message_examples
     WHERE creator_id = ? AND agency_id = ? AND source IN (SELECT value FROM json_each(?))`,
    [creatorId, agencyId, JSON.stringify(sources)],
  );

/** Puts these lines in the place of the examples that the user has pinned before. */
export function syncManualVoiceExamples(
  deps: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
  examples: unknown,
): void {
  // Deleting and inserting share a transaction, so a failure halfway leaves the earlier lines in
  // place. Input without usable lines just clears the pinned ones.
  deps.db.transaction(() => {
    removeExamples(deps.db, creatorId, agencyId, ['manual']);
    for (const creatorMessage of normalizeOndiVoiceLines(examples, 50, 500)) {
      // Quality 100 puts these lines at the front of the query in `creatorMessageExamples`.
      addExample(deps, creatorId, agencyId, { creatorMessage, source: 'manual', quality: 100 });
    }
  });
}
