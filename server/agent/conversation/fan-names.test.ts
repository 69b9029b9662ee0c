/*
 * Checks that names are cut out of a text together with the blanks and commas before them, while
 * ordinary words that are also names stay unless they are written as a name within a sentence. A
 * last test guards the running time on long repetitions.
 */
import { expect, test } from 'vitest';
import { withoutNames } from './fan-names.ts';

const ordinary = new Set('may will hope love just like feet you'.split(' '));

// "Will you come?" keeps its first word because nothing stands before it, and "I Love you" because
// no lowercase letter does. "Hey Will" has one, so the name goes.
test.each([
  ['Marcus', 'i love you Marcus', 'i love you'],
  ['Marcus', 'marcus, come here', 'come here'],
  ['Anna', 'är det här Annas bild?', 'är det här bild?'],
  ['Åke', 'sov gott åke ❤️', 'sov gott ❤️'],
  ['Al', 'also fun, al!', 'also fun!'],
  ['May', 'you may, may you?', 'you may, may you?'],
  ['May', 'miss you May', 'miss you'],
  ['Will', 'Will you come? hope so', 'Will you come? hope so'],
  ['Will', 'Hey Will, how are you', 'Hey, how are you'],
  ['Love', 'i love it. I Love you', 'i love it. I Love you'],
  ['Hope', 'hope you slept well', 'hope you slept well'],
  ['Angel', 'goodnight angel', 'goodnight'],
  ['just_like_feet', 'i just like you', 'i just like you'],
  ['just_like_feet', 'hey just_like_feet', 'hey'],
  ['marc', 'supermarch, marcus and marc_2', 'supermarch, marcus and marc_2'],
])('%s in "%s"', (name, text, expected) => {
  expect(withoutNames(text, name, ordinary)).toBe(expected);
});

test('thousands of blanks, commas or names take no time', () => {
  // "Marcus" is cut in any case and "May" only as an ordinary word, so both passes run over each
  // text.
  const texts = [' ', ', ', 'a ', 'Marcus ', 'May ', 'x May, '].map((part) => part.repeat(20_000));
  const start = performance.now();
  for (const text of texts) withoutNames(`hey${text}you`, 'Marcus\nMay', ordinary);
  expect(performance.now() - start).toBeLessThan(1000);
});
