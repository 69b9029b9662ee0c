import { toNullableText, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';
import { stableFallbackId } from '../creators/creators-input.ts';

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

/** Finds or creates the creator's fan and takes over what the profile tells. Nothing known is ever cleared. */
export function upsertFan(db: Writer, profile: FanProfile, creatorId: number, now: string): FanRow {
  const handle = toNullableText(profile.handle);
  const fan = db.get<FanRow>(
    `INSERT INTO fans (creator_id, platform, platform_fan_id, handle, display_name, avatar_url, profile_url, bio,
       last_seen_at)
     VALUES (@creatorId, @platform, @platformFanId, @handle, @displayName, @avatarUrl, @profileUrl, @bio, @now)
     ON CONFLICT (creator_id, platform, platform_fan_id) DO UPDATE SET
       handle = COALESCE(excluded.handle, handle),
       display_name = COALESCE(excluded.display_name, display_name),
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
      displayName: toNullableText(profile.displayName),
      avatarUrl: toNullableText(profile.avatarUrl),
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
