/*
 * Runs `keepStamp`, `readStamps` and `publish` on real temporary folders, to hold them to what
 * they promise after a crash or a build that breaks off. Both tests look at the files left on
 * disk, not only at return values.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { keepStamp, publish, readStamps } from './build.mjs';

test.each(['', '{"server": "a', 'null'])('stamps that a crash has left as "%s" only cost a build', (left) => {
  const file = join(temporaryFolder(), 'build/stamps.json');
  keepStamp('server', 'a', file);
  // Cut-off JSON makes the parser throw, while `null` parses but is no object; both must read as
  // no stamps.
  writeFileSync(file, left);
  expect(readStamps(file)).toEqual({});
  keepStamp('renderer', 'b', file);
  keepStamp('desktop', 'c', file);
  expect(readStamps(file)).toEqual({ renderer: 'b', desktop: 'c' });
  expect(readdirSync(dirname(file))).toEqual(['stamps.json']);
});

test('a build replaces the old one without a moment in which its page is there and its parts are not', () => {
  const folder = temporaryFolder();
  const place = join(folder, 'dist');
  const buildOf = (part: string) => {
    const draft = join(folder, `draft-${part}`);
    mkdirSync(join(draft, 'assets'), { recursive: true });
    writeFileSync(join(draft, 'index.html'), part);
    writeFileSync(join(draft, 'assets', part), '');
    return draft;
  };
  publish(buildOf('a.js'), join(place, 'index.html'));
  // A build that breaks off while it is put in place leaves the old page with its parts.
  const broken = buildOf('b.js');
  // A non-empty folder where `assets/b.js` belongs makes the rename throw. The entry is moved
  // last, so `index.html` still says `a.js`.
  mkdirSync(join(place, 'assets/b.js/x'), { recursive: true });
  expect(() => publish(broken, join(place, 'index.html'))).toThrow();
  expect([readFileSync(join(place, 'index.html'), 'utf8'), readdirSync(join(place, 'assets'))]).toEqual([
    'a.js',
    ['a.js', 'b.js'],
  ]);
  publish(buildOf('c.js'), join(place, 'index.html'));
  expect(readFileSync(join(place, 'index.html'), 'utf8')).toBe('c.js');
  // `a.js` is cleared away as a leftover, but the blocking folder `b.js` stays, since clearing
  // only looks at files.
  expect(readdirSync(join(place, 'assets'))).toEqual(['b.js', 'c.js']);
});
