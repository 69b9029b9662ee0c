/*
 * Pins down how a notification's text becomes a sale: amount in cents, currency, buyer and kind,
 * or null when it tells of none. The last test covers the fingerprints that identify a sale.
 */
import { expect, it } from 'vitest';
import { parsePurchaseText, purchaseTextHash } from './purchase-text.ts';

/**
 * A fixed detection time keeps the results independent of the clock.
 */
const parse = (text: string) => parsePurchaseText(text, { detectedAt: '2026-01-01T00:00:00.000Z' });

// The separators are the delicate part: "12,50" is 1250 cents, but "1,234" is 123400. With two
// prices, the one after "for" counts, and a text without a name gets the buyer 'En kund'.
it.each([
  ['Bob purchased your video for $12,50', 1250, 'USD', 'Bob', 'purchase'],
  ['(@anna) has tipped you 5 EUR', 500, 'EUR', 'anna', 'tip'],
  ['X unlocked a $5 post for $10', 1000, 'USD', 'X', 'purchase'],
  ['Sam bought your bundle for $1,234.56', 123456, 'USD', 'Sam', 'purchase'],
  ['Sam bought your bundle for 1.234,56 €', 123456, 'EUR', 'Sam', 'purchase'],
  ['Sam bought your bundle for GBP 1,234', 123400, 'GBP', 'Sam', 'purchase'],
  ['You sold a video! Somebody\n purchased it for £3', 300, 'GBP', 'You sold a video! Somebody', 'purchase'],
  ['Sam has tipped you $5 on your post', 500, 'USD', 'Sam', 'tip'],
  ['Sam tipped $5: for the lake', 500, 'USD', 'Sam', 'tip'],
  ['media sale: $7', 700, 'USD', 'En kund', 'purchase'],
])('reads "%s"', (text, amountCents, currency, buyer, kind) => {
  expect(parse(text)).toMatchObject({ amountCents, currency, buyer, kind });
});

it.each([
  'paid $5',
  'Bob purchased your video',
  'Bob purchases for $5',
  'Bob bought it for $0',
  'X tipped $1000001',
  'K. bought my heart for $500 liked your post',
  'K. bought my heart for $500 on Mars liked your post',
])('finds no sale in "%s"', (text) => expect(parse(text)).toBeNull());

// Without an id, the fingerprint hashes the text behind a "live:" prefix; with one, the id
// replaces the hash.
it('knows a text by its hash, and a sale by its own id', () => {
  expect(purchaseTextHash('abc')).toBe('7aigaz');
  const text = 'Bob bought it for $5';
  expect(parse(text)?.fingerprint).toBe(`fansly:${purchaseTextHash(`live:${text}`)}`);
  expect(parsePurchaseText(text, { detectedAt: '', id: 77 })?.fingerprint).toBe('fansly:77');
});
