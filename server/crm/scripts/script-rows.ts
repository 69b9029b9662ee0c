/*
 * Reads scripts from the database together with the vault rows of their paid and preview media.
 * One shared SELECT does the joining; each function adds its own conditions and order. findScript
 * and listScripts pass the raw rows through formatScriptRow, which parses tags and media for the
 * routes, while bestSellingScripts hands them out unparsed. The agency id is part of each query's
 * conditions, so a script of another agency is simply not found.
 */
import type { Scope } from '../../auth/scope.ts';
import type { PageRequest } from '../../base/list-page.ts';
import { toNullableInt } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { ScriptRecordRow } from '../../store/rows.ts';
import {
  isPreview,
  type JoinedVaultColumns,
  parseScriptMediaItems,
  type ScriptMediaItem,
} from './script-media.ts';
import { parseScriptTags } from './script-values.ts';

/**
 * The raw row: tags and media_json are still JSON text here.
 */
type JoinedScript = ScriptRecordRow & JoinedVaultColumns;

/** A script as the routes answer it. */
export interface ScriptRow extends JoinedScript {
  tags_list: string[];
  media_items: ScriptMediaItem[];
  has_media: boolean;
  media_count: number;
}

/**
 * Left joins, because a script without a paid or a preview medium must still come back, with nulls
 * in those columns. The aliases are the names that parseScriptMediaItems reads, so the two have to
 * change together.
 */
const selectScripts = `
  SELECT s.*,
    v.title AS vault_title, v.category AS vault_category, v.local_path AS vault_path,
    v.fansly_media_id AS vault_fansly_media_id, v.account_media_id AS vault_account_media_id,
    v.media_id AS vault_media_id, v.custom_filename AS vault_custom_filename, v.mimetype AS vault_mimetype,
    v.media_type AS vault_media_type, v.duration_seconds AS vault_duration_seconds,
    p.title AS preview_vault_title, p.category AS preview_vault_category, p.local_path AS preview_vault_path,
    p.fansly_media_id AS preview_fansly_media_id, p.account_media_id AS preview_account_media_id,
    p.media_id AS preview_media_id, p.custom_filename AS preview_custom_filename,
    p.mimetype AS preview_mimetype, p.media_type AS preview_media_type,
    p.duration_seconds AS preview_duration_seconds
  FROM scripts s
  LEFT JOIN vault_items v ON v.id = s.vault_item_id
  LEFT JOIN vault_items p ON p.id = s.preview_vault_item_id`;

/**
 * A null id matches no row in SQL, so a malformed id ends as undefined like an unknown one.
 */
export function findScript(db: Reader, id: number | null, agencyId: number): ScriptRow | undefined {
  const row = db.get<JoinedScript>(`${selectScripts} WHERE s.id = ? AND s.agency_id = ?`, [id, agencyId]);
  return row && formatScriptRow(row);
}

/** What an agency and one of its creators can sell, the best earners per sale first. */
export const bestSellingScripts = (db: Reader, agencyId: number, creatorId: number): JoinedScript[] =>
  db.all(
    `${selectScripts} WHERE s.agency_id = ? AND (s.creator_id IS NULL OR s.creator_id = ?)
     ORDER BY IIF(s.sale_count > 0, 1.0 * s.revenue_cents / s.sale_count, 0) DESC, s.sale_count DESC,
       s.revenue_cents DESC, s.id LIMIT 100`,
    [agencyId, creatorId],
  );

/**
 * The media list decides over the two id columns. With a preview 7 listed before a paid 4,
 * vault_item_id becomes 4 and preview_vault_item_id 7. A column keeps its stored value where the
 * list has no medium of that kind or its first one has no id.
 */
function formatScriptRow(row: JoinedScript): ScriptRow {
  const media = parseScriptMediaItems(row);
  const firstId = (items: ScriptMediaItem[]) => toNullableInt(items[0]?.vault_item_id);
  return {
    ...row,
    tags_list: parseScriptTags(row.tags),
    media_items: media,
    has_media: media.length > 0,
    media_count: media.length,
    vault_item_id: firstId(media.filter((item) => !isPreview(item))) ?? row.vault_item_id,
    preview_vault_item_id: firstId(media.filter(isPreview)) ?? row.preview_vault_item_id,
  };
}

export interface ScriptFilter {
  agencyId: number;
  /**
   * Either "all" or one creator's id; the latter still lets the agency's shared scripts through.
   */
  scope: Scope;
  /** A category or a whole tag; empty or "All" for every script. */
  category: string;
  /** A text that the title, the message, the notes or the tags contain. */
  search: string;
}

/** One page of scripts, newest first, with one row more when there are more, and the number of all. */
export function listScripts(db: Reader, filter: ScriptFilter, page: PageRequest) {
  const { agencyId, scope, category, search } = filter;
  // Conditions that don't apply are false or empty and drop out; the agency's stays, so the WHERE
  // is never empty. The column names are bare because both queries below use this text on the
  // scripts table alone.
  const where = [
    'agency_id = @agencyId',
    scope !== 'all' && '(creator_id = @creatorId OR creator_id IS NULL)',
    category && category !== 'All' && '(category = @category OR instr(tags, @tag) > 0)',
    search &&
      `(instr(fold(title), @search) > 0 OR instr(fold(body), @search) > 0
        OR instr(fold(internal_notes), @search) > 0 OR instr(fold(tags), @search) > 0)`,
  ]
    .filter(Boolean)
    .join(' AND ');
  // The category in JSON quotes matches a whole tag: "VIP" with its quotes isn't found in ["VIP
  // guests"]. The search is in lower case to meet the folded columns.
  const params = {
    agencyId,
    creatorId: scope === 'all' ? null : Number(scope),
    category,
    tag: JSON.stringify(category),
    search: search.toLowerCase(),
  };
  // The inner query picks the page, the outer one joins the vault. IN keeps no order, so the same
  // order stands in both. A limit of 2 reads 3 rows, and the third tells that another page
  // follows.
  const rows = db.all<JoinedScript>(
    `${selectScripts}
     WHERE s.id IN (
       SELECT id FROM scripts WHERE ${where} ORDER BY created_at DESC, title, id LIMIT @limit OFFSET @offset)
     ORDER BY s.created_at DESC, s.title, s.id`,
    { ...params, limit: page.limit + 1, offset: page.offset },
  );
  return {
    rows: rows.map(formatScriptRow),
    total: db.value<number>(`SELECT COUNT(*) FROM scripts WHERE ${where}`, params)!,
  };
}
