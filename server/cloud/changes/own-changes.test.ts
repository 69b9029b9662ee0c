/*
 * Sets two devices with one workspace against each other and checks which rows are left after one
 * loads the other's copy with its own changes on top. `here` has pulled once before each test and
 * so notes its changes; `there` has no cloud revision and notes none until it pulls itself. A pull
 * exports the other device's rows, reads them back like a saved copy and hands them to `renew`,
 * with no cloud in between. The tests change both sides with plain SQL, pull and compare rows.
 * Tests that reopen a database keep it in a file.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { bookings, createStoredReports, settlements } from '../../crm/routes.ts';
import { eventBooking } from '../../crm/sales/events.ts';
import { type Store, openDatabase } from '../../store/database.ts';
import { prepareDatabase } from '../../store/prepare.ts';
import { desktopStateRows } from '../copy/export.ts';
import { createHydrateDesktopState } from '../copy/hydrate.ts';
import { readEnvelope } from '../copy/reader.ts';
import { createOwnChanges } from './own-changes.ts';

/**
 * The SQL in the tests writes this id out as 3, so both have to change together.
 */
const agencyId = 3;
const warnings: string[] = [];
/**
 * Only warnings are kept. Errors go nowhere, also the one that `createOwnChanges` logs when it
 * can't finish at the start, so a test has to look at the rows to notice that.
 */
const log = { info() {}, warn: (text: string) => void warnings.push(text), error() {} };

/** One of the agency's devices, without its service. */
function createDevice(path = ':memory:') {
  const db = openDatabase(path);
  prepareDatabase(db, { clock: fakeClock(), log, skipLegacyImport: true });
  // A file that is opened a second time has the agency already, hence OR IGNORE.
  db.run("INSERT OR IGNORE INTO agencies (id, name, slug) VALUES (?, 'A', 'a')", [agencyId]);
  // This does work at once: it makes changes again that an earlier process left in the database,
  // and compares the sessions for signs of an older build. Creating a device on an existing file
  // is therefore the restart that some tests are about. It reads tables such as `cloud_revisions`,
  // so the database has to be prepared before.
  const own = createOwnChanges({
    db,
    log,
    bookings,
    settlements,
    storedReports: createStoredReports(db),
    marks: { run: 'this' },
  });
  const hydrate = createHydrateDesktopState(db);
  return {
    db,
    own,
    // Loads the other device's rows as if they had come from the cloud. `onSwapped` runs at the
    // one moment that matters for crashes: the copy is in place and the own changes wait in
    // `own_changes_left`, but `renew` hasn't made them again yet.
    async pull(other: { db: Store }, onSwapped = () => {}) {
      const copy = new Blob(['{"revision":1,"state":', await desktopStateRows(other.db, agencyId), '}']);
      const { state } = await readEnvelope(copy.stream());
      await hydrate(agencyId, state!, ({ name, swapIn }) => {
        // `renew` calls this in place of the real `swapIn`. What `onSwapped` throws leaves `renew`
        // before its last `finish`, but after the swap is done.
        const swap = (then?: () => void) => {
          swapIn(then);
          onSwapped();
        };
        own.renew(agencyId, 1, { name, swapIn: swap });
      });
    },
  };
}

let here: ReturnType<typeof createDevice>;
let there: ReturnType<typeof createDevice>;
beforeEach(async () => {
  // The log holds on to this very array, so it is emptied in place and not replaced.
  warnings.length = 0;
  [here, there] = [createDevice(), createDevice()];
  // Both devices start from these rows. Script 1, fan 1 and tag 8 are there for the tests to
  // change on either side; tag 9 is on no fan yet.
  there.db.exec(`
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 3, 'handle:one');
    INSERT INTO fans (id, creator_id, platform_fan_id) VALUES (1, 1, '700');
    INSERT INTO notes (id, fan_id, body) VALUES (1, 1, 'Note');
    INSERT INTO tags (id, agency_id, name) VALUES (8, 3, 'Old'), (9, 3, 'New');
    INSERT INTO fan_tags (fan_id, tag_id) VALUES (1, 8);
    INSERT INTO scripts (id, agency_id, title, category, body) VALUES (1, 3, 'Title', 'All', 'Body');`);
  // From here on `here` is followed: `renew` has set `is_followed` to 1 and switched the notes on
  // again. Without this pull the tests would have no own changes to put on top.
  await here.pull(there);
});

