/*
 * Reports purchases to the internal intake and checks that each sale is booked once, with the
 * right buyer, offer, medium and day, whichever reports of it come. All tests share one service
 * and its clock, but each starts with a creator of its own. `buy`, `verified` and `books` read
 * `creatorId` at every call, so a test sees only its own sums and can change creators midway by
 * assigning it. Most tests end by comparing `books`, which reads four separately kept records,
 * with what `sold` expects.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { Member, TestService } from '../../testing/test-service.ts';
import { internalToken, startTestService } from '../../testing/test-service.ts';
import { creatorPartitionName, SESSION_HEADER } from '../../../shared/fansly/partitions.ts';

// Daily sums go by local days, so the zone is fixed before the service starts; otherwise the test
// of days would depend on the machine.
process.env.TZ = 'America/Los_Angeles';

let service: TestService;
let owner: Member;
let creatorId: number;
beforeAll(async () => {
  service = await startTestService(); // 2026-03-10T12:00Z
  owner = service.owner();
});
afterAll(() => service.stop());
// A hash is known per creator, so a new one lets the tests use the same hashes again.
beforeEach(() => {
  creatorId = service.creator(owner.agencyId);
});

const minute = 60_000;
const hour = 60 * minute;
/**
 * Offsets count from the service's clock, not the machine's: at a clock of 12:00, `at(-5 *
 * minute)` is 11:55.
 */
const at = (offset: number) => new Date(service.clock.millis() + offset).toISOString();
const lark = { platformFanId: '700100', handle: 'lark7', displayName: 'Lark' };

/**
 * Fan, price and time are the same unless `event` overrides them, so two plain calls with
 * different hashes are candidates for one sale. Only the body is answered; a refusal shows by its
 * missing fields, not by a status.
 */
const buy = async (event: object) =>
  (
    await service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 1500,
      fan: lark,
      createdAt: at(0),
      ...event,
    })
  ).body;
/** As it is read from the chat: with the time of its message and the media in it. */
const verified = (id: string, event: object = {}) =>
  buy({
    sourceHash: `fansly-ppv:${id}`,
    createdAt: at(-5 * minute),
    fanslyMediaId: `media-${id}`,
    mediaItems: [{ accountMediaId: `media-${id}` }],
    suppressNotification: true,
    ...event,
  });

/**
 * The intake answers with the fan's row, whose columns are named differently from the fields of a
 * report.
 */
const owned = ({ platformFanId, handle }: typeof lark) => ({ platform_fan_id: platformFanId, handle });

/** What the creator has earned, by each of the ways in which it is kept. */
const books = () => {
  // SUM over no rows is NULL, which has to read as 0 to equal `sold(0)`.
  const value = (sql: string) => service.db.value<number>(sql, [creatorId]) ?? 0;
  return {
    events: value('SELECT COUNT(*) FROM events WHERE creator_id = ?'),
    spend: value('SELECT SUM(total_spend_cents) FROM fans WHERE creator_id = ?'),
    ledger: value('SELECT SUM(amount_cents) FROM revenue_events WHERE creator_id = ?'),
    days: value('SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ?'),
  };
};
/**
 * The default goes by the price in `buy`: two sales are 3000 cents in each sum. Tests with other
 * amounts give the total themselves.
 */
const sold = (count: number, cents = count * 1500) => ({
  events: count,
  spend: cents,
  ledger: cents,
  days: cents,
});

