import { type JsonObject, toText } from '../../base/values.ts';
import { FAN_HANDLE_KEY, FAN_NAME_KEY } from '../../store/crm-tables.ts';
import type { Reader } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';

/** A handle or name as it is compared: without the "@" in front, in lower case, with single blanks. */
export const handleKey = (handle: unknown): string =>
  toText(handle).replace(/^@/, '').replaceAll(/\s+/g, ' ').trim().toLowerCase();

/** The condition that an indexed key of a fan's names is `@name`, given as above. The index knows only A to Z. */
const isNamed = (key: string, name: string): string =>
  /^[ -~]*$/.test(name) ? `${key} = @name` : `${key.replace('LOWER', 'fold')} = @name`;
export const hasHandle = (handle: string): string => isNamed(FAN_HANDLE_KEY, handle);

/**
 * The profile of a fan who is named only by handle, with the account id under which the creator knows them, provided
 * that it is the one fan with that handle.
 */
export function withKnownIdentity(db: Reader, creatorId: number, profile: JsonObject): JsonObject {
  const handle = handleKey(profile.handle);
  const named = nameInId(profile.platformFanId);
  if (!handle || !named) return profile;
  const namesakes = db.all<{ platform_fan_id: string }>(
    `SELECT platform_fan_id FROM fans
     WHERE creator_id = @creatorId AND ${hasHandle(handle)} AND platform_fan_id NOT LIKE 'handle:%' LIMIT 2`,
    { creatorId, name: handle },
  );
  return namesakes.length === 1
    ? { ...profile, platformFanId: namesakes[0]!.platform_fan_id }
    : { ...profile, platformFanId: `handle:${handleKey(named)}` };
}

/** The name in the id of a fan whose account id isn't known; empty for every other id. */
export const nameInId = (platformFanId: unknown): string =>
  /^handle:(.*)/s.exec(toText(platformFanId))?.[1] ?? '';

/** The creator's fans who have one of these names, or had it as their handle, whatever the spelling. */
export const fansNamed = (db: Reader, creatorId: number, names: readonly string[]): FanRow[] =>
  [...new Set(names)].filter(Boolean).flatMap((name) =>
    db.all<FanRow>(
      `SELECT * FROM fans WHERE creator_id = @creatorId AND id IN (
         SELECT id FROM fans WHERE creator_id = @creatorId AND ${hasHandle(name)}
         UNION SELECT id FROM fans WHERE creator_id = @creatorId AND ${isNamed(FAN_NAME_KEY, name)}
         UNION SELECT fan_id FROM fan_aliases WHERE ${hasHandle(name)}
         UNION SELECT id FROM fans
           WHERE creator_id = @creatorId AND platform = 'fansly' AND platform_fan_id = 'handle:' || @name)`,
      { creatorId, name },
    ),
  );

/** The ids of those who may be this fan: where no more than a name is known, everybody of that name. */
export function possibleFans(db: Reader, fan: FanRow): number[] {
  const names = nameInId(fan.platform_fan_id) ? [fan.handle, fan.display_name].map(handleKey) : [];
  return [fan, ...fansNamed(db, fan.creator_id, names)].map(({ id }) => id);
}

/** The ids of this fan and of all who have one of their names, as they may have been taken for each other. */
export const fansOfName = (db: Reader, fan: FanRow): number[] =>
  [fan, ...fansNamed(db, fan.creator_id, [fan.handle, fan.display_name].map(handleKey))].map(({ id }) => id);