// Each case gives the SQL run here, the SQL run there, a query and the rows that it has to find on
// both devices. `here` pulls, so it counts as the later save: with title 'Here' against 'There',
// 'Here' stays. Where both made the same thing under different ids, the id in the loaded copy wins
// and references move to it. Fan '800' is 920000000 here and 930000000 there; afterwards both
// notes hang on 930000000, which has the handle from here and the display name from there.
test.each<[name: string, here: string, there: string, question: string, answer: unknown[]]>([
  [
    'two fields of one row',
    "UPDATE scripts SET title = 'Here'",
    "UPDATE scripts SET body = 'There'",
    'SELECT title, body FROM scripts',
    [{ title: 'Here', body: 'There' }],
  ],
  [
    'one field: the later save wins',
    "UPDATE scripts SET title = 'Here'",
    "UPDATE scripts SET title = 'There'",
    'SELECT title FROM scripts',
    [{ title: 'Here' }],
  ],
  [
    'one message of the agent’s that both have found, and another one in the same words',
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, script_body, status,
       delivery_source, sent_at)
     VALUES (3, 1, 1, 1, '', 'for you?', 'sent', 'ondi', '2026-03-10T12:00:00.000Z'),
       (3, 1, 1, NULL, '', 'for you?', 'sent', 'ondi', '2026-03-10T12:05:00.000Z')`,
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, script_body, status,
       delivery_source, sent_at)
     VALUES (3, 1, 1, 1, '', 'for you?', 'sent', 'ondi', '2026-03-10T12:00:20.000Z')`,
    'SELECT script_id FROM ppv_offers ORDER BY script_id',
    [{ script_id: null }, { script_id: 1 }],
  ],
  [
    'a row deleted here, edited and used there',
    'DELETE FROM scripts',
    `UPDATE scripts SET title = 'There';
     INSERT INTO ppv_offers (agency_id, creator_id, script_id, script_title) VALUES (3, 1, 1, 'Offer')`,
    'SELECT script_id, (SELECT COUNT(*) FROM scripts) AS scripts FROM ppv_offers',
    [{ script_id: null, scripts: 0 }],
  ],
  [
    'a row deleted there, edited and used here',
    `UPDATE scripts SET title = 'Here';
     INSERT INTO ppv_offers (agency_id, creator_id, script_id, script_title) VALUES (3, 1, 1, 'Offer')`,
    'DELETE FROM scripts',
    'SELECT script_id, (SELECT COUNT(*) FROM scripts) AS scripts FROM ppv_offers',
    [{ script_id: null, scripts: 0 }],
  ],
  [
    'one fan met on both',
    `INSERT INTO fans (id, creator_id, platform_fan_id, handle) VALUES (920000000, 1, '800', 'sam');
     INSERT INTO notes (fan_id, body) VALUES (920000000, 'Here')`,
    `INSERT INTO fans (id, creator_id, platform_fan_id, display_name) VALUES (930000000, 1, '800', 'Sam');
     INSERT INTO notes (fan_id, body) VALUES (930000000, 'There')`,
    `SELECT f.id, handle, display_name, body FROM fans f JOIN notes n ON n.fan_id = f.id
     WHERE platform_fan_id = '800' ORDER BY body`,
    ['Here', 'There'].map((body) => ({ id: 930000000, handle: 'sam', display_name: 'Sam', body })),
  ],
  [
    'one tag made on both, in other capitals',
    `INSERT INTO tags (id, agency_id, name) VALUES (920000000, 3, 'vip');
     INSERT INTO fan_tags (fan_id, tag_id) VALUES (1, 920000000)`,
    `INSERT INTO tags (id, agency_id, name) VALUES (910000000, 3, 'VIP')`,
    `SELECT name, COUNT(fan_id) AS fans FROM tags LEFT JOIN fan_tags ON tag_id = id
     WHERE name LIKE 'vip' GROUP BY id`,
    [{ name: 'VIP', fans: 1 }],
  ],
  [
    'a fan deleted here as there was nothing to them, written about there',
    'DELETE FROM fans',
    "INSERT INTO notes (fan_id, body) VALUES (1, 'There')",
    "SELECT platform_fan_id, body FROM fans f JOIN notes n ON n.fan_id = f.id WHERE body <> 'Note'",
    [{ platform_fan_id: '700', body: 'There' }],
  ],
  [
    'a fan deleted there as there was nothing to them, written about here',
    "INSERT INTO notes (fan_id, body) VALUES (1, 'Here')",
    'DELETE FROM fans',
    "SELECT platform_fan_id, body FROM fans f JOIN notes n ON n.fan_id = f.id WHERE body <> 'Note'",
    [{ platform_fan_id: '700', body: 'Here' }],
  ],
  [
    'a fan deleted there and met again, written about here',
    "INSERT INTO notes (fan_id, body) VALUES (1, 'Here')",
    "DELETE FROM fans; INSERT INTO fans (id, creator_id, platform_fan_id) VALUES (930000000, 1, '700')",
    'SELECT f.id, body FROM fans f JOIN notes n ON n.fan_id = f.id',
    [{ id: 930000000, body: 'Here' }],
  ],
  [
    'a row without an id in the place of a deleted one',
    'DELETE FROM fan_tags; INSERT INTO fan_tags (fan_id, tag_id) VALUES (1, 9)',
    "UPDATE notes SET body = 'There'",
    'SELECT tag_id FROM fan_tags',
    [{ tag_id: 9 }],
  ],
  [
    'one medium read on both, and a script with it here',
    `INSERT INTO vault_items (id, creator_id, title, category, fansly_media_id) VALUES (920000000, 1, 'M', 'All', 'm');
     UPDATE scripts SET vault_item_id = 920000000`,
    "INSERT INTO vault_items (id, creator_id, title, category, fansly_media_id) VALUES (930000000, 1, 'M', 'All', 'm')",
    'SELECT v.id, vault_item_id FROM vault_items v, scripts',
    [{ id: 930000000, vault_item_id: 930000000 }],
  ],
  [
    'one medium read on both, in a shared script made here',
    `INSERT INTO vault_items (id, creator_id, title, category, fansly_media_id) VALUES (920000000, 1, 'M', 'All', 'm');
     UPDATE scripts SET vault_item_id = 920000000,
       media_json = '[{"vault_item_id":920000000,"fansly_media_id":"m","role":"paid"}]'`,
    "INSERT INTO vault_items (id, creator_id, title, category, fansly_media_id) VALUES (930000000, 1, 'M', 'All', 'm')",
    `SELECT vault_item_id, media_json ->> '$[0].vault_item_id' AS listed FROM scripts`,
    [{ vault_item_id: 930000000, listed: 930000000 }],
  ],
  [
    'settings made on both for the first time',
    "INSERT INTO ai_agent_settings (agency_id, creator_id, tone) VALUES (3, 1, 'cold')",
    "INSERT INTO ai_agent_settings (agency_id, creator_id, mode) VALUES (3, 1, 'auto')",
    'SELECT tone, mode FROM ai_agent_settings',
    [{ tone: 'cold', mode: 'auto' }],
  ],
  [
    'a draft that replaces another here',
    `INSERT INTO messages (id, creator_id, fan_id, direction, body) VALUES (920000000, 1, 1, 'inbound', 'Hi');
     INSERT INTO ai_agent_drafts (id, agency_id, creator_id, fan_id, body, source_message_id) VALUES (920000000, 3, 1, 1, 'A', 920000000);
     DELETE FROM ai_agent_drafts;
     INSERT INTO ai_agent_drafts (id, agency_id, creator_id, fan_id, body, source_message_id) VALUES (921000000, 3, 1, 1, 'B', 920000000)`,
    "UPDATE notes SET body = 'There'",
    'SELECT d.id, d.body, n.body AS note FROM ai_agent_drafts d, notes n',
    [{ id: 921000000, body: 'B', note: 'There' }],
  ],
])('%s', async (_name, changeHere, changeThere, question, answer) => {
  here.db.exec(changeHere);
  there.db.exec(changeThere);
  // The first round empties `own_changes` and makes the changes again while they are being
  // followed, which notes them anew. The second round starts from those notes, so a row that isn't
  // recognized as the same would show up twice.
  for (let round = 0; round < 2; round++) {
    // Once more on top of the same copy, as after a save whose answer got lost.
    await here.pull(there);
    expect(here.db.all(question)).toEqual(answer);
  }
  // `there` has noted nothing, so it takes over the merged rows as they are. This shows that the
  // result also survives being exported and loaded.
  await there.pull(here);
  expect(there.db.all(question)).toEqual(answer);
  expect(here.db.all('SELECT * FROM pragma_foreign_key_check')).toEqual([]);
  expect(warnings).toEqual([]);
});