describe('one sale seen live and read from its message', () => {
  test('counts once, live first, and becomes the verified purchase', async () => {
    const live = await buy({ sourceHash: 'fansly:toast' });
    const read = await verified('1:2');
    expect([live.inserted, read.inserted]).toEqual([true, false]);
    // After the join no event bears the toast's hash any more. Its repetition is recognised by the
    // hash that the ledger keeps in the details, the message's by the event itself.
    for (const repeat of [await buy({ sourceHash: 'fansly:toast' }), await verified('1:2')]) {
      expect(repeat).toMatchObject({ inserted: false, mediaSaleInserted: false, ppvAttribution: null });
    }
    expect(books()).toEqual(sold(1));
    expect(
      service.db.all('SELECT source_hash, fansly_media_id FROM media_sales WHERE creator_id = ?', [
        creatorId,
      ]),
    ).toEqual([{ source_hash: 'fansly-ppv:1:2', fansly_media_id: 'media-1:2' }]);
    // The event keeps the time of the payment, 12:00, not the 11:55 of the message that verified
    // it.
    const context = await owner.get(`/api/fan-context?creatorId=${creatorId}&platformFanId=700100`);
    expect(context.body.mediaPurchases).toMatchObject([{ amountCents: 1500, createdAt: at(0) }]);
  });

  // Here the event has the message's hash from the start, and the live report only adds its own to
  // the details. The second `fansly:late` is known by that.
  test('counts once, message first', async () => {
    await verified('1:3');
    const live = await buy({ sourceHash: 'fansly:late' });
    await buy({ sourceHash: 'fansly:late' });
    expect(live.inserted).toBe(false);
    expect(books()).toEqual(sold(1));
  });

  test('finds its offer by the medium that only the message names', async () => {
    // The tip is there to create the fan whom the offers need. It cannot be mistaken for the other
    // report of the sale, as only events of type media are compared.
    const fanId = (await buy({ sourceHash: 'fansly:tip', type: 'tip' })).fan.id;
    const offers = ['media-9', 'media-1:5'].map((medium) => {
      const offerId = service.db.run(
        `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, sent_at)
         VALUES (?, ?, ?, 'PPV', 1500, 'sent', ?)`,
        [owner.agencyId, creatorId, fanId, at(-hour)],
      ).id;
      service.db.run('INSERT INTO ppv_offer_media (offer_id, fansly_media_id) VALUES (?, ?)', [
        offerId,
        medium,
      ]);
      return offerId;
    });
    // Both offers cost 1500 and the live report names no medium, so nothing decides between them
    // and neither is taken.
    expect((await buy({ sourceHash: 'fansly:toast' })).ppvAttribution).toBeNull();
    const match = { offerId: offers[1], confidence: 'exact', reason: 'media' };
    // `verified('1:5')` carries `media-1:5`, the medium of the second offer. Price and medium both
    // agree, which makes the match exact. The repetition after it answers null, since nothing new
    // is attributed.
    expect((await verified('1:5')).ppvAttribution).toEqual(match);
    expect((await verified('1:5')).ppvAttribution).toBeNull();
  });

  test.each([
    ['', lark],
    [' under an earlier handle', { ...lark, handle: 'larksong', displayName: 'Song' }],
  ])('moves to the better-known buyer%s, with what staff noted', async (_case, known) => {
    // In the second case the fan is on record as `lark7` before the sale, and the message then
    // gives the same number with the handle `larksong`.
    if (known !== lark) await owner.post('/api/fans/identify', { creatorId, ...lark });
    const fan = { platformFanId: 'handle:lark7', handle: '@Lark7' };
    const live = await buy({ sourceHash: 'fansly:a', fan });
    // The note is written before the message is read, so it has to come along if the buyer's
    // record changes.
    await owner.post(`/api/fans/${live.fan.id}/notes`, { body: 'Likes lakes' });
    expect((await verified('1:4', { fan: known })).fan).toMatchObject({
      platform_fan_id: '700100',
      notes: [{ body: 'Likes lakes' }],
    });
    expect(books()).toEqual(sold(1));
    const fans = service.db.all<{ platform_fan_id: string; total_spend_cents: number }>(
      'SELECT platform_fan_id, total_spend_cents FROM fans WHERE creator_id = ?',
      [creatorId],
    );
    // One row is left: the fan known by handle alone is gone, and the spend has not been counted
    // with both.
    expect(fans).toEqual([{ platform_fan_id: '700100', total_spend_cents: 1500 }]);
    // The next live purchase by that handle goes to the fan who is known by now.
    const next = await buy({
      sourceHash: 'fansly:b',
      fan: { platformFanId: 'handle:lark7', handle: 'lark7' },
    });
    expect(next.fan.platform_fan_id).toBe('700100');
  });

  // Each case has a name, its reports and the number of sales they amount to. The reports are
  // functions because the table is built before the service and the creator exist. The times carry
  // the rule: a payment belongs between the sending of the message and the moment it was read as
  // paid. With a message of 11:55 read at 12:00, a payment at 11:00 or at 12:02 is another sale,
  // while one 2000 hours after its message is the same. Without a time on the message, the earlier
  // payment is not ruled out.
  test.each<[string, () => Promise<unknown>[], number]>([
    [
      'two sales of one price, each reported twice',
      () => [
        buy({ sourceHash: 'live:1' }),
        buy({ sourceHash: 'live:2', createdAt: at(minute) }),
        verified('a'),
        verified('b'),
      ],
      2,
    ],
    [
      'a second live one when the message has its own already',
      () => [verified('a'), buy({ sourceHash: 'live:1' }), buy({ sourceHash: 'live:2' })],
      2,
    ],
    [
      'a payment before the message was sent',
      () => [buy({ sourceHash: 'live:1', createdAt: at(-hour) }), verified('a')],
      2,
    ],
    [
      'a payment after the message was known as paid',
      () => [verified('a'), buy({ sourceHash: 'live:1', createdAt: at(2 * minute) })],
      2,
    ],
    [
      'a payment months after the message',
      () => [buy({ sourceHash: 'live:1' }), verified('a', { createdAt: at(-2000 * hour) })],
      1,
    ],
    [
      'the same, message first',
      () => [verified('a', { createdAt: at(-2000 * hour) }), buy({ sourceHash: 'live:1' })],
      1,
    ],
    ['different media', () => [buy({ sourceHash: 'live:1', fanslyMediaId: 'media-b' }), verified('a')], 2],
    [
      'a medium by the id of its file',
      () => [
        buy({ sourceHash: 'live:1', fanslyMediaId: 'file-1' }),
        verified('a', { mediaItems: [{ accountMediaId: 'media-a', mediaId: 'file-1' }] }),
      ],
      1,
    ],
    [
      'a message without media',
      () => [
        buy({ sourceHash: 'live:1', fanslyMediaId: 'media-b' }),
        verified('a', { fanslyMediaId: '', mediaItems: [{ mediaId: 'file-1' }] }),
      ],
      1,
    ],
    [
      'a payment by the name that the notice shows',
      () => [
        buy({ sourceHash: 'live:1', fan: { platformFanId: 'handle:lark song', handle: 'Lark Song' } }),
        verified('a', { fan: { ...lark, displayName: 'Lark Song' } }),
      ],
      1,
    ],
    [
      'a message without a time',
      () => [buy({ sourceHash: 'live:1', createdAt: at(-hour) }), verified('a', { createdAt: '' })],
      1,
    ],
    ['another fan', () => [buy({ sourceHash: 'live:1', fan: { platformFanId: '9' } }), verified('a')], 2],
    ['a tip', () => [buy({ sourceHash: 'live:1', type: 'tip' }), verified('a')], 2],
  ])('%s', async (_name, reports, count) => {
    for (const report of reports()) await report;
    // All four records must agree: a count of 1 is 1500 cents in each sum, a count of 2 is 3000.
    expect(books()).toEqual(sold(count));
  });

  test('is found under the display name of the one buyer with such a purchase', async () => {
    // The notice has only the display name, in another case and without the doubled space, and
    // puts it where a handle would be.
    const song = { platformFanId: '700200', handle: 'song', displayName: 'Åsa  Song' };
    const notice = { platformFanId: 'handle:åsa song', handle: 'åsa song', displayName: 'åsa song' };
    await verified('a', { fan: song });
    // The first pass finds the sale by name and price, the second by the hash that the first has
    // left in the details. Both must answer with the real buyer and an unchanged spend.
    for (const repetition of [1, 2]) {
      const live = await buy({ sourceHash: 'live:1', fan: notice });
      expect({ repetition, ...live }).toMatchObject({
        inserted: false,
        fan: { ...owned(song), total_spend_cents: 1500 },
      });
    }
    expect(books()).toEqual(sold(1));
    // Another price tells nothing of who it was.
    const other = await buy({ sourceHash: 'live:2', fan: notice, amountCents: 100 });
    // No sale of 100 cents is booked to be the other report of this one, so it stays with the fan
    // made up from the notice.
    expect(other.fan.platform_fan_id).toBe('handle:åsa song');
  });

  test('moves from the offer that was guessed to the one with the medium', async () => {
    const fanId = (await buy({ sourceHash: 'tip', type: 'tip' })).fan.id;
    // Every offer gets a script of its own, so that the counters show which of the two was
    // credited.
    const offer = (medium: string, cents: number) => {
      const scriptId = service.db.run(
        "INSERT INTO scripts (agency_id, title, category, body, price_cents) VALUES (?, 'PPV', 'All', '', ?)",
        [owner.agencyId, cents],
      ).id;
      const id = service.db.run(
        `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, price_cents, status, sent_at)
         VALUES (?, ?, ?, ?, 'PPV', ?, 'sent', ?)`,
        [owner.agencyId, creatorId, fanId, scriptId, cents, at(-hour)],
      ).id;
      service.db.run('INSERT INTO ppv_offer_media (offer_id, fansly_media_id) VALUES (?, ?)', [id, medium]);
      return { id, scriptId };
    };
    const guessed = offer('media-x', 1500);
    const bought = offer('media-a', 2000);
    const state = () =>
      [guessed, bought].map(({ id }) =>
        service.db.get(
          `SELECT o.status, s.sale_count AS sales, s.revenue_cents AS cents
           FROM ppv_offers o JOIN scripts s ON s.id = o.script_id WHERE o.id = ?`,
          [id],
        ),
      );
    // The 1500 is what was paid, also for the offer that asked 2000.
    const taken = { status: 'purchased', sales: 1, cents: 1500 };
    const open = { status: 'sent', sales: 0, cents: 0 };
    // Without a medium only the price speaks, and 1500 fits the first offer.
    expect((await buy({ sourceHash: 'live:1' })).ppvAttribution).toMatchObject({ offerId: guessed.id });
    expect(state()).toEqual([taken, open]);
    // The medium outweighs the price: `media-a` belongs to the offer of 2000. As the amounts
    // differ, the match is high and not exact.
    expect((await verified('a')).ppvAttribution).toEqual({
      offerId: bought.id,
      confidence: 'high',
      reason: 'media',
    });
    // The first offer must be open again and its script's counters back at 0, or one sale would
    // count for two scripts.
    expect(state()).toEqual([open, taken]);
  });

  // Reports are compared only at equal amounts, so 1400 and 1500 stay apart and add up to 2900.
  test('another amount is another sale', async () => {
    await buy({ sourceHash: 'live:1', amountCents: 1400 });
    await verified('a');
    expect(books()).toEqual(sold(2, 2900));
  });
});

