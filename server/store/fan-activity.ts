/*
 * Keeps one row for each fan with its message count, last message and the times that lists sort
 * by. The pieces of SQL are built once as strings and put together into triggers on fans, messages
 * and events. Inserting a fan makes its row, and the message and event triggers merely update it.
 * An update of a message or event is handled as a removal of the old values followed by an
 * addition of the new ones. The fill computes the same columns from the stored rows, so a rule
 * changed in one place has to change in the other.
 */
import type { Derived } from './derived.ts';

/** One text form for both forms of stored times, so that their order is that of the instants. */
export const instant = (time: string) => `COALESCE(strftime('%Y-%m-%dT%H:%M:%fZ', ${time}), ${time})`;

/**
 * Has to begin with the column name, because the triggers put NEW. or OLD. directly in front of
 * it.
 */
const purchases = `type IN ('tip', 'unlock', 'purchase')`;
/**
 * Takes the first time that is set, not the latest: last_message_at wins even when last_seen_at is
 * later. The argument carries its own dot, as in 'NEW.'.
 */
const contact = (fan: string) =>
  instant(`COALESCE(${fan}last_message_at, ${fan}last_seen_at, ${fan}created_at)`);

/**
 * Last means the highest id, not the latest time. With no message left the id becomes NULL and the
 * fan's updated_at steps in.
 */
const lastMessage = (fan: string) => `
  last_message_id = (SELECT MAX(id) FROM messages WHERE fan_id = ${fan}),
  active_at = ${instant(`COALESCE(
    (SELECT created_at FROM messages WHERE fan_id = ${fan} ORDER BY id DESC LIMIT 1),
    (SELECT updated_at FROM fans WHERE id = ${fan}))`)}`;
/**
 * The id is compared because edits pass through here too. If the last message is 9 and message 4
 * gets a new time, the count drops and rises by one and 9 stays. Equality has to pass, so that
 * editing 9 itself refreshes active_at.
 */
const addMessage = `
  UPDATE fan_activity SET message_count = message_count + 1 WHERE fan_id = NEW.fan_id;
  UPDATE fan_activity SET last_message_id = NEW.id, active_at = ${instant('NEW.created_at')}
  WHERE fan_id = NEW.fan_id AND NEW.id >= COALESCE(last_message_id, 0);`;
// A fan that is being deleted takes its messages along; looking for the next last one each time would be wasted.
const removeMessage = `
  UPDATE fan_activity SET message_count = message_count - 1
  WHERE fan_id = OLD.fan_id;
  UPDATE fan_activity SET ${lastMessage('OLD.fan_id')}
  WHERE fan_id = OLD.fan_id AND last_message_id = OLD.id AND EXISTS (SELECT 1 FROM fans WHERE id = OLD.fan_id);`;
/**
 * MAX with two arguments gives NULL as soon as one of them is NULL, so the first purchase needs
 * the COALESCE.
 */
const addPurchase = `
  UPDATE fan_activity SET last_purchase_at = MAX(COALESCE(last_purchase_at, ''), ${instant('NEW.created_at')})
  WHERE fan_id = NEW.fan_id AND NEW.${purchases};`;
/**
 * A maximum can not be counted back, so it is looked up again among the remaining purchases; with
 * none left it becomes NULL.
 */
const removePurchase = `
  UPDATE fan_activity SET last_purchase_at = (
    SELECT MAX(${instant('created_at')}) FROM events WHERE fan_id = OLD.fan_id AND ${purchases})
  WHERE fan_id = OLD.fan_id AND OLD.${purchases};`;

/**
 * What the inbox and the smart lists sort and choose fans by: the time of the last message stored (of the last change
 * where there is none), the last contact and the last purchase.
 */
export const fanActivity: Derived = {
  tables: {
    fan_activity: `CREATE TABLE fan_activity (
      fan_id INTEGER PRIMARY KEY REFERENCES fans(id) ON DELETE CASCADE, creator_id INTEGER NOT NULL,
      message_count INTEGER NOT NULL, last_message_id INTEGER, active_at TEXT NOT NULL, contact_at TEXT NOT NULL,
      last_purchase_at TEXT)`,
    idx_fan_activity_active:
      'CREATE INDEX idx_fan_activity_active ON fan_activity (creator_id, active_at DESC)',
    idx_fan_activity_contact:
      'CREATE INDEX idx_fan_activity_contact ON fan_activity (creator_id, contact_at)',
    idx_fan_activity_purchase: `CREATE INDEX idx_fan_activity_purchase ON fan_activity (creator_id, last_purchase_at)
      WHERE last_purchase_at IS NOT NULL`,
  },
  triggers: {
    fan_activity_fan_insert: `AFTER INSERT ON fans BEGIN
      INSERT INTO fan_activity VALUES
        (NEW.id, NEW.creator_id, 0, NULL, ${instant('NEW.updated_at')}, ${contact('NEW.')}, NULL); END`,
    fan_activity_fan_update: `AFTER UPDATE OF creator_id, updated_at, last_message_at, last_seen_at ON fans BEGIN
      UPDATE fan_activity SET creator_id = NEW.creator_id, contact_at = ${contact('NEW.')},
        active_at = IIF(last_message_id IS NULL, ${instant('NEW.updated_at')}, active_at)
      WHERE fan_id = NEW.id; END`,
    fan_activity_message_insert: `AFTER INSERT ON messages BEGIN ${addMessage} END`,
    fan_activity_message_delete: `AFTER DELETE ON messages BEGIN ${removeMessage} END`,
    fan_activity_message_update: `AFTER UPDATE OF fan_id, created_at ON messages BEGIN ${removeMessage} ${addMessage} END`,
    fan_activity_event_insert: `AFTER INSERT ON events BEGIN ${addPurchase} END`,
    fan_activity_event_delete: `AFTER DELETE ON events BEGIN ${removePurchase} END`,
    fan_activity_event_update: `AFTER UPDATE OF fan_id, type, created_at ON events
      BEGIN ${removePurchase} ${addPurchase} END`,
  },
  // The insert names no columns, so the select has to keep the order of the table. The left joins
  // keep fans without messages or purchases. A fan with messages 4 and 9 gets count 2, last 9 and
  // the time of message 9, even if 4 has the later time.
  fill: (schema) => [
    `INSERT INTO ${schema}.fan_activity
     SELECT f.id, f.creator_id, COALESCE(m.count, 0), m.last, ${instant(`COALESCE(
         (SELECT created_at FROM ${schema}.messages WHERE id = m.last), f.updated_at)`)}, ${contact('f.')}, e.last
     FROM ${schema}.fans f
     LEFT JOIN (SELECT fan_id, COUNT(*) AS count, MAX(id) AS last FROM ${schema}.messages GROUP BY fan_id) m
       ON m.fan_id = f.id
     LEFT JOIN (
       SELECT fan_id, MAX(${instant('created_at')}) AS last FROM ${schema}.events WHERE ${purchases} GROUP BY fan_id) e
       ON e.fan_id = f.id`,
  ],
};
