/*
 * Checks which offer a purchase of 1500 cents is given to, and when it is given to none. Each row
 * lists the offers by their age at the time of purchase, and the answer is written as the offer's
 * id, confidence and reason, or null.
 */
import { expect, test } from 'vitest';
import { findOfferMatch, type OfferCandidate } from './offer-match.ts';

const boughtAt = Date.parse('2026-03-10T12:00:00.000Z');
const hours = 3_600_000;
/**
 * A positive age means sent before the purchase, a negative one after it.
 */
const offer = (id: number, ageMs: number, more: Partial<OfferCandidate> = {}): OfferCandidate => ({
  id,
  status: 'sent',
  sent_at: new Date(boughtAt - ageMs).toISOString(),
  created_at: null,
  price_cents: 1500,
  mediaIds: [],
  ...more,
});

// Recency falls by one point in 12 hours, and offers less than one point apart are rivals. Ages of
// 1 and 12 hours give 11.92 and 11, so neither wins; 1 and 13 hours are a full point apart. From
// 144 hours on recency is 0, so 200 and 300 hours tie.
test.each<[string, OfferCandidate[], string | null]>([
  ['the same media at the same price', [offer(1, 2 * hours, { mediaIds: ['m1'] })], '1 exact media'],
  [
    'the same media outranks a newer offer of the same price',
    [offer(1, 0), offer(2, 300 * hours, { mediaIds: [7, 'm1'], price_cents: 900 })],
    '2 high media',
  ],
  ['a price alone', [offer(1, hours)], '1 medium fan_amount_time'],
  ['another price, however recent', [offer(1, 0, { price_cents: 1400 })], null],
  ['two of one price within 12 hours', [offer(1, hours), offer(2, 12 * hours)], null],
  ['two of one price 12 hours apart', [offer(1, hours), offer(2, 13 * hours)], '1 medium fan_amount_time'],
  [
    'two of one price, both too old for recency to count',
    [offer(1, 200 * hours), offer(2, 300 * hours)],
    null,
  ],
  ['one 14 days old', [offer(1, 14 * 24 * hours)], '1 medium fan_amount_time'],
  ['one a little older', [offer(1, 14 * 24 * hours + 1)], null],
  ['one sent a minute after the purchase', [offer(1, -60_000)], '1 medium fan_amount_time'],
  ['one sent later still', [offer(1, -60_001)], null],
  ['one that is sold already', [offer(1, 0, { status: 'purchased' })], null],
  [
    'a time in the database form, which is UTC',
    [offer(1, 0, { sent_at: null, created_at: '2026-03-10 11:59:30' })],
    '1 medium fan_amount_time',
  ],
  ['an offer without a time', [offer(1, 0, { sent_at: null })], null],
  [
    'of two with the same media and age the nearer price, then the newer offer',
    [
      offer(1, 0, { mediaIds: ['m1'], price_cents: 1300 }),
      offer(3, 0, { mediaIds: ['m1'], price_cents: 1400 }),
      offer(2, 0, { mediaIds: ['m1'], price_cents: 1600 }),
    ],
    '3 high media',
  ],
])('%s', (_name, offers, expected) => {
  // The empty id must be dropped before the media are compared.
  const purchase = { amountCents: 1500, createdAt: '2026-03-10T12:00:00.000Z', mediaIds: ['m1', ''] };
  const match = findOfferMatch(offers, purchase);
  expect(match && `${match.offer.id} ${match.confidence} ${match.reason}`).toBe(expected);
});

test('a purchase without a time is one of now, and one with an unreadable time matches nothing', () => {
  expect(findOfferMatch([offer(1, 0)], { amountCents: 1500 }, boughtAt)?.offer.id).toBe(1);
  // The unreadable time makes every age NaN, which fails the range check, even though the price
  // fits.
  expect(findOfferMatch([offer(1, 0)], { amountCents: 1500, createdAt: 'soon' }, boughtAt)).toBeNull();
});
