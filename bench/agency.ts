import { systemClock } from '../server/base/clock.ts';
import { hashToken } from '../server/auth/tokens.ts';
import { openDatabase, type Value, type Writer } from '../server/store/database.ts';
import { prepareDatabase } from '../server/store/prepare.ts';

export const sessionToken = 'benchmark-session';
export const agencyId = 1;

export interface AgencySize {
  creators: number;
  fans: number;
  messages: number;
  revenueEvents: number;
}

/** The busiest agency we expect, and one a hundredth of its size with as many creators. */
export const bigAgency: AgencySize = {
  creators: 50,
  fans: 100_000,
  messages: 1_000_000,
  revenueEvents: 500_000,
};
export const smallAgency: AgencySize = { creators: 50, fans: 1000, messages: 10_000, revenueEvents: 5000 };

/** Most fans spend little, one in fifty is a whale. */
const spendOf = (fan: number) => Math.floor(100_000 * (((fan * 7919) % 100_000) / 100_000) ** 30);

/** Fills a database file with an agency whose owner is signed in with `sessionToken`. The rows are the same in every run. */
export function createAgency(path: string, size: AgencySize): void {
  const db = openDatabase(path);
  const log = { info() {}, warn() {}, error() {} };
  prepareDatabase(db, { clock: systemClock, log, skipLegacyImport: true });
  const now = Date.now();
  // Ten months back, newest last, so that ids and times rise together as they do in life.
  const at = (index: number, of: number) =>
    new Date(now - ((of - index) / of) * 300 * 86_400_000).toISOString();

  db.transaction(() => {
    db.run(
      "INSERT INTO agencies (id, name, slug, session_namespace) VALUES (?, 'Benchmark', 'benchmark', 'bench')",
      [agencyId],
    );
    db.run(
      "INSERT INTO users (id, email, password_hash, display_name) VALUES (1, 'owner@example.com', '', 'Owner')",
    );
    db.run("INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, 1, 'owner')", [agencyId]);
    db.run(
      'INSERT INTO user_sessions (user_id, agency_id, token_hash, expires_at, last_seen_at) VALUES (1, ?, ?, ?, ?)',
      [
        agencyId,
        hashToken(sessionToken),
        new Date(now + 30 * 86_400_000).toISOString(),
        new Date(now).toISOString(),
      ],
    );
    for (let id = 1; id <= size.creators; id++) {
      db.run(
        `INSERT INTO creators (id, agency_id, platform_creator_id, handle, display_name, connection_status)
         VALUES (?, ?, ?, ?, ?, 'connected')`,
        [id, agencyId, `handle:creator${id}`, `@creator${id}`, `Creator ${id}`],
      );
      for (let day = 0; day < 300; day++) {
        db.run(
          'INSERT INTO daily_stats (creator_id, day, total_cents, tip_cents, media_cents) VALUES (?, ?, ?, ?, ?)',
          [id, at(day, 300).slice(0, 10), 10_000 + day + id, 4000 + id, 6000 + day],
        );
      }
    }
    for (let id = 1; id <= size.fans; id++) {
      db.run(
        `INSERT INTO fans (id, creator_id, platform_fan_id, handle, display_name, total_spend_cents, last_message_at, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [
          id,
          (id % size.creators) + 1,
          `${200_000_000 + id}`,
          `@fan${id}`,
          `Fan ${id}`,
          spendOf(id),
          at(id, size.fans),
          at(id, size.fans),
          at(id, size.fans),
        ],
      );
    }
    for (let index = 1; index <= size.messages; index++) {
      const fan = ((index * 7919) % size.fans) + 1;
      db.run(
        'INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash) VALUES (?, ?, ?, ?, ?, ?)',
        [
          (fan % size.creators) + 1,
          fan,
          index % 3 ? 'inbound' : 'outbound',
          `Message ${index}: how was your day? I was thinking about what you said.`,
          at(index, size.messages),
          `fansly-message:${fan}:${index}`,
        ],
      );
    }
    for (let index = 1; index <= size.revenueEvents; index++) {
      const fan = ((index * 104_729) % size.fans) + 1;
      const creator = (fan % size.creators) + 1;
      const values = [creator, fan, (index * 37) % 5000, `revenue:${index}`, at(index, size.revenueEvents)];
      const isSale = index % 5 === 0;
      db.run(
        "INSERT INTO revenue_events (creator_id, fan_id, event_type, amount_cents, source_hash, created_at, raw_payload) VALUES (?, ?, 'media', ?, ?, ?, ?)",
        [...values, isSale ? purchaseDetail(index) : null],
      );
      if (isSale) {
        db.run(
          "INSERT INTO events (creator_id, fan_id, type, amount_cents, source_hash, created_at) VALUES (?, ?, 'purchase', ?, ?, ?)",
          values,
        );
        addSale(db, index, values);
      }
    }
  });
  db.close();
}

/** What a purchase's message told of it: one of 400 bundles, with one of three texts. */
const purchaseDetail = (index: number) =>
  JSON.stringify({
    ppvCaption: `Text ${index % 3} for bundle ${(index / 5) % 400} ✨`,
    mediaItemCount: 2,
    mediaItems: ['a', 'b'].map((part) => ({
      accountMediaId: `${index}${part}`,
      mediaId: `${(index / 5) % 400}${part}`,
      title: `bundle-${(index / 5) % 400}-${part}.mp4`,
      kind: 'video',
    })),
  });

/** A media sale, and the offer that it came from or one that nobody bought. */
function addSale(db: Writer, index: number, [creator, fan, amount, hash, at]: Value[]): void {
  db.run(
    'INSERT INTO media_sales (creator_id, fan_id, fansly_media_id, amount_cents, source_hash, sold_at) VALUES (?, ?, ?, ?, ?, ?)',
    [creator!, fan!, String(index), amount!, hash!, at!],
  );
  const isBought = index % 15 === 0;
  const offer = db.run(
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, script_body, price_cents, status,
       purchase_amount_cents, sent_at, purchased_at)
     VALUES (?, ?, ?, ?, 'Want to see what I made for you?', ?, ?, ?, ?, ?)`,
    [
      agencyId,
      creator!,
      fan!,
      `Script ${(index / 5) % 400}`,
      1000 + 500 * ((index / 5) % 12),
      isBought ? 'purchased' : 'sent',
      isBought ? amount! : 0,
      at!,
      isBought ? at! : null,
    ],
  );
  for (const part of ['a', 'b']) {
    db.run('INSERT INTO ppv_offer_media (offer_id, media_title) VALUES (?, ?)', [
      offer.id,
      `bundle-${(index / 5) % 400}-${part}.mp4`,
    ]);
  }
}