// Here the own changes were laid aside before the pull, and `renew` reads them with
// `readKeptChanges` instead of `readChanges`. They then give way more often: with tone 'cold' here
// and 'direct' there, 'direct' stays, while `paused = 1`, which only this side set, is still
// added. A deleted script stays if its price was changed there, but goes if only its use count
// was. `both` is SQL for the state that the two have in common before they part.
test.each<[name: string, both: string, here: string, there: string, question: string, answer: unknown[]]>([
  [
    'a script that stays keeps its offers',
    "INSERT INTO ppv_offers (agency_id, creator_id, script_id, script_title) VALUES (3, 1, 1, 'Offer')",
    'DELETE FROM scripts',
    'UPDATE scripts SET price_cents = 4000',
    'SELECT script_id FROM ppv_offers',
    [{ script_id: 1 }],
  ],
  [
    'a script that was only used goes',
    '',
    'DELETE FROM scripts',
    'UPDATE scripts SET use_count = 1',
    'SELECT id FROM scripts',
    [],
  ],
  [
    'media that were taken out there don’t come back as a free preview',
    `INSERT INTO vault_items (id, creator_id, title, category) VALUES (1, 1, 'M', 'All');
     UPDATE scripts SET vault_item_id = 1, media_json = '[{"vault_item_id":1}]'`,
    `UPDATE scripts SET vault_item_id = NULL, preview_vault_item_id = 1,
       media_json = '[{"vault_item_id":1,"role":"preview"}]'`,
    "UPDATE scripts SET vault_item_id = NULL, media_json = '[]'",
    'SELECT preview_vault_item_id, media_json FROM scripts',
    [{ preview_vault_item_id: null, media_json: '[]' }],
  ],
  [
    'settings made on both for the first time',
    '',
    "INSERT INTO ai_agent_settings (agency_id, creator_id, tone, paused) VALUES (3, 1, 'cold', 1)",
    "INSERT INTO ai_agent_settings (agency_id, creator_id, tone) VALUES (3, 1, 'direct')",
    'SELECT tone, paused FROM ai_agent_settings',
    [{ tone: 'direct', paused: 1 }],
  ],
  [
    'a draft that was sent here is sent, and times go forward',
    "INSERT INTO ai_agent_drafts (agency_id, creator_id, fan_id, body) VALUES (3, 1, 1, 'A')",
    "UPDATE ai_agent_drafts SET status = 'sent'; UPDATE fans SET last_message_at = '2026-03-12'",
    "UPDATE ai_agent_drafts SET status = 'rejected'; UPDATE fans SET last_message_at = '2026-03-11'",
    'SELECT d.status, last_message_at FROM ai_agent_drafts d, fans',
    [{ status: 'sent', last_message_at: '2026-03-12' }],
  ],
])('of work that was left lying: %s', async (_name, both, changeHere, changeThere, question, answer) => {
  there.db.exec(both);
  // This second pull brings what `both` added into the common state. Otherwise it would look like
  // a change made only there.
  await here.pull(there);
  here.db.exec(changeHere);
  // `layAside` marks the agency only if it has changes at that moment, so it has to come after
  // them. The mark lasts until the next `renew`.
  here.own.layAside(agencyId);
  there.db.exec(changeThere);
  await here.pull(there);
  expect(here.db.all(question)).toEqual(answer);
  expect(warnings).toEqual([]);
});

