import type { Derived } from './derived.ts';
import { instant } from './fan-activity.ts';

const find = (fan: string) => `
  DELETE FROM waiting_chats WHERE fan_id = ${fan};
  INSERT INTO waiting_chats
  SELECT fan_id, creator_id, id, ${instant('created_at')}
  FROM (SELECT * FROM messages WHERE fan_id = ${fan} ORDER BY created_at DESC, id DESC LIMIT 1)
  WHERE direction = 'inbound' AND EXISTS (SELECT 1 FROM fans WHERE id = ${fan});`;

/** The chats whose newest message is the fan's. The agent asks for them every half minute. */
export const waitingChats: Derived = {
  tables: {
    waiting_chats: `CREATE TABLE waiting_chats (
      fan_id INTEGER PRIMARY KEY REFERENCES fans(id) ON DELETE CASCADE, creator_id INTEGER NOT NULL,
      message_id INTEGER NOT NULL, asked_at TEXT NOT NULL)`,
    idx_waiting_chats_asked: 'CREATE INDEX idx_waiting_chats_asked ON waiting_chats (creator_id, asked_at)',
  },
  triggers: {
    waiting_chats_message_insert: `AFTER INSERT ON messages BEGIN ${find('NEW.fan_id')} END`,
    waiting_chats_message_delete: `AFTER DELETE ON messages BEGIN ${find('OLD.fan_id')} END`,
    waiting_chats_message_update: `AFTER UPDATE OF fan_id, creator_id, direction, created_at ON messages
      BEGIN ${find('OLD.fan_id')} ${find('NEW.fan_id')} END`,
  },
  // One pass over the messages: where this runs, they may have no index yet.
  fill: (schema) => [
    `INSERT INTO ${schema}.waiting_chats
     SELECT fan_id, creator_id, id, ${instant('created_at')} FROM (
       SELECT fan_id, creator_id, id, created_at, direction, MAX(created_at || printf('%012d', id))
       FROM ${schema}.messages WHERE fan_id IS NOT NULL GROUP BY fan_id)
     WHERE direction = 'inbound'`,
  ],
};
