/*
 * Checks the helpers behind the script pages: price texts and steps, filters and searches, the
 * media list, and the form that lies between a stored row and the payload. The tests call them
 * directly with small rows, without a page or a service.
 */
import { expect, test } from 'vitest';
import type { ScriptMediaItem, ScriptRow } from '../../../shared/scripts.ts';
import { mergeScriptMedia, removeScriptMedia } from './media-list.ts';
import { formatPriceInput, stepPrice } from './price.ts';
import { filterScripts, scriptTags, searchChatScripts } from './script-filter.ts';
import { addScriptTag, emptyScriptForm, scriptFormOf, scriptPayload } from './script-form.ts';

test('prices are shown in full and stepped within what the service takes', () => {
  expect(formatPriceInput(1500)).toBe('15.00');
  // Both start 50 cents from an end of the range and land on it.
  expect([stepPrice(99_950, 1), stepPrice(50, -1)]).toEqual([100_000, 0]);
});

/**
 * A row made here has neither id nor creator_id unless the test gives one; the cast hides that.
 */
const script = (more: Partial<ScriptRow>) =>
  ({ title: '', body: '', internal_notes: '', category: 'Free', tags: '[]', ...more }) as ScriptRow;

test('a tab stands for its category and its tag; notes are searched by the team, not in a chat', () => {
  const scripts = [
    script({ category: 'PPV', title: 'Beach' }),
    script({ tags_list: ['PPV'], body: 'Hello THERE' }),
    script({ tags: '["Evening"]', internal_notes: 'beach' }),
    script({ tags: 'broken' }),
  ];
  const places = (found: readonly ScriptRow[]) => found.map((each) => scripts.indexOf(each));
  // Row 0 is found by its category, row 1 by its tags_list.
  expect(places(filterScripts(scripts, 'PPV', ''))).toEqual([0, 1]);
  expect(places(filterScripts(scripts, 'All', 'beach'))).toEqual([0, 2]);
  // Row 2 has the word just in its notes, so the filter above finds it and this search doesn't.
  // Case and outer spaces don't count.
  expect(places(searchChatScripts(scripts, ' Beach '))).toEqual([0]);
  expect(places(searchChatScripts(scripts, 'evening'))).toEqual([2]);
  // Valid JSON that isn't a list gives no tags, just as the unreadable tags of row 3 must not
  // throw.
  expect(scriptTags(script({ tags: '{}' }))).toEqual([]);
});

test('a medium is in a script once for each role', () => {
  const medium = { id: 5, media_id: '50' };
  // The repeated medium and the entry without ids fall away, but the same medium comes in again
  // under another role.
  const list = mergeScriptMedia(mergeScriptMedia([], [medium, medium, {}], 'paid'), [medium], 'preview');
  expect(list.map(({ role, vault_item_id }) => [role, vault_item_id])).toEqual([
    ['paid', 5],
    ['preview', 5],
  ]);
  expect(removeScriptMedia(list, list[0]!)).toEqual([list[1]]);
  // The list holds the paid entry and the preview is to go: with no entry of that role, the one
  // with the same medium goes.
  expect(removeScriptMedia([list[0]!], list[1]!)).toEqual([]);
  const payload = scriptPayload({ ...emptyScriptForm(), media_items: list.slice(1) });
  expect(payload).toMatchObject({ vault_item_id: null, preview_vault_item_id: 5 });
});

test('tags are cleaned, cut and added once', () => {
  const add = (tagInput: string, tags: string[] = []) =>
    addScriptTag({ ...emptyScriptForm(), tags, tagInput });
  // The angle brackets and the control character go, the letter between them stays.
  expect(add(' <b>late\u0007 ')).toMatchObject({ tags: ['blate'], tagInput: '' });
  expect(add('x'.repeat(40)).tags[0]).toHaveLength(32);
  // A tag that is there already, in whatever case, leaves the input as it was typed.
  expect(add('LATE', ['late'])).toMatchObject({ tags: ['late'], tagInput: 'LATE' });
  const full = Array.from({ length: 12 }, String);
  expect(add('more', full).tags).toEqual(full);
});

test('a shared script stays shared when it is edited, and an own one its creator’s', () => {
  const media_items = [{ media_id: '1' }] as ScriptMediaItem[];
  const shared = script({ creator_id: null, media_items });
  // Whoever corrects a word of it under one creator must not take it from the others.
  expect(scriptFormOf(shared)).toMatchObject({ creatorId: null, media_items: [{ role: 'paid' }] });
  expect(scriptFormOf(script({ creator_id: 4 })).creatorId).toBe(4);
});