// SQLite by itself folds the case of ASCII letters only, so a comparison left to it would keep
// `Åsa` and `åsa` apart.
test('a handle beyond A to Z is one fan however it is written', async () => {
  await buy({ sourceHash: '1', fan: { platformFanId: '700300', handle: '@Åsa' } });
  const { fan } = await buy({ sourceHash: '2', fan: { platformFanId: 'handle:åsa', handle: 'åsa' } });
  expect(fan).toMatchObject({ platform_fan_id: '700300', total_spend_cents: 3000 });
  const context = await owner.get(
    `/api/fan-context?creatorId=${creatorId}&handle=${encodeURIComponent('ÅSA')}`,
  );
  expect(context.body).toMatchObject({ matched: true, fan: { platformFanId: '700300' } });
});

// The hash comes from the text of the notice and may well be the same for two creators. It marks a
// repetition only within one of them.
test('one notice text from two creators is two sales', async () => {
  const first = creatorId;
  const notice = { sourceHash: 'fansly:text', type: 'tip' };
  await buy(notice);
  creatorId = service.creator(owner.agencyId);
  for (const inserted of [true, false]) expect(await buy(notice)).toMatchObject({ inserted });
  expect(books()).toEqual(sold(1));
  creatorId = first;
  expect(await buy(notice)).toMatchObject({ inserted: false });
  expect(books()).toEqual(sold(1));
});