// Some writes are noted without being a reason to upload: times when a fan was last seen, follower
// counts, runtime events and the days that revenue was read for. Writing the value that is there
// already, like 'Note' over 'Note', is no change either.
test.each<[isWorthAnUpload: boolean, change: string]>([
  [false, "UPDATE fans SET last_seen_at = '2026-03-11', updated_at = '2026-03-11'"],
  [false, 'UPDATE creators SET followers_count = 7'],
  [false, "UPDATE notes SET body = 'Note'"],
  [false, 'INSERT INTO ondi_runtime_events (agency_id, creator_id) VALUES (3, 1)'],
  [
    false,
    "INSERT INTO revenue_coverage (creator_id, from_day, until) VALUES (1, '2026-03-01', '2026-03-02')",
  ],
  [true, "UPDATE fans SET handle = 'sam'"],
  [true, "INSERT INTO notes (fan_id, body) VALUES (1, 'New')"],
  [true, 'DELETE FROM fan_tags'],
  [true, "INSERT INTO events (creator_id, type) VALUES (1, 'tip')"],
  [
    true,
    "INSERT INTO workspace_calendar (agency_id, time_zone, named_at) VALUES (3, 'Asia/Manila', '2026-03-11')",
  ],
  [true, "INSERT INTO creator_access (creator_id, email, status) VALUES (1, 'eve@example.com', 'assigned')"],
])('it is %s that this is worth an upload: %s', (isWorthAnUpload, change) => {
  // The pull in `beforeEach` must leave nothing to upload, or the cases that expect `true` would
  // pass without their change.
  expect(here.own.has(agencyId)).toBe(false);
  here.db.exec(change);
  expect(here.own.has(agencyId)).toBe(isWorthAnUpload);
});

