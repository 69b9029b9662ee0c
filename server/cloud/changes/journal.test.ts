/*
 * Takes one journal through emptying, filling and emptying again on real files, while handles for
 * appending refuse to be shortened. After each step the file is read back by its path, so what
 * counts is the disk and not the journal's own state.
 */
import type * as Files from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { openJournal, readJournal } from './journal.ts';

// As on Windows, where a file that was opened for appending can do nothing else.
vi.mock('node:fs/promises', async (original) => {
  const files = await original<typeof Files>();
  const open: typeof files.open = async (path, flags, mode) => {
    const file = await files.open(path, flags, mode);
    if (flags === 'a') file.truncate = () => Promise.reject(new Error('EPERM: operation not permitted'));
    return file;
  };
  return { ...files, open };
});

test('a journal is emptied and filled again on Windows too', async () => {
  const journal = openJournal(join(temporaryFolder(), 'work.jsonl'));
  const keys = async () => (await readJournal(journal.path)).map(({ key }) => key);
  await journal.replace([]);
  // The second round shows that `add` takes back the mark of emptiness; otherwise the next
  // `replace([])` would return early and leave the line.
  for (const key of ['first', 'second']) {
    await journal.add([{ key, work: {} }]);
    expect(await keys()).toEqual([key]);
    await journal.replace([]);
    expect(await keys()).toEqual([]);
  }
  await journal.close();
  expect(existsSync(journal.path)).toBe(false);
});
