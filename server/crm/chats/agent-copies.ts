import { parseInstant } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';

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
