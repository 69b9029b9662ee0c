import type { Reader } from '../../store/database.ts';
import { nameInId } from '../fans/fan-identity.ts';

interface OfferedFan {
  platformFanId: string;
  handle: string | null;
  displayName: string | null;
}

/**
 * Who has bought a copy in a chat: what is sold there is made for one message alone, and its offer knows to whom that went.
 * In doubt it is nobody: where several have got it, or its fan is known to write in another chat.
 */
export function offeredFan(
  db: Reader,
  creatorId: number,
  { copyId, groupId }: { copyId: string; groupId: string },
): OfferedFan | null {
  const [found, other] = db.all<OfferedFan & { isTheirChat: number | null }>(
    `SELECT platform_fan_id AS platformFanId, handle, display_name AS displayName, (
       SELECT MAX(instr(source_hash, 'fansly-message:' || @groupId || ':') = 1) FROM messages
       WHERE fan_id = fans.id AND source_hash LIKE 'fansly-message:%') AS isTheirChat
     FROM fans WHERE id IN (
       SELECT fan_id FROM ppv_offers WHERE creator_id = @creatorId AND instr(attachment_ids, json_quote(@copyId)))`,
    { creatorId, copyId, groupId },
  );
  if (!found || other) return null;
  const { isTheirChat, ...fan } = found;
  return isTheirChat === 0 || nameInId(fan.platformFanId) ? null : fan;
}
