/*
 * Lists an agency's people and takes somebody's access away. The agency comes from the session, so
 * both routes work only on the caller's own. A removal changes the local rows in one transaction,
 * is then recorded and mirrored to the cloud, and answers with the fresh list. The two exported
 * functions do the database work and need no request.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../auth/audit.ts';
import { signedIn } from '../auth/context.ts';
import type { Sessions } from '../auth/sessions.ts';
import { refuse } from '../base/errors.ts';
import type { AccountMirror } from '../base/ports.ts';
import { toNullableInt } from '../base/values.ts';
import type { Reader, Writer } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';

/** An agency's employees as their owner sees them and removes them. */
export function createTeamRoutes(deps: {
  db: Writer;
  sessions: Sessions;
  audit: Audit;
  accountMirror: AccountMirror;
}) {
  const { db, sessions, audit, accountMirror } = deps;

  return { list, remove } satisfies Record<string, RequestHandler>;

  function list(request: Request, response: Response): void {
    response.json(employeesForAgency(db, signedIn(request).agency.id));
  }

  async function remove(request: Request, response: Response): Promise<void> {
    const { user, agency } = signedIn(request);
    const userId = toNullableInt(request.params.id);
    if (userId === user.id) refuse(400, 'You cannot remove your own access');
    // Looked up within this agency, so the id of somebody who works only elsewhere gives a 404.
    // The status isn't asked for: a member already marked as removed is still found, and removing
    // them again goes through.
    const role = db.value<string>('SELECT role FROM agency_memberships WHERE agency_id = ? AND user_id = ?', [
      agency.id,
      userId,
    ]);
    if (!userId || role === undefined) refuse(404, 'Employee was not found');
    if (role === 'owner') refuse(400, 'The workspace owner cannot be removed here');

    removeMember({ db, sessions }, agency.id, userId);
    audit(request, 'employee.removed', { userId });
    await accountMirror.mirrorAccountToCloud({ agencyId: agency.id });
    response.json({ ok: true, employees: employeesForAgency(db, agency.id) });
  }
}

/** Ends somebody's access to the agency at once. The account stays. */
export function removeMember(
  { db, sessions }: { db: Writer; sessions: Sessions },
  agencyId: number,
  userId: number,
): void {
  // In one transaction, so that nobody is left with a session but without a membership.
  // Assignments are deleted only for this agency's creators; those at other agencies stay. The
  // membership row is kept and marked, which is enough to hide it from the list and from a local
  // sign-in.
  db.transaction(() => {
    db.run(
      `DELETE FROM creator_employee_assignments
       WHERE user_id = ? AND creator_id IN (SELECT id FROM creators WHERE agency_id = ?)`,
      [userId, agencyId],
    );
    db.run(`UPDATE agency_memberships SET status = 'removed' WHERE agency_id = ? AND user_id = ?`, [
      agencyId,
      userId,
    ]);
    sessions.endSessionsOfMember(userId, agencyId);
  });
}

/** The agency's active members, then the invitations that nobody has accepted yet, expired ones too. */
export function employeesForAgency(db: Reader, agencyId: number): object[] {
  // Owners come first, then managers, then everybody else, each group by name. The placeholder
  // creator is left out of the count, so a member assigned to it and two others shows 2.
  const members = db.all<object>(
    `SELECT 'member' AS kind, u.id, u.email, u.display_name, m.role, m.status, m.created_at,
            (SELECT COUNT(*) FROM creator_employee_assignments a JOIN creators c ON c.id = a.creator_id
             WHERE a.user_id = u.id AND c.agency_id = m.agency_id AND c.platform_creator_id <> @placeholder
            ) AS assigned_creator_count
     FROM agency_memberships m JOIN users u ON u.id = m.user_id
     WHERE m.agency_id = @agencyId AND m.status = 'active'
     ORDER BY CASE m.role WHEN 'owner' THEN 0 WHEN 'manager' THEN 1 ELSE 2 END, u.display_name, u.id`,
    { agencyId, placeholder: PLACEHOLDER_CREATOR_ID },
  );
  // Shares the members' columns so that one list can hold both, with a fixed 0 for assignments and
  // the email where there is no name. The ids come from another table and may equal a user's id;
  // kind tells them apart.
  const invitations = db.all<object>(
    `SELECT 'invitation' AS kind, id, email, COALESCE(display_name, email) AS display_name, role, status,
            created_at, 0 AS assigned_creator_count, creator_ids, email_delivery_status, email_delivery_error
     FROM employee_invitations
     WHERE agency_id = ? AND status = 'pending'
     ORDER BY created_at DESC, id DESC`,
    [agencyId],
  );
  return [...members, ...invitations];
}