test('what both machines have read is worth no second upload, nor is what has come and gone since the last', async () => {
  // The fan is looked up by platform id, as each device gives the row an id of its own.
  const read = `
    INSERT INTO fans (creator_id, platform_fan_id, platform_group_id) VALUES (1, '800', '80000');
    INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
    SELECT 1, id, 'inbound', 'hey', '2026-03-10T12:00:00.000Z', 'fansly-message:80000:900100' FROM fans WHERE platform_fan_id = '800';`;
  // One message that the two devices came to know in different ways: the hashes share only the
  // ending 900101, and the times are a second apart, 12:00:01 there and 12:00:02 here.
  const message = (hash: string, at: string) => `
    INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
    SELECT 1, id, 'outbound', 'heyy', '${at}', '${hash}' FROM fans WHERE platform_fan_id = '800';`;
  there.db.exec(read + message('ondi:5:900101', '2026-03-10T12:00:01.000Z'));
  here.db.exec(read + message('fansly-message:80000:900101', '2026-03-10T12:00:02.000Z'));
  const payload = { type: 'tip', amountCents: 500, sourceHash: 'sale', fan: { platformFanId: '800' } };
  // Both book the same sale, with the same source hash, as two machines do that read it
  // independently.
  for (const { own } of [here, there]) {
    own.book(eventBooking, 1, { payload, agencyId, now: '2026-03-10T12:00:00.000Z' });
  }
  expect(here.own.has(agencyId)).toBe(true);
  await here.pull(there);
  // The two versions have become one row, which keeps the hash of the loaded copy.
  expect(here.db.all("SELECT source_hash FROM messages WHERE direction = 'outbound'")).toEqual([
    { source_hash: 'ondi:5:900101' },
  ]);
  // Only Fansly's time is news.
  expect(here.db.all('SELECT table_name FROM own_changes WHERE NOT is_incidental')).toEqual([
    { table_name: 'messages' },
  ]);
  // This also makes `there` a followed device, which the check below needs: before it, a note that
  // comes and goes wouldn't have been noted anyway.
  await there.pull(here);
  expect(there.own.has(agencyId)).toBe(false);
  const { id } = there.db.run("INSERT INTO notes (fan_id, body) VALUES (1, 'Slip')");
  // Added and deleted since the last copy, the note leaves no difference that would have to be
  // uploaded.
  there.db.run('DELETE FROM notes WHERE id = ?', [id]);
  expect(there.own.has(agencyId)).toBe(false);
  expect(warnings).toEqual([]);
});

