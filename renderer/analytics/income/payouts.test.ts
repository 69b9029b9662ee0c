/*
 * Checks how loose payout records become figures, messages, countdowns and table rows. Each case
 * starts from an empty dashboard with a few fields laid over it, and time is a fixed instant, so
 * the results don't depend on the day the tests run.
 */
import { expect, test } from 'vitest';
import { textsFor } from '../../shell/texts/texts.tsx';
import { emptyDashboard } from '../data/dashboard-data.ts';
import { payoutState } from './payout-state.ts';
import {
  countdownParts,
  csvCell,
  payoutAmountCents,
  payoutDate,
  payoutsCsv,
  readPayouts,
  unlockCountdownText,
} from './payouts.ts';

const now = Date.parse('2026-03-10T12:00:00Z');
const later = (minutes: number) => new Date(now + minutes * 60_000);
const { say } = textsFor('en');
const read = (fields: object, scope = 'all') => readPayouts({ ...emptyDashboard, ...fields }, scope);

// 99 isn't above 100 and so counts as dollars. A 0 in amount_cents ends the search, since only
// null and undefined let the next name have its turn.
test.each([
  [{ amount_cents: 4500 }, 4500],
  [{ amount_cents: 99 }, 9900],
  [{ amount_cents: 0, net_cents: 700 }, 0],
  [{ amount_cents: null, net_cents: 700 }, 700],
  [{ amount: '12.50' }, 1250],
  [{ amount: 'much' }, 0],
  [{}, 0],
])('%j is %i cents', (payout, cents) => expect(payoutAmountCents(payout)).toBe(cents));

test('nothing is estimated while Fansly has told nothing', () => {
  const payouts = read({});
  expect(payouts).toMatchObject({
    availableCents: null,
    minimumCents: null,
    nextAt: null,
  });
  expect(payoutState(payouts, now, say)).toMatchObject({ tone: 'neutral', title: 'Waiting for Fansly data' });
});

// With now at 10 March, 1 March lies within the two weeks. The pending payout of 1 January
// doesn't, so it falls through to the last message.
test.each([
  [{ payouts: [{ status: 'In transit', date: '2026-03-01' }] }, 'Payout processing'],
  [{ payouts: [{ status: 'pending', date: '2026-01-01' }] }, 'Waiting for Fansly data'],
  [{ availableToWithdrawCents: 5000, payout_minimum_cents: 5000 }, 'Ready to withdraw'],
  [{ next_availability_at: '2026-03-11T18:00:00Z', nextAvailabilityCents: 900 }, 'Estimated next unlock'],
])('%j: %s', (fields, title) => expect(payoutState(read(fields), now, say).title).toBe(title));

// The first payout's empty paid_at gives way to created_at, and the second uses the other spelling
// of the creator's id. The third belongs to creator 8 and must drop out.
test('payouts belong to their creator and come newest first', () => {
  const payouts = [
    { id: 1, creator_id: 7, paid_at: '', created_at: '2026-01-31', amount: 5, method: '=HYPERLINK("x")' },
    { id: 2, creatorId: 7, date: '2026-02-28', amount: -5 },
    { id: 3, creator_id: 8, date: '2026-03-01' },
  ];
  expect(read({ payouts }, '7').payouts.map(({ id }) => id)).toEqual(['2', '1']);
  expect(payoutDate(payouts[0]!)).toBe('2026-01-31');
  expect(payoutsCsv(read({ payouts }, '7'), (date) => date ?? '', 'en-US').split('\n')).toEqual([
    'Date,Amount,Currency,Method,Status',
    `"2026-02-28","'-5.00","USD","","unknown"`,
    `"2026-01-31","5.00","USD","'=HYPERLINK(""x"")","unknown"`,
  ]);
  expect(csvCell('+46')).toBe(`"'+46"`);
});

test('a countdown never goes below zero', () => {
  // 1563 minutes are 1440 + 120 + 3: one day, two hours and three minutes.
  expect(countdownParts(later(1563), now)).toEqual({ days: 1, hours: 2, minutes: 3, seconds: 0 });
  expect(countdownParts(later(-5), now)).toEqual({ days: 0, hours: 0, minutes: 0, seconds: 0 });
  // Hours are rounded up, so 20 minutes read as 1h, while 1800 minutes are exactly 30 hours, or 1d
  // 6h.
  expect([20, 1800, 1440, -5].map((minutes) => unlockCountdownText(later(minutes), now))).toEqual([
    'in 1h',
    'in 1d 6h',
    'in 1d 0h',
    'in 0h',
  ]);
  expect(unlockCountdownText(later(1800), now, true)).toBe('om 1 d 6 h');
});
