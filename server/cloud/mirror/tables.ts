import { parseInstant } from '../../base/clock.ts';
import { type JsonObject, boolish, parseJsonArray, safeJson } from '../../base/values.ts';
import { normalizeCrmAvatarUrl } from '../../crm/creators/creators-input.ts';

/** Tables whose rows others name: the mirror gives them ids of its own. */
export type Named = 'users' | 'creators' | 'tags' | 'fans' | 'vault_items';

/** Turns a local id into the mirror's; null for a row that isn't there. */
export type MirrorId = (table: Named, localId: unknown) => number | null;

type Convert = (value: unknown, row: JsonObject, mirrorId: MirrorId) => unknown;
interface Column {
  convert: Convert;
  /** Without a value there is no row. */
  required?: true;
}

export interface MirrorTable {
  name: string;
  /** The local rows with the parameter `agencyId`; absent for workspace tables, whose rows every copy shares. */
  accountRows?: string;
  /** The columns, the local value of each converted where the mirror keeps it in another form. */
  columns: Record<string, Column>;
  /** The columns that tell whether a row is there already. */
  key?: string[];
  /** What an existing row takes over; everything but the key and `created_at` when absent. */
  updated?: string[];
}

const same: Column = { convert: (value) => value };
const flag: Column = { convert: (value) => Boolean(value) };
/** Some times are stored as they came from outside, and an unreadable one mustn't stop the copy. */
const time: Column = {
  convert: (value) => {
    const instant = parseInstant(typeof value === 'string' ? value : null);
    return Number.isNaN(instant) ? null : new Date(instant).toISOString();
  },
};
const linkTo = (table: Named): Column => ({ convert: (value, _row, mirrorId) => mirrorId(table, value) });
const belongsTo = (table: Named): Column => ({ ...linkTo(table), required: true });

const as = (column: Column, ...names: string[]): Record<string, Column> =>
  Object.fromEntries(names.map((name) => [name, column]));

/** The agency itself, always written as a new row. Those below that have an `agency_id` get the new one. */
export const agencyColumns: Record<string, Column> = {
  ...as(same, 'name', 'slug', 'session_namespace'),
  selected_platforms: { convert: (value) => (value ? parseJsonArray(value, ['fansly']) : ['fansly']) },
  onboarding_step: { convert: (value) => value || 'platforms' },
  onboarding_completed: { convert: boolish },
  ...as(time, 'onboarding_completed_at', 'created_at', 'updated_at'),
};

const members = 'SELECT user_id FROM agency_memberships WHERE agency_id = @agencyId';
const cents = [
  'total_cents',
  'subscription_cents',
  'media_cents',
  'tip_cents',
  'live_cents',
  'locked_text_cents',
  'adjusted_cents',
];

