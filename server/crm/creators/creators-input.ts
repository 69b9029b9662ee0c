import { type JsonObject, toText } from '../../base/values.ts';

// How creators come in: request bodies use either spelling of a field, and what doesn't fit becomes a default.

/** Where a record names no identity on the platform, one is made from the first of these that it has. */
export interface Recognisable {
  profileUrl?: unknown;
  handle?: unknown;
  displayName?: unknown;
}

export function stableFallbackId(profile: Recognisable, prefix: 'creator' | 'fan'): string {
  const known = toText(profile.profileUrl) || toText(profile.handle) || toText(profile.displayName);
  return `${prefix}:${(known || 'unknown').trim().toLowerCase().replace(/\s+/g, '-')}`;
}

/** Only images uploaded here are kept: a web address would let the avatar's host see who looks at it. */
export function normalizeCrmAvatarUrl(value: unknown): string | null {
  const url = toText(value).trim();
  return url.startsWith('data:image/') ? url : null;
}

const genders = ['female', 'male', 'transgender'];

/** The gender that a text names, else the fallback. */
export function readGender(value: unknown, fallback = 'female'): string {
  const gender = toText(value).toLowerCase();
  return genders.includes(gender) ? gender : fallback;
}

/** Whether the body shows or hides the creator; undefined when it says neither. */
export const readVisibility = ({ isVisible, is_visible }: JsonObject): boolean | undefined =>
  isVisible === undefined && is_visible === undefined ? undefined : Boolean(isVisible ?? is_visible);

export function normalizeCreator(input: JsonObject) {
  const text = (...names: string[]) => names.map((name) => toText(input[name])).find(Boolean) ?? '';
  const handle = text('handle');
  const connectionStatus = text('connectionStatus', 'connection_status').trim();
  return {
    platform: text('platform') || 'fansly',
    platformCreatorId: text('platformCreatorId', 'platform_creator_id') || stableFallbackId(input, 'creator'),
    handle: handle || null,
    displayName: text('displayName', 'display_name') || handle || 'Detected Fansly Model',
    avatarUrl: normalizeCrmAvatarUrl(text('avatarUrl', 'avatar_url')),
    profileUrl: text('profileUrl', 'profile_url') || null,
    gender: readGender(input.gender),
    isVisible: readVisibility(input) ?? true,
    source: text('source') || 'manual',
    connectionStatus: ['connected', 'manual'].includes(connectionStatus) ? connectionStatus : '',
    connectionSource: text('connectionSource', 'connection_source').trim(),
  };
}
