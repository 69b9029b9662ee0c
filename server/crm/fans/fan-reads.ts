import type { Request } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { refuse } from '../../base/errors.ts';
import { toNullableInt } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { EventRow, FanRow, MediaSaleRow, MessageRow, NoteRow, TagRow } from '../../store/rows.ts';

/** A fan with everything that the customer panel shows. */
export interface FanDetails extends FanRow {
  creator_name: string | null;
  creator_handle: string | null;
  platform_creator_id: string;
  tags: TagRow[];
  notes: (NoteRow & { author_name: string | null })[];
  messages: MessageRow[];
  events: EventRow[];
  mediaEvents: (MediaSaleRow & { media_title: string | null })[];
}

/** The details of a fan whose creator belongs to the agency, else null. */
export function fanDetails(db: Reader, fanId: number, agencyId: number): FanDetails | null {
  const fan = db.get<
    Pick<FanDetails, keyof FanRow | 'creator_name' | 'creator_handle' | 'platform_creator_id'>
  >(
    `SELECT f.*, c.display_name AS creator_name, c.handle AS creator_handle, c.platform_creator_id
     FROM fans f JOIN creators c ON c.id = f.creator_id
     WHERE f.id = ? AND c.agency_id = ?`,
    [fanId, agencyId],
  );
  if (!fan) return null;
  return {
    ...fan,
    tags: db.all(
      `SELECT t.id, t.agency_id, t.name, t.color FROM fan_tags ft JOIN tags t ON t.id = ft.tag_id
       WHERE ft.fan_id = ? ORDER BY t.name`,
      [fanId],
    ),
    notes: db.all(
      `SELECT n.*, u.display_name AS author_name FROM notes n LEFT JOIN users u ON u.id = n.author_user_id
       WHERE n.fan_id = ? AND n.deleted_at IS NULL ORDER BY n.created_at DESC, n.id DESC LIMIT 20`,
      [fanId],
    ),
    messages: db.all('SELECT * FROM messages WHERE fan_id = ? ORDER BY created_at, id LIMIT 120', [fanId]),
    events: db.all('SELECT * FROM events WHERE fan_id = ? ORDER BY created_at DESC, id DESC LIMIT 20', [
      fanId,
    ]),
    mediaEvents: db.all(
      `SELECT s.*, v.title AS media_title FROM media_sales s LEFT JOIN vault_items v ON v.id = s.vault_item_id
       WHERE s.fan_id = ? ORDER BY s.sold_at DESC, s.id DESC`,
      [fanId],
    ),
  };
}

/**
 * The fan with this id, from a path or a body, when the signed-in member may work with it. One out of reach is
 * refused exactly like one that doesn't exist.
 */
export function requireFanAccess(
  deps: { db: Reader; scope: AccessScope },
  request: Request,
  fanId: unknown,
): FanRow {
  const id = toNullableInt(fanId);
  const fan = id === null ? undefined : deps.db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [id]);
  if (!fan || !deps.scope.canOperateCreator(signedIn(request), fan.creator_id)) refuse(404, 'Fan not found');
  return fan;
}
