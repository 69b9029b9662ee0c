import { parseInstant } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';
import type { Settlement } from '../../store/settlement.ts';

// What the agent sends is recorded at once, by this machine's clock. The inbox shows the same message again later.

export interface FanslyMessage {
  body: string;
  createdAt: string;
  sourceHash: string;
}

/** Without Fansly's ids, the same words count as one message within this time. */
const sameMessageMs = 600_000;
const fanslyIdOf = (hash: string): string | undefined => /:(\d{6,})$/.exec(hash)?.[1];
const oneLine = (text: string) => text.replaceAll(/\s+/g, ' ').trim();

/** Takes only the time of such a copy, and tells whether the message was one. */
export function agentCopies(db: Writer, fanId: number): (copy: FanslyMessage) => boolean {
  const recorded = db
    .all<{ id: number; body: string; created_at: string; source_hash: string }>(
      `SELECT id, body, created_at, source_hash FROM messages
       WHERE fan_id = ? AND direction = 'outbound' AND source_hash LIKE 'ondi:%'`,
      [fanId],
    )
    .map((message) => ({
      ...message,
      fanslyId: fanslyIdOf(message.source_hash),
      text: oneLine(message.body),
    }));

  return ({ body, createdAt, sourceHash }) => {
    if (!recorded.length) return false;
    const fanslyId = fanslyIdOf(sourceHash);
    const text = oneLine(body);
    const own = recorded.find((message) =>
      fanslyId && message.fanslyId
        ? message.fanslyId === fanslyId
        : message.text === text &&
          Math.abs(parseInstant(message.created_at) - parseInstant(createdAt)) <= sameMessageMs,
    );
    if (!own) return false;
    // With Fansly's id only this one is its copy from now on: a person may send the same words.
    const hash = fanslyId && !own.fanslyId ? own.source_hash.replace(/[^:]*$/, fanslyId) : own.source_hash;
    if (own.created_at !== createdAt || own.source_hash !== hash) {
      db.run('UPDATE messages SET created_at = ?, source_hash = ? WHERE id = ?', [createdAt, hash, own.id]);
      own.fanslyId = fanslyIdOf(hash);
    }
    // It may have come in before the agent's record.
    db.run('DELETE FROM messages WHERE fan_id = ? AND source_hash = ? AND id <> ?', [
      fanId,
      sourceHash,
      own.id,
    ]);
    return true;
  };
}

/** One machine has sent a message, and another had read it in the chat before it heard of that. */
export const settleAgentCopies: Settlement = {
  name: 'copies of the agent’s messages',
  settle(db, agencyId) {
    const copies = db.all<{ ownId: number; ownTime: string; id: number; createdAt: string }>(
      `SELECT own.id AS ownId, own.created_at AS ownTime, copy.id, copy.created_at AS createdAt
       FROM creators c
       JOIN messages own ON own.creator_id = c.id AND own.source_hash GLOB 'ondi:*:[0-9]*'
         AND own.created_at >= (SELECT date(MAX(created_at), '-2 days') FROM messages WHERE creator_id = c.id)
       JOIN fans f ON f.id = own.fan_id
       JOIN messages copy ON copy.creator_id = c.id AND copy.fan_id = f.id AND copy.source_hash =
         'fansly-message:' || f.platform_group_id || substr(own.source_hash, 5 + instr(substr(own.source_hash, 6), ':'))
       WHERE c.agency_id = ?`,
      [agencyId],
    );
    for (const { ownId, ownTime, id, createdAt } of copies) {
      db.run('DELETE FROM messages WHERE id = ?', [id]);
      if (ownTime !== createdAt)
        db.run('UPDATE messages SET created_at = ? WHERE id = ?', [createdAt, ownId]);
    }
  },
};
