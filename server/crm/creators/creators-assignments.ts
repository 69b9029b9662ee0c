/*
 * Keeps the list of members who work on a creator. Reading and writing both go through the
 * agency's active memberships, so an assignment row whose member has since left or been
 * deactivated is not listed. Replacing clears the list and then uses the same insert as adding.
 */
import { toNullableInt } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';

export interface Assignee {
  id: number;
  email: string;
  display_name: string;
  role: string;
}

/** The members who work on the creator. */
export const creatorAssignments = (db: Reader, creatorId: number, agencyId: number): Assignee[] =>
  db.all<Assignee>(
    `SELECT u.id, u.email, u.display_name, m.role FROM creator_employee_assignments a
     JOIN users u ON u.id = a.user_id
     JOIN agency_memberships m ON m.user_id = a.user_id AND m.agency_id = ? AND m.status = 'active'
     WHERE a.creator_id = ? ORDER BY u.display_name, u.id`,
    [agencyId, creatorId],
  );

/** Assigns those of the users who are active members of the agency; the others are passed over. */
export function assignCreator(db: Writer, creatorId: number, agencyId: number, userIds: unknown[]): void {
  // Ids that come out as null or 0 are dropped, and the rest travel as one JSON array: [0, 7, 7]
  // becomes [7,7] and assigns user 7 once. Existing assignments are left alone.
  db.run(
    `INSERT OR IGNORE INTO creator_employee_assignments (creator_id, user_id)
     SELECT ?, user_id FROM agency_memberships
     WHERE agency_id = ? AND status = 'active' AND user_id IN (SELECT value FROM json_each(?))`,
    [creatorId, agencyId, JSON.stringify(userIds.map(toNullableInt).filter(Boolean))],
  );
}

export function replaceAssignments(
  db: Writer,
  creatorId: number,
  agencyId: number,
  userIds: unknown[],
): void {
  // One transaction, so a failing insert brings the old list back. An empty list unassigns
  // everybody.
  db.transaction(() => {
    db.run('DELETE FROM creator_employee_assignments WHERE creator_id = ?', [creatorId]);
    assignCreator(db, creatorId, agencyId, userIds);
  });
}
