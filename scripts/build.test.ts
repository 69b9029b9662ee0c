import { readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { keepStamp, readStamps } from './build.mjs';

test.each(['', '{"server": "a', 'null'])('stamps that a crash has left as "%s" only cost a build', (left) => {
  const file = join(temporaryFolder(), 'build/stamps.json');
  keepStamp('server', 'a', file);
  writeFileSync(file, left);
  expect(readStamps(file)).toEqual({});
  keepStamp('renderer', 'b', file);
  keepStamp('desktop', 'c', file);
  expect(readStamps(file)).toEqual({ renderer: 'b', desktop: 'c' });
  expect(readdirSync(dirname(file))).toEqual(['stamps.json']);
});
