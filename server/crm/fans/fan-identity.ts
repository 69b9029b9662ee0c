import { type JsonObject, toText } from '../../base/values.ts';
import { FAN_HANDLE_KEY } from '../../store/crm-tables.ts';
import type { Reader } from '../../store/database.ts';

/** A handle as it is compared: without the "@" in front, in lower case. */
export const handleKey = (handle: unknown): string => toText(handle).replace(/^@/, '').trim().toLowerCase();

/** A fan named only by handle is the creator's one fan who is known under an account id and has that handle. */
export function withKnownIdentity(db: Reader, creatorId: number, profile: JsonObject): JsonObject {
  const handle = handleKey(profile.handle);
  if (!handle || !toText(profile.platformFanId).startsWith('handle:')) return profile;
  const namesakes = db.all<{ platform_fan_id: string }>(
    `SELECT platform_fan_id FROM fans
     WHERE creator_id = ? AND ${FAN_HANDLE_KEY} = ? AND platform_fan_id NOT LIKE 'handle:%' LIMIT 2`,
    [creatorId, handle],
  );
  return namesakes.length === 1 ? { ...profile, platformFanId: namesakes[0]!.platform_fan_id } : profile;
}
