/*
 * Sets up, in an open store, a database as it looked before agencies owned creators and creators
 * owned fans, so that an upgrade has something real to work on. The layout has to be created
 * before it is filled, since the second step inserts into the tables of the first. Ids are written
 * out wherever another row or an expectation refers to them, and parents are inserted before the
 * rows that name them. The upgrade tests run both steps on a new database, sometimes damage the
 * result, and then start the store on it, so a changed row here changes what they expect.
 */
import type { Store } from '../database.ts';

/** The oldest layout that we know: one global set of records, before there were agencies and creators' own fans. */
export function createGlobalLayout(db: Store): void {
  // Fans, events, messages and vault items have no creator_id, and creators, tags and scripts no
  // agency_id, so an upgrade has to find an owner for them. Keys are missing as well: nothing
  // stops two fans with one platform_fan_id, two events with one source_hash or two daily_stats
  // rows for one day. Tag names are unique, but SQLite compares them by case, so 'VIP' and 'vip'
  // both fit. An offer's sent_at is NOT NULL here, which forces a date even on offers that are
  // only prepared. AUTOINCREMENT makes SQLite remember the highest id a table ever gave out, even
  // after that row is deleted.
  db.exec(`
    CREATE TABLE agencies (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL, slug TEXT NOT NULL UNIQUE,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP, updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE creators (id INTEGER PRIMARY KEY AUTOINCREMENT, platform TEXT, platform_creator_id TEXT, handle TEXT,
      display_name TEXT, avatar_url TEXT, profile_url TEXT, status TEXT, created_at TEXT, updated_at TEXT);
    CREATE TABLE tags (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE, color TEXT);
    CREATE TABLE scripts (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, category TEXT NOT NULL,
      body TEXT NOT NULL, price_cents INTEGER NOT NULL DEFAULT 0, use_count INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE fans (id INTEGER PRIMARY KEY AUTOINCREMENT, platform TEXT, platform_fan_id TEXT, handle TEXT,
      display_name TEXT, avatar_url TEXT, profile_url TEXT, bio TEXT, status TEXT, total_spend_cents INTEGER,
      last_seen_at TEXT, last_message_at TEXT, created_at TEXT, updated_at TEXT);
    CREATE TABLE fan_aliases (id INTEGER PRIMARY KEY AUTOINCREMENT,
      fan_id INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE, handle TEXT NOT NULL,
      seen_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP, UNIQUE(fan_id, handle));
    CREATE TABLE fan_tags (fan_id INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE,
      tag_id INTEGER NOT NULL REFERENCES tags(id) ON DELETE CASCADE, PRIMARY KEY(fan_id, tag_id));
    CREATE TABLE notes (id INTEGER PRIMARY KEY AUTOINCREMENT,
      fan_id INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE, body TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE vault_items (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, category TEXT NOT NULL,
      local_path TEXT, fansly_media_id TEXT, price_cents INTEGER NOT NULL DEFAULT 0, tags TEXT NOT NULL DEFAULT '',
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE events (id INTEGER PRIMARY KEY AUTOINCREMENT, fan_id INTEGER REFERENCES fans(id) ON DELETE SET NULL,
      platform TEXT, type TEXT NOT NULL, amount_cents INTEGER NOT NULL DEFAULT 0, currency TEXT,
      media_id INTEGER REFERENCES vault_items(id) ON DELETE SET NULL, source_hash TEXT, raw_text TEXT,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE messages (id INTEGER PRIMARY KEY AUTOINCREMENT, fan_id INTEGER REFERENCES fans(id) ON DELETE CASCADE,
      direction TEXT NOT NULL, body TEXT NOT NULL, created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP, source_hash TEXT);
    CREATE TABLE daily_stats (id INTEGER PRIMARY KEY AUTOINCREMENT,
      creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE, day TEXT NOT NULL,
      total_cents INTEGER NOT NULL DEFAULT 0, updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE revenue_events (id INTEGER PRIMARY KEY AUTOINCREMENT,
      creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE,
      fan_id INTEGER REFERENCES fans(id) ON DELETE SET NULL, amount_cents INTEGER NOT NULL DEFAULT 0,
      source_hash TEXT NOT NULL UNIQUE, created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE ppv_offers (id INTEGER PRIMARY KEY AUTOINCREMENT,
      agency_id INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE,
      creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE,
      fan_id INTEGER REFERENCES fans(id) ON DELETE SET NULL,
      script_id INTEGER REFERENCES scripts(id) ON DELETE SET NULL, script_title TEXT NOT NULL,
      script_body TEXT NOT NULL DEFAULT '', price_cents INTEGER NOT NULL DEFAULT 0,
      currency TEXT NOT NULL DEFAULT 'USD', status TEXT NOT NULL DEFAULT 'prepared',
      delivery_source TEXT NOT NULL DEFAULT 'composer', attribution_confidence TEXT,
      purchase_event_id INTEGER REFERENCES events(id) ON DELETE SET NULL,
      purchase_amount_cents INTEGER NOT NULL DEFAULT 0, sent_at  TEXT
      NOT NULL DEFAULT CURRENT_TIMESTAMP, purchased_at TEXT, created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    CREATE TABLE ppv_offer_media (id INTEGER PRIMARY KEY AUTOINCREMENT,
      offer_id INTEGER NOT NULL REFERENCES ppv_offers(id) ON DELETE CASCADE, vault_item_id INTEGER,
      fansly_media_id TEXT, media_title TEXT NOT NULL DEFAULT '', role TEXT NOT NULL DEFAULT 'paid',
      position INTEGER NOT NULL DEFAULT 0);
    CREATE TABLE ai_agent_drafts (id INTEGER PRIMARY KEY AUTOINCREMENT,
      agency_id INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE,
      creator_id INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE,
      fan_id INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE, body TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending', source_message_id INTEGER REFERENCES messages(id) ON DELETE SET NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP, updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP)`);
}

