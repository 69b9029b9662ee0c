import { type JsonObject, toText } from '../../base/values.ts';
import { FAN_HANDLE_KEY } from '../../store/crm-tables.ts';
import type { Reader } from '../../store/database.ts';
import { fanSearchTerms } from '../../store/fan-search.ts';
import type { FanRow } from '../../store/rows.ts';

/** A handle or name as it is compared: without the "@" in front, in lower case, with single blanks. */
export const handleKey = (handle: unknown): string =>
  toText(handle).replace(/^@/, '').replaceAll(/\s+/g, ' ').trim().toLowerCase();

/** The condition that a `handle` is `@handle`, a key as above. The handles' index knows only A to Z in lower case. */
export const hasHandle = (key: string): string =>
  /^[ -~]*$/.test(key) ? `${FAN_HANDLE_KEY} = @handle` : `fold(TRIM(handle, '@')) = @handle`;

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
    { creatorId, handle },
  );
  return namesakes.length === 1
    ? { ...profile, platformFanId: namesakes[0]!.platform_fan_id }
    : { ...profile, platformFanId: `handle:${handleKey(named)}` };
}

/** The name in the id of a fan whose account id isn't known; empty for every other id. */
export const nameInId = (platformFanId: unknown): string =>
  /^handle:(.*)/s.exec(toText(platformFanId))?.[1] ?? '';

/** The creator's fans who have one of these names as handle or display name, whatever their spelling. */
export function fansNamed(db: Reader, creatorId: number, names: readonly string[]): FanRow[] {
  return [...new Set(names)].filter(Boolean).flatMap((name) => {
    const pattern = `%${name.replaceAll(' ', '%')}%`;
    const terms = fanSearchTerms(pattern);
    const rows = terms
      ? db.all<FanRow>(
          `SELECT f.* FROM fan_search s CROSS JOIN fans f ON f.id = s.rowid
           WHERE fan_search MATCH ? AND f.creator_id = ?`,
          [terms, creatorId],
        )
      : db.all<FanRow>(
          `SELECT * FROM fans WHERE creator_id = @creatorId
             AND (handle LIKE @pattern OR display_name LIKE @pattern OR platform_fan_id LIKE @pattern)`,
          { creatorId, pattern },
        );
    return rows.filter((fan) =>
      [fan.handle, fan.display_name, nameInId(fan.platform_fan_id)].map(handleKey).includes(name),
    );
  });
}
