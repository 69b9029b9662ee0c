import { isRealName } from '../../../shared/fansly/fan-name.ts';
import { isPicture } from '../../../shared/pictures.ts';
import { toNullableText, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';
import { allTables } from '../../store/schema.ts';
import { stableFallbackId } from '../creators/creators-input.ts';
import { fansNamed, handleKey, nameInId } from './fan-identity.ts';

/** A fan as callers describe it. Every field comes from outside, so none is trusted to be a text. */
export interface FanProfile {
  platform?: unknown;
  /** The Fansly account id, or `handle:<handle>` when only that is known. */
  platformFanId?: unknown;
  handle?: unknown;
  displayName?: unknown;
  avatarUrl?: unknown;
  profileUrl?: unknown;
  bio?: unknown;
}

/**
 * Finds or creates the creator's fan and takes over what the profile tells. Nothing known is ever
 * cleared, and a handle never replaces a name.
 */
export function upsertFan(db: Writer, profile: FanProfile, creatorId: number, now: string): FanRow {
  const handle = toNullableText(profile.handle);
  const displayName = toNullableText(profile.displayName);
  const fan = db.get<FanRow>(
    `INSERT INTO fans (creator_id, platform, platform_fan_id, handle, display_name, avatar_url, profile_url, bio,
       last_seen_at)
     VALUES (@creatorId, @platform, @platformFanId, @handle, @displayName, @avatarUrl, @profileUrl, @bio, @now)
     ON CONFLICT (creator_id, platform, platform_fan_id) DO UPDATE SET
       handle = COALESCE(excluded.handle, handle),
       display_name = CASE WHEN @isNamed OR display_name LIKE '@%' OR display_name = LTRIM(handle, '@')
         THEN COALESCE(excluded.display_name, display_name)
         ELSE COALESCE(display_name, excluded.display_name) END,
       avatar_url = COALESCE(excluded.avatar_url, avatar_url),
       profile_url = COALESCE(excluded.profile_url, profile_url),
       bio = COALESCE(excluded.bio, bio),
       last_seen_at = @now,
       updated_at = @now
     RETURNING *`,
    {
      creatorId,
      platform: toText(profile.platform) || 'fansly',
      platformFanId: toText(profile.platformFanId) || stableFallbackId(profile, 'fan'),
      handle,
      displayName,
      isNamed: Number(isRealName(displayName ?? '', handle ?? '')),
      avatarUrl: isPicture(profile.avatarUrl) ? null : toNullableText(profile.avatarUrl),
      profileUrl: toNullableText(profile.profileUrl),
      bio: toNullableText(profile.bio),
      now,
    },
  )!;
  if (handle) {
    db.run('INSERT OR IGNORE INTO fan_aliases (fan_id, handle, seen_at) VALUES (?, ?, ?)', [
      fan.id,
      handle,
      now,
    ]);
  }
  return fan;
}

/** Every table whose rows name a fan, but for the names themselves. */
const HOLD_FANS = allTables.filter(({ name, columns }) => 'fan_id' in columns && name !== 'fan_aliases');

/**
 * A record that was made while only a name was known stood for this fan, once all that was sold to it has proved to be
 * theirs. So its notes, tags and offers are theirs too.
 */
export function joinNamesake(db: Writer, namesakeId: number | null, fanId: number): void {
  const namesake = db.get<FanRow>(
    'SELECT * FROM fans WHERE id = ? AND NOT EXISTS (SELECT 1 FROM events WHERE fan_id = fans.id)',
    [namesakeId],
  );
  if (!namesake || !nameInId(namesake.platform_fan_id)) return;
  // What both have, such as a tag, goes with the record.
  for (const { name } of HOLD_FANS)
    db.run(`UPDATE OR IGNORE ${name} SET fan_id = ? WHERE fan_id = ?`, [fanId, namesake.id]);
  db.run('DELETE FROM fans WHERE id = ?', [namesake.id]);
}

/**
 * Removes the records that were made for this fan while only a name was known, as far as they hold nothing any more.
 * What does hold something stays: two people may share a name.
 */
export function removeEmptyNamesakes(db: Writer, fan: FanRow): void {
  const names = [fan.handle, fan.display_name].map(handleKey);
  for (const { id, platform_fan_id } of fansNamed(db, fan.creator_id, names)) {
    if (id !== fan.id && nameInId(platform_fan_id)) removeEmptyFan(db, id);
  }
}

const isHeld = HOLD_FANS.map(({ name }) => `EXISTS (SELECT 1 FROM ${name} WHERE fan_id = fans.id)`);

/** Removes somebody of whom no more than a name was ever known, unless the record holds something. */
export const removeEmptyFan = (db: Writer, fanId: number) =>
  db.run(
    `DELETE FROM fans WHERE id = ? AND platform_fan_id LIKE 'handle:%' AND NOT (${isHeld.join(' OR ')})`,
    [fanId],
  );