/** What the mirror holds of an agency, in the order in which it is written: parents first. */
export const mirrorTables: MirrorTable[] = [
  {
    name: 'users',
    accountRows: `SELECT * FROM users WHERE id IN (${members}) ORDER BY id`,
    columns: {
      ...as(same, 'email', 'password_hash', 'display_name'),
      ...as(time, 'created_at', 'updated_at'),
    },
    key: ['email'],
  },
  {
    name: 'agency_memberships',
    accountRows: 'SELECT * FROM agency_memberships WHERE agency_id = @agencyId ORDER BY user_id',
    columns: {
      agency_id: same,
      user_id: belongsTo('users'),
      ...as(same, 'role', 'status'),
      created_at: time,
    },
    key: ['agency_id', 'user_id'],
  },
  {
    name: 'user_sessions',
    accountRows: 'SELECT * FROM user_sessions WHERE agency_id = @agencyId ORDER BY id',
    columns: {
      user_id: belongsTo('users'),
      ...as(same, 'agency_id', 'token_hash'),
      ...as(time, 'expires_at', 'created_at', 'last_seen_at'),
    },
    key: ['token_hash'],
  },
  {
    name: 'password_reset_tokens',
    accountRows: `SELECT * FROM password_reset_tokens WHERE user_id IN (${members}) ORDER BY id`,
    columns: {
      user_id: belongsTo('users'),
      token_hash: same,
      ...as(time, 'expires_at', 'used_at', 'created_at'),
    },
    key: ['token_hash'],
  },
  {
    name: 'creators',
    columns: {
      ...as(same, 'agency_id', 'platform', 'platform_creator_id', 'handle', 'display_name'),
      // A picture is shown only in the agency that uploaded it.
      avatar_url: {
        convert: (value, row) =>
          row.crm_avatar_agency_id === row.agency_id ? normalizeCrmAvatarUrl(value) : null,
      },
      ...as(same, 'profile_url', 'gender'),
      is_visible: flag,
      ...as(same, 'status', 'connection_status', 'connection_source'),
      ...as(time, 'last_sync_at', 'created_at', 'updated_at'),
    },
    key: ['agency_id', 'platform', 'platform_creator_id'],
  },
  { name: 'tags', columns: as(same, 'agency_id', 'name', 'color'), key: ['agency_id', 'name'] },
  {
    name: 'scripts',
    columns: {
      ...as(same, 'agency_id', 'title', 'category', 'body', 'price_cents', 'use_count'),
      created_at: time,
    },
  },
  {
    name: 'creator_employee_assignments',
    accountRows: `SELECT a.* FROM creator_employee_assignments a JOIN creators c ON c.id = a.creator_id
      WHERE c.agency_id = @agencyId ORDER BY a.creator_id, a.user_id`,
    columns: { creator_id: belongsTo('creators'), user_id: linkTo('users'), created_at: time },
    key: ['creator_id', 'user_id'],
    updated: ['created_at'],
  },
  {
    name: 'employee_invitations',
    accountRows: 'SELECT * FROM employee_invitations WHERE agency_id = @agencyId ORDER BY id',
    columns: {
      ...as(same, 'agency_id', 'email', 'display_name', 'role', 'token_hash', 'status'),
      ...as(time, 'expires_at', 'created_at', 'accepted_at'),
      creator_ids: {
        convert: (value, _row, mirrorId) =>
          parseJsonArray(value)
            .map((id) => mirrorId('creators', id))
            .filter((id) => id !== null),
      },
    },
    key: ['token_hash'],
    updated: ['email', 'display_name', 'role', 'status', 'expires_at', 'accepted_at', 'creator_ids'],
  },
  {
    name: 'fans',
    columns: {
      creator_id: belongsTo('creators'),
      ...as(
        same,
        'platform',
        'platform_fan_id',
        'handle',
        'display_name',
        'avatar_url',
        'profile_url',
        'bio',
      ),
      ...as(same, 'status', 'total_spend_cents'),
      ...as(time, 'last_seen_at', 'last_message_at', 'created_at', 'updated_at'),
    },
    key: ['creator_id', 'platform', 'platform_fan_id'],
  },
  {
    name: 'fan_aliases',
    columns: { fan_id: belongsTo('fans'), handle: same, seen_at: time },
    key: ['fan_id', 'handle'],
  },
  {
    name: 'fan_tags',
    columns: { fan_id: belongsTo('fans'), tag_id: belongsTo('tags') },
    key: ['fan_id', 'tag_id'],
  },
  { name: 'notes', columns: { fan_id: belongsTo('fans'), body: same, created_at: time } },
  {
    name: 'vault_items',
    columns: {
      creator_id: belongsTo('creators'),
      ...as(same, 'title', 'category', 'local_path', 'fansly_media_id', 'price_cents', 'tags'),
      created_at: time,
    },
  },
  {
    name: 'messages',
    columns: {
      creator_id: belongsTo('creators'),
      fan_id: linkTo('fans'),
      ...as(same, 'direction', 'body', 'source_hash'),
      created_at: time,
    },
    key: ['creator_id', 'fan_id', 'source_hash'],
    updated: ['direction', 'body', 'created_at'],
  },
  {
    name: 'events',
    columns: {
      creator_id: belongsTo('creators'),
      fan_id: linkTo('fans'),
      ...as(same, 'platform', 'type', 'amount_cents', 'currency'),
      media_id: linkTo('vault_items'),
      ...as(same, 'source_hash', 'raw_text'),
      created_at: time,
    },
    key: ['creator_id', 'platform', 'source_hash'],
    updated: ['fan_id', 'type', 'amount_cents', 'currency', 'media_id', 'raw_text', 'created_at'],
  },
  {
    name: 'media_sales',
    columns: {
      creator_id: belongsTo('creators'),
      fan_id: linkTo('fans'),
      vault_item_id: linkTo('vault_items'),
      ...as(same, 'fansly_media_id', 'amount_cents', 'currency', 'source_hash', 'raw_text'),
      ...as(time, 'sold_at', 'created_at'),
    },
    key: ['creator_id', 'fan_id', 'fansly_media_id', 'source_hash'],
  },
  {
    name: 'daily_stats',
    columns: {
      creator_id: belongsTo('creators'),
      ...as(same, 'day', 'currency', ...cents),
      updated_at: time,
    },
    key: ['creator_id', 'day'],
  },
  {
    name: 'revenue_events',
    columns: {
      creator_id: belongsTo('creators'),
      fan_id: linkTo('fans'),
      ...as(same, 'platform', 'event_type', 'amount_cents', 'currency', 'source_hash', 'raw_payload'),
      created_at: time,
    },
    key: ['creator_id', 'source_hash'],
    updated: ['fan_id', 'platform', 'event_type', 'amount_cents', 'currency', 'raw_payload', 'created_at'],
  },
  {
    name: 'revenue_goals',
    columns: {
      agency_id: same,
      creator_id: linkTo('creators'),
      ...as(same, 'target_cents', 'currency', 'start_day', 'target_day'),
      ...as(time, 'created_at', 'updated_at'),
    },
    key: ['agency_id', 'creator_id'],
  },
  {
    name: 'audit_logs',
    accountRows: 'SELECT * FROM audit_logs WHERE agency_id = @agencyId ORDER BY id',
    columns: {
      agency_id: same,
      user_id: linkTo('users'),
      action: same,
      metadata: { convert: safeJson },
      created_at: time,
    },
  },
];
