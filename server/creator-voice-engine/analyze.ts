/*
 * Turns a creator's past replies into a voice profile by counting, without a model. The texts are
 * cleaned and limited first, then measured either per text or per hundred words, and the measures
 * are weighted into levels and named styles. The result is laid over the previous profile, so what
 * isn't measured here carries over, and everything passes through the same normalizing step on its
 * way out.
 */
import type { CreatorVoiceProfile } from '../../shared/agent.ts';
import type { Clock } from '../base/clock.ts';
import { isRecord } from '../base/values.ts';
import { explicitWords } from './classify.ts';
import { detectMessageLanguage } from './language.ts';
import { termMatcher } from './matcher.ts';
import { DEFAULT_CREATOR_VOICE_PROFILE, level, normalizeCreatorVoiceProfile } from './profile.ts';
import { clean, count, emojisOf, flirtEmojiCount, mostFrequent } from './text.ts';

const abbreviations = termMatcher(
  [
    ...['dd', 'vgd', 'vrf', 'asså', 'typ', 'ba', 'kmr', 'tkr', 'nt'],
    ...['u', 'ur', 'wyd', 'idk', 'lol', 'lmao', 'rn'],
  ],
  'word',
);
const slang = termMatcher(
  [
    ...['asså', 'typ', 'ba', 'sjukt', 'nice', 'bby', 'babe', 'baby', 'bro'],
    ...['hihi', 'hehe', 'haha', 'lol'],
  ],
  'word',
);
const flirt = termMatcher(['hjärtat', 'baby', 'bby', 'babe', 'snygg', 'gullig', 'hot', 'sexy'], 'word');
const tease = termMatcher(
  ['kanske', 'gissa', 'om du vågar', 'retas', 'tease', 'guess', 'maybe', 'behave'],
  'word',
);
/**
 * Compared with a whole phrase only: "you" is skipped, "you babe" is not.
 */
const skippedPhrases = new Set(['och', 'att', 'det', 'jag', 'du', 'the', 'and', 'you', 'i']);

/** Learns a creator's voice from real replies, given newest first. What the texts don't tell stays as it was. */
export function analyzeCreatorMessages(
  rows: readonly unknown[],
  previous: Partial<CreatorVoiceProfile> = DEFAULT_CREATOR_VOICE_PROFILE,
  clock: Pick<Clock, 'now'>,
): CreatorVoiceProfile {
  // A row may be a record with a `body` or the bare text. Short texts go before the cut, so the
  // limit keeps the 500 newest usable ones.
  const texts = rows
    .map((row) => clean(isRecord(row) ? row.body : row, 1000))
    .filter((text) => text.length >= 2)
    .slice(0, 500);
  // Nothing to learn from: the version and the time of the last analysis are not advanced.
  if (!texts.length) return normalizeCreatorVoiceProfile(previous);

  const sum = (of: (text: string) => number) => texts.reduce((total, text) => total + of(text), 0);
  const share = (of: (text: string) => number) => sum(of) / texts.length;
  // The number of words in hundreds, but at least 1, so that a few words can't give a huge
  // density. Five hits in 250 words make 5 / 2.5 = 2; two hits in 40 words also make 2, not 5.
  const scale = Math.max(1, sum((text) => text.split(' ').length) / 100);
  const density = (of: (text: string) => number) => sum(of) / scale;

  const emojis = share((text) => emojisOf(text).length);
  const exclamations = share((text) => text.split('!').length - 1);
  const questions = share((text) => text.split('?').length - 1);
  const lowerStarts = share((text) => Number(/^[a-zåäö]/.test(text)));
  const abbreviated = density(abbreviations.count);
  const messageLength = lengthName(share((text) => text.length));
  // In order of first appearance, so the cut to four below favours the languages of the newest
  // replies.
  const languages = [...new Set(texts.map(detectMessageLanguage))].filter((name) => name !== 'unknown');
  const capitals = lowerStarts > 0.65 ? 'mostly lowercase' : 'natural';

  return normalizeCreatorVoiceProfile({
    ...previous,
    slangLevel: level(density(slang.count) * 18),
    abbreviationLevel: level(abbreviated * 24),
    flirtLevel: level(density((text) => flirt.count(text) + flirtEmojiCount(text)) * 14),
    spiceLevel: level(density(explicitWords.count) * 18),
    emojiLevel: level(emojis * 38),
    grammarPerfection: level(80 - lowerStarts * 35 - abbreviated * 10),
    enthusiasmLevel: level(35 + (exclamations + emojis) * 22),
    teasingLevel: level(density(tease.count) * 24),
    messageLength,
    capitalizationStyle: lowerStarts > 0.65 ? 'lowercase' : 'natural',
    punctuationStyle: punctuationName(exclamations + questions),
    languages: languages.length ? languages.slice(0, 4) : DEFAULT_CREATOR_VOICE_PROFILE.languages,
    preferredPhrases: frequentPhrases(texts),
    preferredEmojis: frequentEmojis(texts),
    toneDescription: `Authentic ${messageLength.replace('_', ' ')} chat replies with ${
      emojis > 0.8 ? 'frequent' : 'selective'
    } emojis and ${capitals} capitalization.`,
    lastAnalysisAt: clock.now(),
    analyzedMessageCount: texts.length,
    version: Math.max(1, (previous.version ?? 0) + 1),
  });
}

/**
 * Upper bounds are included: an average of 18 is still 'very_short', 18.5 is 'short', 90 is
 * 'balanced'.
 */
function lengthName(average: number): CreatorVoiceProfile['messageLength'] {
  if (average <= 18) return 'very_short';
  if (average <= 45) return 'short';
  return average <= 90 ? 'balanced' : 'rich';
}

/**
 * `marks` is the average of exclamation and question marks per text. Both 0.3 and 1.2 count as
 * 'light'.
 */
function punctuationName(marks: number): CreatorVoiceProfile['punctuationStyle'] {
  if (marks > 1.2) return 'expressive';
  return marks < 0.3 ? 'minimal' : 'light';
}

/** Runs of up to three words that come back. */
function frequentPhrases(texts: string[]): string[] {
  const counts = new Map<string, number>();
  for (const text of texts) {
    const words = text.toLowerCase().match(/[a-zåäö0-9']+/g) ?? [];
    // Each word starts up to three runs: "miss you babe" gives "miss", "miss you", "miss you
    // babe", "you babe" and "babe", while "you" alone is skipped.
    words.forEach((_, start) => {
      for (let length = 1; length <= 3 && start + length <= words.length; length++) {
        const phrase = words.slice(start, start + length).join(' ');
        if (phrase.length >= 3 && !skippedPhrases.has(phrase)) count(counts, phrase);
      }
    });
  }
  // Two per cent of the texts, but at least 2: 500 texts ask for 10 occurrences, 100 or fewer for
  // 2. Repeats within one text count too.
  const enough = Math.max(2, texts.length * 0.02);
  return mostFrequent(new Map([...counts].filter(([, times]) => times >= enough)), 16);
}

function frequentEmojis(texts: string[]): string[] {
  const counts = new Map<string, number>();
  for (const emoji of texts.flatMap(emojisOf)) count(counts, emoji);
  return mostFrequent(counts, 12);
}
