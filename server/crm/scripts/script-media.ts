import {
  type JsonObject,
  isRecord,
  recordOf,
  safeJsonArray,
  toNullableInt,
  toText,
} from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import { findVaultItem } from '../vault/vault-lookup.ts';

const MAX_SCRIPT_MEDIA_ITEMS = 20;

const mediumKeys: readonly string[] = [
  'vault_item_id',
  'fansly_media_id',
  'account_media_id',
  'media_id',
  'custom_filename',
  'path',
  'title',
  'mimetype',
  'media_type',
  'duration_seconds',
  'role',
  // Older scripts have it.
  'local_path',
];

/** One medium of a script, as the window sends it. */
export interface ScriptMediaItem extends JsonObject {
  /** The vault item; null while none is known. */
  vault_item_id?: unknown;
  role?: unknown;
}

/** What else or what nested values somebody sends would come back with every list of scripts. */
const plainMedium = (item: unknown): ScriptMediaItem =>
  Object.fromEntries(
    Object.entries(recordOf(item)).filter(
      ([key, value]) => mediumKeys.includes(key) && (typeof value !== 'object' || value === null),
    ),
  );

export const isPreview = (item: ScriptMediaItem): boolean => item.role === 'preview';

/**
 * Finds each medium in the creator's vault and completes it from there. A medium that the vault doesn't know loses
 * its id, and the script is refused for it. Without a creator the items stay as they are.
 */
export function canonicalScriptMediaItems(
  db: Reader,
  creatorId: number | null,
  mediaItems: unknown,
): ScriptMediaItem[] {
  if (!Array.isArray(mediaItems)) return [];
  const items = mediaItems.map(plainMedium);
  if (creatorId === null) return items;
  return items.map((item) => {
    const row = findVaultItem(db, creatorId, item);
    if (!row)
      return { ...item, vault_item_id: isOfSameAgency(db, creatorId, item) ? item.vault_item_id : null };
    return {
      ...item,
      vault_item_id: row.id,
      fansly_media_id: item.fansly_media_id || row.fansly_media_id || row.account_media_id || row.media_id,
      account_media_id: item.account_media_id || row.account_media_id,
      media_id: item.media_id || row.media_id,
      custom_filename: item.custom_filename || row.custom_filename,
      mimetype: item.mimetype || row.mimetype,
      title: item.title || row.title || row.custom_filename,
      media_type: item.media_type ?? row.media_type,
      duration_seconds: item.duration_seconds ?? row.duration_seconds,
      path: item.path || row.local_path || '',
    };
  });
}

/** A colleague's medium keeps its id, so that the refusal can say what is wrong with it. */
const isOfSameAgency = (db: Reader, creatorId: number, { vault_item_id }: ScriptMediaItem): boolean =>
  db.get(
    `SELECT 1 FROM vault_items v JOIN creators c ON c.id = v.creator_id
     WHERE v.id = ? AND c.agency_id = (SELECT agency_id FROM creators WHERE id = ?)`,
    [toNullableInt(vault_item_id), creatorId],
  ) !== undefined;

/** Why a script can't have these media, or null when it can. */
export function scriptVaultScopeError(
  db: Reader,
  agencyId: number,
  creatorId: number | null,
  mediaItems: ScriptMediaItem[],
): string | null {
  if (mediaItems.length > MAX_SCRIPT_MEDIA_ITEMS) {
    return `A script can contain at most ${MAX_SCRIPT_MEDIA_ITEMS} media items`;
  }
  const ids = new Set(mediaItems.map(({ vault_item_id }) => toNullableInt(vault_item_id)));
  if (ids.has(null)) {
    return 'One or more media items could not be verified. Sync the Fansly vault and try again';
  }
  const owners = db.all<{ creator_id: number }>(
    `SELECT v.creator_id FROM json_each(?) ids
     JOIN vault_items v ON v.id = ids.value JOIN creators c ON c.id = v.creator_id
     WHERE c.agency_id = ? AND c.platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}'`,
    [JSON.stringify([...ids]), agencyId],
  );
  if (owners.length < ids.size) return 'One or more media items do not belong to this workspace';
  if (creatorId !== null && owners.some((owner) => owner.creator_id !== creatorId)) {
    return 'All media must belong to the selected creator';
  }
  return null;
}

/** The columns that a query for a script joins from its first paid and its first preview medium. */
export interface JoinedVaultColumns {
  vault_item_id: number | null;
  vault_title: string | null;
  vault_path: string | null;
  vault_fansly_media_id: string | null;
  vault_account_media_id: string | null;
  vault_media_id: string | null;
  vault_custom_filename: string | null;
  vault_mimetype: string | null;
  vault_media_type: number | null;
  vault_duration_seconds: number | null;
  preview_vault_item_id: number | null;
  preview_vault_title: string | null;
  preview_vault_path: string | null;
  preview_fansly_media_id: string | null;
  preview_account_media_id: string | null;
  preview_media_id: string | null;
  preview_custom_filename: string | null;
  preview_mimetype: string | null;
  preview_media_type: number | null;
  preview_duration_seconds: number | null;
}

/** A stored script's media. Scripts from before the media list have one paid and one preview medium at most. */
export function parseScriptMediaItems(row: JoinedVaultColumns & { media_json: string }): ScriptMediaItem[] {
  const stored = safeJsonArray(row.media_json).filter(isRecord).map(plainMedium);
  if (stored.length > 0) return stored;
  const paid = row.vault_item_id !== null && {
    vault_item_id: row.vault_item_id,
    fansly_media_id: toText(row.vault_fansly_media_id),
    account_media_id: toText(row.vault_account_media_id),
    media_id: toText(row.vault_media_id),
    custom_filename: toText(row.vault_custom_filename),
    path: toText(row.vault_path),
    title: toText(row.vault_title),
    mimetype: toText(row.vault_mimetype),
    media_type: row.vault_media_type,
    duration_seconds: row.vault_duration_seconds,
    role: 'paid',
  };
  const preview = row.preview_vault_item_id !== null && {
    vault_item_id: row.preview_vault_item_id,
    fansly_media_id: toText(row.preview_fansly_media_id),
    account_media_id: toText(row.preview_account_media_id),
    media_id: toText(row.preview_media_id),
    custom_filename: toText(row.preview_custom_filename),
    path: toText(row.preview_vault_path),
    title: toText(row.preview_vault_title),
    mimetype: toText(row.preview_mimetype),
    media_type: row.preview_media_type,
    duration_seconds: row.preview_duration_seconds,
    role: 'preview',
  };
  return [paid, preview].filter((item) => item !== false);
}

/** What the agent sends with a script's offer: two paid media at most, then one preview. */
export function ondiScriptMediaItems(row: JoinedVaultColumns & { media_json: string }): ScriptMediaItem[] {
  const items = parseScriptMediaItems(row);
  return [
    ...items.filter((item) => !isPreview(item)).slice(0, 2),
    ...items.filter((item) => isPreview(item)).slice(0, 1),
  ];
}