test('an id never comes to mean another row', async () => {
  // `renew` moves the ids that a device gives to new rows. `here` has been through that in
  // `beforeEach`; without this pull `there` would go on counting from the shared rows.
  await there.pull(here);
  const add = ({ db }: typeof here, body: string) =>
    db.run('INSERT INTO notes (fan_id, body) VALUES (1, ?)', [body]).id;
  const ids = [add(here, 'Here'), add(there, 'There')];
  await here.pull(there);
  await there.pull(here);
  for (const { db } of [here, there]) {
    expect(ids.map((id) => db.value('SELECT body FROM notes WHERE id = ?', [id]))).toEqual(['Here', 'There']);
  }
  // 2 ** 30 is 1,073,741,824, so ids like the 930000000 used in these tests lie below the limit.
  expect(Math.max(...ids)).toBeLessThan(2 ** 30);
});

test('the order of scripts follows those that both have begun with', async () => {
  const add = ({ db }: typeof here, id: number) =>
    db.run(
      "INSERT INTO scripts (id, agency_id, title, category, body) VALUES (?, 3, 'Welcome', 'All', 'Hi')",
      [id],
    );
  // With `is_followed` at 0, `renew` doesn't read notes but compares the rows with the copy. The
  // order has to be carried over on this way as well.
  here.own.unfollow(agencyId);
  add(here, 920000000);
  add(there, 930000000);
  here.db.exec(
    "INSERT INTO ai_agent_settings (agency_id, creator_id, ppv_sequence) VALUES (3, 1, '[920000000,1]')",
  );
  await here.pull(there);
  // The 'Welcome' scripts 920000000 and 930000000 are taken for one, under the id from there. The
  // list is JSON text that no foreign key covers, so the id inside it has to be replaced
  // separately; script 1 keeps its place.
  expect(here.db.value('SELECT ppv_sequence FROM ai_agent_settings')).toBe('[930000000,1]');
});

test('a crash between the other device’s copy and the own changes loses neither', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'dovra-own-changes-'));
  try {
    const path = join(folder, 'crm.sqlite');
    const first = createDevice(path);
    await first.pull(there);
    first.db.exec("UPDATE scripts SET title = 'Here'; INSERT INTO notes (fan_id, body) VALUES (1, 'Here')");
    there.db.exec("UPDATE scripts SET body = 'There'");
    // Thrown after the swap, this ends the pull just before the own changes are made again, as a
    // process that dies there would.
    const crash = () => {
      throw new Error('crash');
    };
    await expect(first.pull(there, crash)).rejects.toThrow('crash');
    // The copy from there is in place, and the own title is only in `own_changes_left` for now.
    expect(first.db.value('SELECT title FROM scripts')).toBe('Title');
    first.db.close();

    // No pull follows: creating the device alone has to bring the changes back.
    const { db } = createDevice(path);
    // One script joined with two notes gives two rows, each with the title from here and the body
    // from there.
    expect(db.all('SELECT title, s.body, n.body AS note FROM scripts s, notes n')).toEqual([
      { title: 'Here', body: 'There', note: 'Note' },
      { title: 'Here', body: 'There', note: 'Here' },
    ]);
    db.close();
  } finally {
    rmSync(folder, { recursive: true });
  }
});

