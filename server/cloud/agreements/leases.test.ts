/*
 * Lets two sets of leases, Ada's and Bo's, run against each other, each with its own fake clock
 * and in-memory database. No cloud takes part: `copy` carries the row across and calls `look`, as
 * after a pull. `save` keeps the order that the leases need: want, board, time passing, copy,
 * arrived. The tests then move the clocks and compare Ada's remaining time with when Bo may go on.
 */
import { beforeEach, expect, test } from 'vitest';
import { type FakeClock, fakeClock } from '../../../testing/fake-clock.ts';
import { momentOf } from '../../base/moments.ts';
import { openDatabase } from '../../store/database.ts';
import { prepareDatabase } from '../../store/prepare.ts';
import { createLeases } from './leases.ts';

const creator = { agencyId: 1, creatorId: 7 };

/** A machine with its own clock and database. */
function machine(clock: FakeClock) {
  const db = openDatabase(':memory:');
  const log = { warn() {}, error() {}, info() {} } as never;
  prepareDatabase(db, { clock, log, home: '', skipLegacyImport: true });
  // Only the one table matters here.
  db.pragma('foreign_keys = OFF');
  // Any agency counts as shared here, and since the listener is dropped, nothing known is ever
  // cleared. Without a tie `leftMs` would be Infinity and `isForAnother` false.
  const ties = { get: () => ({}) as never, onUnbound: () => undefined };
  return { db, clock, ...createLeases({ db, clock, ties }) };
}
type Machine = ReturnType<typeof machine>;

const rowOf = ({ db }: Machine) => db.get<{ held_by: string }>('SELECT * FROM ondi_leases');
const copy = (from: Machine, to: Machine) => {
  to.db.run('DELETE FROM ondi_leases');
  const row = rowOf(from) as Record<string, string> | undefined;
  if (row) {
    to.db.run(
      'INSERT INTO ondi_leases (agency_id, creator_id, held_by, left_to_people) VALUES (1, 7, @held_by, @left_to_people)',
      row,
    );
  }
  to.look(1);
};

let [ada, bo]: Machine[] = [];
const both = (ms: number) => [ada, bo].forEach((each) => each!.clock.advance(ms));
/** An upload of Ada's that takes some seconds, and reaches Bo where it arrives. */
function save({ left = [] as string[] | 'all', answer = true } = {}) {
  ada!.want(creator, left);
  ada!.board(1);
  both(60_000);
  // Taken after the minute has passed, so the length of the upload costs Ada nothing of her 40 s.
  const since = momentOf(ada!.clock);
  copy(ada!, bo!);
  if (answer) ada!.arrived(1, since);
}

beforeEach(() => {
  ada = machine(fakeClock());
  bo = machine(fakeClock('2026-03-10T12:07:00.000Z'));
  // Bo's service has been there for long.
  copy(ada, bo);
});

test('however long an upload takes, the holder writes for a while after it, and has ended before another begins', () => {
  save();
  expect(ada!.leftMs(creator, '7')).toBe(40_000);
  let gap = 0;
  for (let second = 0; bo!.isForAnother(creator); second++) {
    if (ada!.leftMs(creator, '7') === 0) gap++;
    both(1000);
    expect(second).toBeLessThan(60);
  }
  // Bo's 55 s run from the copy, so the loop ends at second 55. Ada's time is 0 from second 40 on:
  // seconds 40 to 54 make 15.
  expect(gap).toBeGreaterThanOrEqual(15);
  bo!.want(creator, []);
  bo!.board(1);
  expect(rowOf(bo!)!.held_by).not.toBe(rowOf(ada!)!.held_by);
  copy(bo!, ada!);
  expect([ada!.leftMs(creator, '7'), ada!.isForAnother(creator)]).toEqual([0, true]);
});

test.each<[string, () => void]>([
  ['a sleep in which the steady clock stands still', () => ada!.clock.turn(600_000)],
  ['a sleep in which it runs', () => ada!.clock.advance(600_000)],
  ['an older build that drops the name', () => void ada!.db.run('DELETE FROM ondi_leases')],
])('the holder writes to nobody after %s', (_name, happens) => {
  save();
  happens();
  expect(ada!.leftMs(creator, '7')).toBe(0);
});

test('a renewal without an answer counts for the others alone', () => {
  save();
  // The second term gets no `since`, so Ada still counts from the first save, which is 60 s old by
  // now and past its 40 s.
  save({ answer: false });
  expect(ada!.leftMs(creator, '7')).toBe(0);
  both(50_000);
  expect(bo!.isForAnother(creator)).toBe(true);
});

test('a name that an older build has dropped still counts', () => {
  save();
  bo!.db.run('DELETE FROM ondi_leases');
  expect(bo!.isForAnother(creator)).toBe(true);
});

test('a chat is either the holder’s or people’s, whichever list they have read', () => {
  save({ left: ['7'] });
  const whose = () =>
    ['7', '8'].map((fan) => [ada!.leftMs(creator, fan) > 0, bo!.isLeftToPeople(creator, fan)]);
  expect(whose()).toEqual([
    [false, true],
    [true, false],
  ]);
  // The next list is on its way: nobody knows whether the others have it yet.
  ada!.want(creator, ['8']);
  // Ada now has two terms, one leaving '7' to people and one '8', and a fan on either list gets 0.
  // `arrived` then drops the older term.
  ada!.board(1);
  expect(ada!.leftMs(creator, '7') + ada!.leftMs(creator, '8')).toBe(0);
  copy(ada!, bo!);
  ada!.arrived(1, momentOf(ada!.clock));
  expect(whose()).toEqual([
    [true, false],
    [false, true],
  ]);
});

test('without anything to answer the name isn’t renewed, and whoever has it acts first when there is', () => {
  save();
  const name = rowOf(ada!)!.held_by;
  both(3_600_000);
  // The wish is older than 65 s by now, so `board` passes it over.
  ada!.board(1);
  expect(rowOf(ada!)!.held_by).toBe(name);
  expect([ada!.isForAnother(creator), bo!.isForAnother(creator)]).toEqual([false, true]);
  // The hour doesn't count for Bo: he found nothing due until the call above, so his 55 s start
  // there.
  both(54_000);
  expect(bo!.isForAnother(creator)).toBe(true);
  both(1000);
  expect(bo!.isForAnother(creator)).toBe(false);
});

test.each<[string, number[], boolean]>([
  ['still undone in the next rounds has waited since then', [30_000, 30_000], false],
  ['done, and followed by something new, has just begun to wait', [60_000], true],
])('what was due when the holder’s last renewal came and is %s', (_name, rounds, isForAda) => {
  save();
  expect(bo!.isForAnother(creator)).toBe(true);
  ada!.board(1);
  copy(ada!, bo!);
  // Asked after 30 s, Bo finds it still due and counts from the renewal, so at 60 s his 55 are
  // over. Asked only after 60 s, he starts counting at that moment.
  const answers = rounds.map((ms) => {
    both(ms);
    return bo!.isForAnother(creator);
  });
  expect(answers.at(-1)).toBe(isForAda);
});

test('a machine that can’t send lets another go on at once', () => {
  save();
  ada!.letGo(creator);
  copy(ada!, bo!);
  expect(bo!.isForAnother(creator)).toBe(false);
});
