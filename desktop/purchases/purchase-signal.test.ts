/*
 * Feeds made-up records to the two readers of Fansly's payloads and compares what they make of
 * them. Most checks go through `parse`, which fixes the fallback time and the address, so that
 * results are the same on every run. Records that tell of one sale are tried first, then whole
 * payloads with nesting, repeats and circles, and last the messages that announce a notification.
 */
import { describe, expect, it, test } from 'vitest';
import { isFanslyNotificationCreatePayload, parseFanslyPurchasePayload } from './purchase-signal.ts';

const now = '2026-03-10T12:00:00.000Z';
const parse = (input: unknown) => parseFanslyPurchasePayload(input, { now, sourceUrl: 'wss://socket' });
/**
 * The price is in thousandths, so 12345 becomes 1234 cents. `createdAt` is in seconds, and
 * metadata is JSON text within the record.
 */
const notification = {
  id: '700000000000000001',
  type: 7001,
  correlationId: '800000000000000001',
  correlationGroupId: '900000000000000001',
  createdAt: 1_700_000_000,
  metadata: '{"accountMediaPrice":12345}',
};

// Null in the third place means that no sale may be found. The others name only the fields that
// matter to the case.
test.each<[string, object, object | null]>([
  [
    'a notification, its fraction of a cent dropped',
    notification,
    {
      amountCents: 1_234,
      buyer: 'En kund',
      fingerprint: 'fansly:700000000000000001',
      fanslyMediaId: '800000000000000001',
      detectedAt: '2023-11-14T22:13:20.000Z',
    },
  ],
  ['a notification of no chat', { ...notification, correlationGroupId: '' }, null],
  [
    'a purchase by its cents',
    { type: 'purchase', amountCents: 999, currency: 'usd' },
    { amountCents: 999, currency: 'USD', rawText: 'En kund purchased content for 9.99 USD', detectedAt: now },
  ],
  ['an odd currency', { type: 'purchase', amountCents: 999, currency: 'US$' }, null],
  [
    'a tip by its sentence',
    { event_type: 'tip_received', text: 'Ada sent a tip of $5', user: { name: '@ada' }, eventId: 'e1' },
    { amountCents: 500, kind: 'tip', buyer: 'ada', fingerprint: 'fansly:e1' },
  ],
  [
    'a tip by its type, with nested media',
    { type: 'tip', tip_cents: 500, post: { id: 'm1' }, timestamp: 1_700_000_000_000 },
    { kind: 'tip', fanslyMediaId: 'm1', detectedAt: '2023-11-14T22:13:20.000Z' },
  ],
  ['an offer', { type: 'purchase_offer', amountCents: 999 }, null],
  ['what must be bought first', { type: 'unlock_required', amountCents: 999 }, null],
])('%s', (_case, record, signal) => {
  // `toEqual` also holds the list to its length, so a record that yields two sales fails.
  expect(parse(record)).toEqual(signal ? [expect.objectContaining(signal)] : []);
});

describe('a whole payload', () => {
  it('holds each sale once, however deep it lies and in whatever text', () => {
    // JSON text within JSON text, with the notification in the inner one. Its fingerprint equals
    // that of the bare one beside it, so both count once.
    const nested = JSON.stringify({ event: JSON.stringify({ notification }) });
    expect(parse({ response: [notification, { data: nested }, 'Sam bought it for $5'] })).toMatchObject([
      { amountCents: 1_234 },
      { amountCents: 500, buyer: 'Sam' },
    ]);
    expect(parse('Sam bought it for $5')).toHaveLength(1);
    // It starts like JSON but can't be parsed, so it is read as a sentence.
    expect(parse('{"broken": Sam bought it for $5')).toHaveLength(1);
  });

  it('makes no sale of what people write to each other', () => {
    const message = { id: '1', type: 1, senderId: '2', content: 'Sam has purchased your media for $500' };
    expect(parse({ serviceId: 5, event: JSON.stringify({ type: 1, message }) })).toEqual([]);
  });

  it('ends, whatever its size and shape', () => {
    const circle: Record<string, unknown> = { notification };
    circle.self = circle;
    expect(parse(circle)).toHaveLength(1);
    // The notification stands behind 5000 empty records, beyond the 4000 values that are looked
    // at.
    expect(parse([...Array.from({ length: 5_000 }, () => ({})), notification])).toEqual([]);
  });
});

// The event may be JSON text, the service number a string and the notification empty.
test.each([
  [{ serviceId: 9, event: '{"type":1,"notification":{"id":"1"}}' }, true],
  [[{ data: '{"serviceId":"9","event":{"type":1,"notification":{}}}' }], true],
  [{ serviceId: 9, event: { type: 2, notification: {} } }, false],
  [{ serviceId: 5, event: { type: 1, notification: {} } }, false],
  ['ping', false],
])('%j announces a notification: %s', (message, expected) => {
  expect(isFanslyNotificationCreatePayload(JSON.stringify(message))).toBe(expected);
});