// `there` has never pulled, so it has no row in `cloud_revisions`. The booking still counts its
// 500 cents; it just isn't kept for doing again.
test('where no cloud has the workspace, nothing is noted', () => {
  there.db.exec("UPDATE scripts SET title = 'Local'; DELETE FROM fan_tags; DELETE FROM notes");
  const payload = { type: 'tip', amountCents: 500, sourceHash: 'sale', fan: { platformFanId: '700' } };
  there.own.book(eventBooking, 1, { payload, agencyId, now: '2026-03-10T12:00:00.000Z' });
  expect(there.db.value('SELECT SUM(amount_cents) FROM events')).toBe(500);
  for (const table of ['own_changes', 'own_bookings', 'own_first_ids', 'own_changes_left']) {
    expect(there.db.all(`SELECT * FROM ${table}`)).toEqual([]);
  }
  expect(there.own.has(agencyId)).toBe(false);
});

test('a disk that is full for a while loses none of the own changes', async () => {
  // 400,000 characters need many new pages, so that the note can't fit into space that happens to
  // be free.
  const body = 'Long'.repeat(100_000);
  here.db.run('INSERT INTO notes (fan_id, body) VALUES (1, ?)', [body]);
  // Limits the database to the pages it has now. It runs after the swap, so what fails is making
  // the changes again, not storing them in `own_changes_left`.
  const fill = () => here.db.pragma(`max_page_count = ${here.db.value('PRAGMA page_count')}`);
  await expect(here.pull(there, fill)).rejects.toThrow('full');
  // The swap has emptied `own_changes`, so `has` must also count what is still left to be made
  // again. Otherwise the note would be taken for saved.
  expect(here.own.has(agencyId)).toBe(true);
  here.db.pragma('max_page_count = 1000000');
  here.own.finish();
  expect(here.db.all('SELECT body FROM notes ORDER BY id')).toEqual([{ body: 'Note' }, { body }]);
  expect(warnings).toEqual([]);
});

test('work in an older build, which notes nothing, comes together as well', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'dovra-own-changes-'));
  try {
    const path = join(folder, 'crm.sqlite');
    const first = createDevice(path);
    first.db
      .exec(`INSERT INTO users (id, email, password_hash, display_name) VALUES (1, 'a@example.com', '', 'A');
      INSERT INTO user_sessions (user_id, agency_id, token_hash, expires_at) VALUES (1, 3, 'a', '2027-01-01')`);
    await first.pull(there);
    first.db.close();
    // Opened again by the same build, the file must not look like one that an older build has
    // used: the triggers have kept `noted_at` in step with `last_seen_at`.
    const again = createDevice(path);
    expect(again.own.has(agencyId)).toBe(false);
    again.db.close();

    // Only the database is opened, without `createOwnChanges`. The triggers are temporary and went
    // with the connection that made them, so nothing is noted, and `last_seen_at` moves away from
    // `noted_at`.
    const older = openDatabase(path);
    older.exec(`UPDATE user_sessions SET last_seen_at = '2026-04-01';
      UPDATE notes SET body = 'Older', updated_at = '2100-01-01';
      INSERT INTO events (creator_id, fan_id, type, amount_cents, source_hash) VALUES (1, 1, 'tip', 500, 'sale')`);
    older.close();
    there.db.exec("INSERT INTO tags (agency_id, name) VALUES (3, 'There')");
    // Finds the session that nobody noted and sets `is_followed` to 0. The pull then compares rows
    // instead of trusting notes that are incomplete.
    const newer = createDevice(path);
    await newer.pull(there);
    // One tag, one note and one event make one row. A sale counted twice would make two.
    expect(
      newer.db.all("SELECT name, body, amount_cents FROM tags, notes, events WHERE name = 'There'"),
    ).toEqual([{ name: 'There', body: 'Older', amount_cents: 500 }]);
    newer.db.close();
  } finally {
    rmSync(folder, { recursive: true });
  }
});