/** Its records, with rows that the current keys refuse. */
export function fillGlobalLayout(db: Store): void {
  // Most groups hold a conflict. Creators 1 and 2 share a platform id and 3 has none; the same
  // goes for fans 5 and 6, and fan 8. Alias 'sky' exists for both twins, so moving fan 6's aliases
  // to fan 5 collides once and adds only 'cloud'. Offer 2 names event 2, which repeats event 1's
  // hash, so its reference has to move. Events 3 and 4 look alike but have no hash and must both
  // survive. Drafts 1 to 3 answer the same message. Fan 90 is inserted and deleted only to push
  // the table's id counter to 90.
  db.exec(`
    INSERT INTO creators (id, platform, platform_creator_id, handle, status, avatar_url) VALUES
      (1, 'fansly', 'handle:mia', 'mia', NULL, 'https://example.org/mia.png'),
      (2, 'fansly', 'handle:mia', 'mia again', 'active', NULL),
      (3, 'fansly', NULL, 'nobody', 'active', NULL),
      (4, NULL, 'handle:zoe', 'zoe', 'inactive', NULL);
    INSERT INTO tags (id, name, color) VALUES (1, 'VIP', '#111111'), (2, 'vip', '#222222'), (3, 'Unused', NULL);
    INSERT INTO scripts (title, category, body) VALUES ('Mine', 'All',
      'If you want me to make this more personal for you, send a tip and tell me exactly what mood you want.');
    INSERT INTO fans (id, platform, platform_fan_id, handle, total_spend_cents, created_at) VALUES
      (5, 'fansly', '1001', 'sky', 700, '2024-01-01 10:00:00'), (6, 'fansly', '1001', 'sky twice', NULL, NULL),
      (7, 'fansly', '1002', 'rain', 0, NULL), (8, 'fansly', NULL, 'unknown', 0, NULL), (90, 'fansly', '1003', 'gone', 0, NULL);
    DELETE FROM fans WHERE id = 90;
    INSERT INTO fan_aliases (fan_id, handle) VALUES (5, 'sky'), (6, 'sky'), (6, 'cloud');
    INSERT INTO fan_tags VALUES (5, 1), (7, 2);
    INSERT INTO notes (id, fan_id, body, created_at) VALUES (1, 6, 'likes blue', '2024-02-02 08:00:00');
    INSERT INTO vault_items (id, title, category, fansly_media_id) VALUES (1, 'Set', 'Posts', 'm1');
    INSERT INTO events (id, fan_id, platform, type, amount_cents, media_id, source_hash) VALUES
      (1, 5, 'fansly', 'purchase', 700, 1, 'a'), (2, 5, 'fansly', 'purchase', 700, 1, 'a'),
      (3, 7, 'fansly', 'tip', 100, NULL, NULL), (4, 7, 'fansly', 'tip', 100, NULL, NULL);
    INSERT INTO messages (id, fan_id, direction, body, source_hash) VALUES
      (1, 5, 'inbound', 'hi', 'h1'), (2, 5, 'inbound', 'hi', 'h1'), (3, 6, 'inbound', 'hello', NULL);
    INSERT INTO daily_stats (creator_id, day, total_cents) VALUES
      (1, '2024-03-02', 500), (1, '2024-03-02', 900), (1, '2024-03-01', 4000), (4, '2024-03-01', 70);
    INSERT INTO revenue_events (creator_id, fan_id, amount_cents, source_hash) VALUES (1, 5, 700, 'a');
    INSERT INTO agencies (id, name, slug) VALUES (1, 'Studio', 'local-agency');
    INSERT INTO ppv_offers (id, agency_id, creator_id, fan_id, script_title, status, purchase_event_id, sent_at) VALUES
      (1, 1, 1, 5, 'Set', 'prepared', NULL, '2024-03-01'), (2, 1, 1, 5, 'Set', 'purchased', 2, '2024-03-02');
    INSERT INTO ppv_offer_media (offer_id, vault_item_id, fansly_media_id) VALUES (1, 1, 'm1'), (2, 1, 'm1');
    INSERT INTO ai_agent_drafts (id, agency_id, creator_id, fan_id, body, source_message_id) VALUES
      (1, 1, 1, 5, 'old', 1), (2, 1, 1, 5, 'older', 1), (3, 1, 1, 5, 'newest', 1), (4, 1, 1, 5, 'free', NULL)`);
}