test('a sale that its toast told of goes by Fansly’s number from then on, with its medium', async () => {
  const toast = 'fansly-toast:1:2026-03-10T12:00';
  await buy({ sourceHash: toast });
  const fanId = service.db.value<number>('SELECT id FROM fans WHERE creator_id = ?', [creatorId])!;
  const offerId = service.db.run(
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, sent_at)
     VALUES (?, ?, ?, 'PPV', 2000, 'sent', ?)`,
    [owner.agencyId, creatorId, fanId, at(-hour)],
  ).id;
  service.db.run('INSERT INTO ppv_offer_media (offer_id, fansly_media_id) VALUES (?, ?)', [offerId, 'm7']);
  const numbered = { sourceHash: 'fansly:700000000000000001', toastHash: toast, fanslyMediaId: 'm7' };
  const named = await buy(numbered);
  // The event was booked already, but the toast named no medium; the media sale and the offer come
  // only with the number. The offer asks 2000 for a sale of 1500, so it is the medium that finds
  // it.
  expect(named).toMatchObject({ inserted: false, mediaSaleInserted: true, ppvAttribution: { offerId } });
  expect((await buy(numbered)).mediaSaleInserted).toBe(false);
  expect(books()).toEqual(sold(1));
  // The tables are tied together by this hash. One that kept the old hash would be missed when the
  // sale is next moved or verified.
  for (const table of ['events', 'revenue_events', 'media_sales']) {
    const hashes = service.db.all(`SELECT source_hash FROM ${table} WHERE creator_id = ?`, [creatorId]);
    expect({ table, hashes }).toEqual({ table, hashes: [{ source_hash: numbered.sourceHash }] });
  }
  // The message of the same sale may have been read before its number came.
  await verified('7', { fanslyMediaId: 'm7', mediaItems: [] });
  // Bookings are made again, in their order, on books that another machine has saved.
  for (const again of [{ sourceHash: toast, toastHash: toast }, numbered]) {
    // By now the event has the message's hash, so both earlier ones must be found in the details
    // of the ledger.
    expect(await buy(again)).toMatchObject({ inserted: false });
  }
  expect(books()).toEqual(sold(1));
});

// `mayBeOld` makes a report give way to an equal sale under another hash. The first finds none and
// is booked, the second finds the first. Without the flag an equal tip is a new sale, and with it
// so is one of another amount: 1500 + 1500 + 700 = 3700.
test('a toast that was drawn again is an old sale only when an equal one is booked', async () => {
  const tip = { type: 'tip', mayBeOld: true };
  for (const inserted of [true, false]) {
    expect(await buy({ ...tip, sourceHash: `toast:${inserted}` })).toMatchObject({ inserted });
  }
  expect(await buy({ ...tip, sourceHash: 'next', mayBeOld: false })).toMatchObject({ inserted: true });
  expect(await buy({ ...tip, sourceHash: 'other', amountCents: 700 })).toMatchObject({ inserted: true });
  expect(books()).toEqual(sold(3, 3700));
});

// The first two reports are half a second apart, yet their hashes name different minutes, so equal
// hashes alone would not join them. The third comes some 20 seconds later and must count.
test('a toast that two machines see on either side of a full minute is one sale, and a later one another', async () => {
  const tip = (time: string, minute: string) =>
    buy({
      type: 'tip',
      createdAt: `2026-03-10T12:${time}Z`,
      sourceHash: `fansly-toast:1a:2026-03-10T12:${minute}`,
    });
  expect(await tip('00:59.700', '00')).toMatchObject({ inserted: true });
  expect(await tip('01:00.200', '01')).toMatchObject({ inserted: false });
  expect(await tip('01:20.000', '01:2')).toMatchObject({ inserted: true });
});

test('a sale whose stored details are damaged hinders no later one', async () => {
  await buy({ sourceHash: 'old' });
  // The text breaks off inside a string. SQLite's JSON functions raise an error on such text, and
  // one old row could then stop every later booking that looks through the details.
  service.db.run(`UPDATE revenue_events SET raw_payload = '{"cut' WHERE creator_id = ?`, [creatorId]);
  const sourceHash = 'fansly-toast:2:2026-03-10T12:00';
  expect(await buy({ sourceHash, amountCents: 700 })).toMatchObject({ inserted: true });
});

test('what was read for another workspace is refused, whatever the creator’s id', async () => {
  const namespace = service.db.value<string>('SELECT session_namespace FROM agencies WHERE id = ?', [
    owner.agencyId,
  ])!;
  // It calls `fetch` itself to set the session header. The creator's id is the same in both
  // reports and only the namespace differs, so the refusal cannot be due to the id.
  const report = async (session: string) => {
    const response = await fetch(`${service.baseUrl}/api/internal/purchase`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        'x-internal-token': internalToken,
        [SESSION_HEADER]: session,
      },
      body: JSON.stringify({ creatorId, type: 'tip', amountCents: 7700, fan: lark, sourceHash: session }),
    });
    return response.status;
  };
  expect(await report(creatorPartitionName('another', creatorId))).toBe(404);
  expect(books()).toEqual(sold(0));
  expect(await report(creatorPartitionName(namespace, creatorId))).toBe(200);
  expect(books()).toEqual(sold(1, 7700));
});

test('an intake that fails leaves nothing behind, so the retry books the money', async () => {
  // The trigger fails the booking at the daily sums. ABORT takes back only the statement that
  // failed, so the rest is undone only if the whole intake is one transaction.
  service.db.exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON daily_stats
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  const failed = await service.shell.post('/api/internal/purchase', {
    creatorId,
    type: 'tip',
    amountCents: 700,
    sourceHash: 'tip:1',
    fan: lark,
  });
  // Dropped before anything is checked, so that a failed expectation does not leave the trigger to
  // the tests that follow.
  service.db.exec('DROP TRIGGER full');
  expect([failed.status, books()]).toEqual([500, sold(0)]);
  // Had the event stayed behind, the same hash would pass for a repetition and the 700 cents would
  // be missing from the other records.
  expect(await buy({ type: 'tip', amountCents: 700, sourceHash: 'tip:1' })).toMatchObject({ inserted: true });
  expect(books()).toEqual(sold(1, 700));
});

// Los Angeles is seven hours behind UTC on this date: 06:30 is 23:30 on the 9th, and 07:30 is
// 00:30 on the 10th. A bare day is meant as it stands; read as midnight UTC it would fall on the
// 8th. Text that is no time goes to the day of the service's clock, the 10th. That makes two sales
// of 1500 on each day.
test('a purchase belongs to the local day on which it was made', async () => {
  await buy({ sourceHash: 'night', createdAt: '2026-03-10T06:30:00+00:00' });
  await buy({ sourceHash: 'morning', createdAt: '2026-03-10 07:30:00' });
  await buy({ sourceHash: 'bare day', createdAt: '2026-03-09' });
  await buy({ sourceHash: 'unreadable', createdAt: 'purchase 5' });
  expect(
    service.db.all('SELECT day, total_cents FROM daily_stats WHERE creator_id = ? ORDER BY day', [creatorId]),
  ).toEqual([
    { day: '2026-03-09', total_cents: 3000 },
    { day: '2026-03-10', total_cents: 3000 },
  ]);
});

// The second purchase names a foreign item and `m1`, and gets the creator's own item through the
// latter. The third and fourth have nothing to fall back on and are booked without an item. The id
// is given under three field names, all of which the intake has to check.
test("a vault id counts only for the creator's own item; a foreign one gives way to the Fansly id", async () => {
  const add = (creator: number, fanslyMediaId: string) =>
    service.db.run(
      "INSERT INTO vault_items (creator_id, title, category, fansly_media_id) VALUES (?, 'x', 'All', ?)",
      [creator, fanslyMediaId],
    ).id;
  const own = add(creatorId, 'm1');
  const foreign = add(service.creator(owner.agencyId), 'm2');
  await buy({ sourceHash: '1', mediaId: own });
  await buy({ sourceHash: '2', mediaId: foreign, fanslyMediaId: 'm1' });
  await buy({ sourceHash: '3', vaultItemId: foreign });
  await buy({ sourceHash: '4', media_id: 123456 });
  expect(
    service.db.all<{ media_id: number }>('SELECT media_id FROM events WHERE creator_id = ? ORDER BY id', [
      creatorId,
    ]),
  ).toEqual([{ media_id: own }, { media_id: own }, { media_id: null }, { media_id: null }]);
});

test('what names no creator, no buyer or no amount is refused, and the window reports nothing at all', async () => {
  const post = (body: object) => service.shell.post('/api/internal/purchase', body);
  const answers = [
    await post({ creatorId: 999_999, amountCents: 5, fan: lark }),
    await post({ creatorId, amountCents: 5, fan: { handle: 'lark7' } }),
    await post({ creatorId, amountCents: 0, fan: lark }),
    await post({ creatorId, amountCents: 12.5, fan: lark }),
    await owner.post('/api/events', { creatorId, amountCents: 5, fan: lark }),
    await owner.post('/api/internal/purchase', { creatorId, amountCents: 5, fan: lark }),
  ];
  // In the order of the calls: an unknown creator, a buyer with a handle but no Fansly number, an
  // amount of zero, a fraction of a cent, and two reports with a member's session, which neither
  // route accepts.
  expect(answers.map(({ status }) => status)).toEqual([404, 400, 400, 400, 403, 401]);
  expect(answers[4]!.body.code).toBe('trusted_ingest_required');
  expect(books()).toEqual(sold(0));
});

/** Every report comes at its own time, and the message is read at any time after the payment. */
test('in every order and with every delay of the reports, each sale counts once', async () => {
  // A fixed seed gives the same sequence in each run, so a round that fails can be repeated. The
  // products stay below 2^53, so the arithmetic is exact.
  let state = 9;
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  for (let round = 0; round < 60; round++) {
    // `beforeEach` runs once for the whole test, so each round needs its own creator to count from
    // zero.
    creatorId = service.creator(owner.agencyId);
    const start = service.clock.millis();
    const count = 1 + (round % 4);
    const reports = Array.from({ length: count }, (_, sale) => {
      // Whole hours within 20 days, so sales of one round can overlap and even share a time.
      const sentAt = start + Math.floor(random() * 20 * 24) * hour;
      const paidAt = sentAt + Math.floor(random() * 20 * 24) * hour;
      // Multiplying two random numbers favours short delays but allows nearly 20 days. Each report
      // draws its own, so the message may be read before the live report arrives, but neither
      // comes before the payment.
      const later = () => paidAt + Math.floor(random() * random() * 20 * 24) * hour;
      const iso = (time: number) => new Date(time).toISOString();
      const medium = `media-${sale}`;
      // Some live reports name the medium, some know the buyer only by the name shown, and many
      // say neither more nor less than those of the other sales in the round.
      const named = {
        ...(random() < 0.3 && { fanslyMediaId: medium }),
        ...(random() < 0.3 && { fan: { platformFanId: 'handle:lark', handle: 'lark' } }),
      };
      return [
        { at: later(), event: { sourceHash: `live:${sale}`, createdAt: iso(paidAt), ...named } },
        {
          at: later(),
          event: {
            sourceHash: `fansly-ppv:${sale}`,
            createdAt: iso(sentAt),
            fanslyMediaId: medium,
            mediaItems: [{ accountMediaId: medium }],
          },
        },
      ];
    }).flat();
    for (const { at, event } of reports.sort((a, b) => a.at - b.at)) {
      // The service must receive each report at its own time, because the moment a message is read
      // limits which payments can belong to it. Sorting has made the steps zero or more, so the
      // clock never goes back.
      service.clock.advance(at - service.clock.millis());
      await buy(event);
      // Repetitions are mixed in at once, while other reports of the round are still to come.
      if (random() < 0.3) await buy(event);
    }
    // The round is on both sides only so that a failure names it.
    expect({ round, ...books() }).toEqual({ round, ...sold(count) });
  }
});
