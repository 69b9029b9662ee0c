/*
 * Checks how a raw voice profile is cleaned up, how the language of a short text is told, what a
 * profile learns from real replies, and how stored examples are ranked. The functions are called
 * directly with plain values. The learning tests build on the default profile, so a change to
 * those defaults can show up here too.
 */
import { describe, expect, test } from 'vitest';
import { analyzeCreatorMessages } from './analyze.ts';
import { rankCreatorExamples } from './examples.ts';
import { detectMessageLanguage } from './language.ts';
import { DEFAULT_CREATOR_VOICE_PROFILE as defaults, normalizeCreatorVoiceProfile } from './profile.ts';

/**
 * Gives the same instant at each call, so the analysis time can be compared exactly.
 */
const clock = { now: () => '2026-03-10T12:00:00.000Z' };

// A row holds a raw profile and the fields expected to differ from the defaults. Numbers out of
// range go to the nearest bound, so 0.5 becomes 0.7 and 1.2 becomes 0.99, while an unreadable
// threshold gives 0.86. Phrases are compared after their white space is collapsed, which makes one
// of the first two and drops the empty one.
test.each([
  [{ autoSendThreshold: 0.5 }, { autoSendThreshold: 0.7 }],
  [{ autoSendThreshold: 1.2 }, { autoSendThreshold: 0.99 }],
  [{ autoSendThreshold: 'high' }, { autoSendThreshold: 0.86 }],
  [
    { slangLevel: 150, emojiLevel: -3, spiceLevel: 'x' },
    { slangLevel: 100, emojiLevel: 0, spiceLevel: 0 },
  ],
  [
    { slangLevel: null, messageLength: 'long' },
    { slangLevel: 50, messageLength: 'short' },
  ],
  [{ languages: [] }, { languages: ['sv', 'en'] }],
  [{ languages: ['SV', 'sv'] }, { languages: ['sv', 'sv'] }],
  [{ languages: 'sv' }, { languages: [] }],
  [
    { preferredPhrases: [' a\n b ', 'a b', ''], version: 0 },
    { preferredPhrases: ['a b'], version: 1 },
  ],
])('%j', (input, expected) => {
  // Comparing the whole profile also catches a field that changed without being named in the row.
  expect(normalizeCreatorVoiceProfile(input)).toEqual({ ...defaults, ...expected });
});

test.each([
  ['Hej, vad gör du?', 'sv'],
  ['what are you doing', 'en'],
  ['ok 🔥', 'unknown'],
])('%s is %s', (text, language) => expect(detectMessageLanguage(text)).toBe(language));

describe('learning from real replies', () => {
  test('takes over how the creator writes and keeps what the user set', () => {
    // Replies may be plain texts or objects with a body. The lone 'x' is too little to learn from,
    // so four entries give a count of 3.
    const texts = ['hej hjärtat 😘', 'vgd hjärtat? 😘', { body: 'saknar dig hjärtat 😘' }, 'x'];
    const set = { ...defaults, avoidedPhrases: ['dear'], autoSendThreshold: 0.9, version: 4 };
    expect(analyzeCreatorMessages(texts, set, clock)).toMatchObject({
      messageLength: 'very_short',
      capitalizationStyle: 'lowercase',
      punctuationStyle: 'light',
      languages: ['sv'],
      preferredPhrases: ['hjärtat'],
      preferredEmojis: ['😘'],
      emojiLevel: 38,
      toneDescription:
        'Authentic very short chat replies with frequent emojis and mostly lowercase capitalization.',
      avoidedPhrases: ['dear'],
      autoSendThreshold: 0.9,
      analyzedMessageCount: 3,
      version: 5,
      lastAnalysisAt: clock.now(),
    });
  });

  test('learns nothing from nothing', () => {
    // With no usable text the version stays at 3, where a real analysis would raise it by one.
    expect(analyzeCreatorMessages(['x', ''], { ...defaults, version: 3 }, clock).version).toBe(3);
  });
});

test('the best examples come first, and there is always one', () => {
  // 'plain' ends with its bare quality of 90. The manual, approved example rises from 60 to 114,
  // and the one whose fan message shares words with the current message rises from 60 to 85,
  // whatever the case of the letters.
  const examples = [
    { creator_message: 'plain', quality_score: 90 },
    { creator_message: 'mine', quality_score: 60, source: 'manual', approved: 1 },
    { creator_message: 'fits', quality_score: 60, fan_message: 'do you like long walks at night' },
    { creator_message: '' },
  ];
  const ranked = rankCreatorExamples(examples, { currentMessage: 'Long walks at NIGHT are what i like' }, 3);
  expect(ranked.map(({ creatorMessage, relevanceScore }) => [creatorMessage, relevanceScore])).toEqual([
    ['mine', 114],
    ['plain', 90],
    ['fits', 85],
  ]);
  // A limit of 0 still yields one example.
  expect(rankCreatorExamples(examples, {}, 0)).toHaveLength(1);
});
