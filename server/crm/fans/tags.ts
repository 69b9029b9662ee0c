/*
 * Puts an agency's tag on a fan and merges tags that turn out to be the same. A request is checked
 * and normalised first, then one transaction finds or makes the tag and links it, and fresh state
 * is emitted after that. The settlement handles tags that already exist twice under names that
 * fold alike, moving their fans to the lowest id.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { recordOf, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { TagRow } from '../../store/rows.ts';
import type { Settlement } from '../../store/settlement.ts';
import { requireFanAccess } from './fan-reads.ts';

/** Labels a fan with one of the agency's tags, which is made on first use. */
export function createTagRoutes(deps: { db: Writer; scope: AccessScope; freshState: FreshState }) {
  const { db } = deps;

  return { add } satisfies Record<string, RequestHandler>;

  function add(request: Request, response: Response): void {
    const agencyId = signedIn(request).agency.id;
    const fan = requireFanAccess(deps, request, request.params.id);
    const { name, color } = readTag(request.body);
    // Finding, making and linking belong together: if the link fails, no new tag is left behind
    // without a fan.
    const { tag, created } = db.transaction(() => {
      // An exact spelling wins over one in other capitals, and among equals the lowest id, so the
      // choice is the same each time.
      const known = db.get<TagRow>(
        `SELECT * FROM tags WHERE agency_id = @agencyId AND name = @name COLLATE NOCASE
         ORDER BY name = @name DESC, id LIMIT 1`,
        { agencyId, name },
      );
      const tag =
        known ??
        db.get<TagRow>('INSERT INTO tags (agency_id, name, color) VALUES (?, ?, ?) RETURNING *', [
          agencyId,
          name,
          color,
        ])!;
      // A fan who has the tag already keeps the one link. `created` therefore speaks of the tag
      // and not of the link.
      db.run('INSERT OR IGNORE INTO fan_tags (fan_id, tag_id) VALUES (?, ?)', [fan.id, tag.id]);
      return { tag, created: !known };
    });
    deps.freshState.emitState({ agencyId, fanId: fan.id, creatorId: fan.creator_id });
    response.json({ ok: true, created, tag: { id: tag.id, name: tag.name, color: tag.color } });
  }
}

/** Two machines may have made one tag, in other capitals as well. The older one stays. */
export const settleTags: Settlement = {
  name: 'tags of one name',
  settle(db, agencyId) {
    // Pairs each surplus tag with the one that stays: ids 3, 7 and 9 of one folded name give 7
    // with 3 and 9 with 3.
    const doubles = db.all<{ id: number; first: number }>(
      `SELECT id, first FROM (
         SELECT id, MIN(id) OVER (PARTITION BY fold(name)) AS first FROM tags WHERE agency_id = ?)
       WHERE id <> first`,
      [agencyId],
    );
    for (const { id, first } of doubles) {
      // Whoever has both keeps one.
      db.run('UPDATE OR IGNORE fan_tags SET tag_id = ? WHERE tag_id = ?', [first, id]);
      // Must follow the move above, which finds the fans by the id that disappears here.
      db.run('DELETE FROM tags WHERE id = ?', [id]);
    }
  },
};

function readTag(input: unknown): { name: string; color: string } {
  const body = recordOf(input);
  const name = toText(body.name).trim();
  const color = toText(body.color).trim() || '#8b5cf6';
  if (!name) refuse(400, 'Tag name is required');
  // Counts the length before inner blanks are collapsed. A tab or line break is refused here, not
  // turned into a blank.
  if (name.length > 40 || /[<>\u0000-\u001f]/.test(name)) {
    refuse(422, 'Tag name must be 1–40 plain-text characters', { field: 'name' });
  }
  if (!/^#[\da-f]{6}$/i.test(color)) {
    refuse(422, 'Tag color must be a six-digit hex color', { field: 'color' });
  }
  // Collapsing blanks and lowering the colour give one stored form, so "Big   spender" finds the
  // tag "Big spender".
  return { name: name.replace(/\s+/g, ' '), color: color.toLowerCase() };
}
