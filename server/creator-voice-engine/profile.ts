/*
 * Builds a complete, bounded voice profile from input of unknown shape. Each field is taken from
 * the input or else from the base, which is the fallback laid over the defaults, and is then
 * clamped, cut or matched against its allowed choices. Input that isn't a record is treated as
 * empty.
 */
import {
  capitalizationStyles,
  type CreatorVoiceProfile,
  defaultVoiceProfile,
  messageLengths,
  punctuationStyles,
  voiceLevels,
} from '../../shared/agent.ts';
import { isRecord, toNumber, toText } from '../base/values.ts';
import { clean } from './text.ts';

export const DEFAULT_CREATOR_VOICE_PROFILE = defaultVoiceProfile;
const CREATOR_VOICE_PROFILE_VERSION = 1;

/** Brings a profile from outside into its bounds. What it leaves out comes from the fallback. */
export function normalizeCreatorVoiceProfile(
  input: unknown = {},
  fallback: Partial<CreatorVoiceProfile> = DEFAULT_CREATOR_VOICE_PROFILE,
): CreatorVoiceProfile {
  const given = isRecord(input) ? input : {};
  // A key that the fallback holds as undefined still overrides the default, because spreading
  // copies it.
  const base: CreatorVoiceProfile = { ...DEFAULT_CREATOR_VOICE_PROFILE, ...fallback };
  // Only null and undefined fall back. An empty text or an empty phrase list counts as given, so a
  // user can clear those fields.
  const value = (name: keyof CreatorVoiceProfile): unknown => given[name] ?? base[name];
  // A choice that isn't in the list gives way to the base value, which isn't checked itself.
  const oneOf = <Choice extends string>(choices: readonly Choice[], name: keyof CreatorVoiceProfile) =>
    choices.find((choice) => choice === given[name]) ?? (base[name] as Choice);
  // Unlike the phrase lists, an empty list of languages falls back to the base.
  const languages = hasLength(given.languages) ? given.languages : base.languages;
  return {
    ...(Object.fromEntries(voiceLevels.map((name) => [name, level(value(name))])) as Record<
      (typeof voiceLevels)[number],
      number
    >),
    messageLength: oneOf(messageLengths, 'messageLength'),
    capitalizationStyle: oneOf(capitalizationStyles, 'capitalizationStyle'),
    punctuationStyle: oneOf(punctuationStyles, 'punctuationStyle'),
    languages: unique(languages, 6, 12).map((language) => language.toLowerCase()),
    preferredPhrases: unique(value('preferredPhrases')),
    avoidedPhrases: unique(value('avoidedPhrases')),
    preferredEmojis: unique(value('preferredEmojis'), 16, 16),
    avoidedEmojis: unique(value('avoidedEmojis'), 16, 16),
    toneDescription: clean(value('toneDescription'), 600),
    customInstructions: clean(value('customInstructions'), 1600),
    autoSendThreshold: Math.min(
      0.99,
      Math.max(0.7, toNumber(value('autoSendThreshold')) || defaultVoiceProfile.autoSendThreshold),
    ),
    version: Math.max(1, toNumber(value('version')) || CREATOR_VOICE_PROFILE_VERSION),
    lastAnalysisAt: toText(given.lastAnalysisAt) || base.lastAnalysisAt || null,
    analyzedMessageCount: Math.max(0, toNumber(value('analyzedMessageCount'))),
  };
}

/**
 * Holds a level to 0–100: 140 becomes 100 and -5 becomes 0.
 */
export const level = (value: unknown): number => Math.min(100, Math.max(0, toNumber(value)));

const hasLength = (value: unknown): boolean =>
  (Array.isArray(value) || typeof value === 'string') && value.length > 0;

/** Clean texts, each once. */
function unique(value: unknown, maxEntries = 30, maxLength = 80): string[] {
  // Entries are cut before they are compared, so two that agree up to the maximum length become
  // one.
  const texts = Array.isArray(value) ? value.map((entry) => clean(entry, maxLength)).filter(Boolean) : [];
  // Duplicates go before the cut, so they don't use up places.
  return [...new Set(texts)].slice(0, maxEntries);
}
