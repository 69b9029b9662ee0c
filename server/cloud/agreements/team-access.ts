import { randomBytes } from 'node:crypto';
import { hashToken } from '../../auth/tokens.ts';
import type { Clock } from '../../base/clock.ts';
import { safeJsonArray } from '../../base/values.ts';
import type { Value, Writer } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';

// Accounts and their ids belong to one machine, but whom an owner lets work with a creator has to hold on all of them.
// So each machine keeps a record by e-mail address, which travels with the workspace:
//
// - Before the workspace is saved or replaced, whatever was changed here since is noted in the record.
// - Of two records the later change holds, creator by creator. A copy without one, as older versions save it, thereby
//   takes nothing away and gives nothing back.
// - Then members, assignments and invitations are brought in line with the record. They alone decide what a request may
//   see, as on a machine without a cloud.
//
// Nothing in the record lets anybody sign in: that takes the cloud's word on who they are.

export type TeamAccess = ReturnType<typeof createTeamAccess>;

/** Rows of the record that an earlier run has left, and its other changes, which tell of the creators that it added. */
interface LeftAccess {
  access: readonly Record<string, Value>[];
  changes: readonly { table: string; now?: Record<string, Value> }[];
}

const people = `users u JOIN agency_memberships m ON m.user_id = u.id AND m.agency_id = @agencyId`;
const ofAgency = `(SELECT id FROM creators WHERE agency_id = @agencyId AND platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}')`;
/** Addresses that the cloud has confirmed to belong to somebody signed in here. */
const signedInHere = `(SELECT u.email FROM ${people} AND m.status = 'active'
  JOIN user_sessions s ON s.user_id = u.id AND s.agency_id = @agencyId AND s.from_cloud = 1 AND s.expires_at > @now)`;
const withStatus = (...statuses: string[]) =>
  `(SELECT email FROM creator_access WHERE creator_id IN ${ofAgency}
    AND status IN (${statuses.map((status) => `'${status}'`).join()}))`;
/** Where two changes are equally late, less access holds. */
const strictness = (status: string) =>
  `CASE ${status} WHEN 'removed' THEN 3 WHEN 'unassigned' THEN 2 WHEN 'assigned' THEN 1 ELSE 0 END`;

/** Of two records the later change holds. */
const unlessLater = `ON CONFLICT DO UPDATE SET status = excluded.status, expires_at = excluded.expires_at,
    display_name = excluded.display_name, version = excluded.version
  WHERE excluded.version > there.version OR excluded.version = there.version
    AND ${strictness('excluded.status')} > ${strictness('there.status')}`;

export function createTeamAccess({ db, clock }: { db: Writer; clock: Clock }) {
  /** Notes in the record what was changed on this machine. */
  function note(agencyId: number): void {
    db.transaction(() => {
      db.run(
        `INSERT INTO creator_access (creator_id, email, display_name, status, expires_at)
         SELECT a.creator_id, u.email, u.display_name, 'assigned', NULL FROM ${people}
           JOIN creator_employee_assignments a ON a.user_id = u.id
         WHERE m.status = 'active' AND a.creator_id IN ${ofAgency}
         UNION ALL
         SELECT DISTINCT id.value, LOWER(i.email), i.display_name, 'invited', i.expires_at
         FROM employee_invitations i, json_each(i.creator_ids) id
         WHERE i.agency_id = @agencyId AND i.status = 'pending' AND id.value IN ${ofAgency} AND NOT EXISTS (
           SELECT 1 FROM ${people} AND m.status = 'active' JOIN creator_employee_assignments a ON a.user_id = u.id
           WHERE u.email = LOWER(i.email) AND a.creator_id = id.value)
         ON CONFLICT DO UPDATE SET status = excluded.status, expires_at = excluded.expires_at,
           display_name = COALESCE(excluded.display_name, display_name), version = version + 1
         WHERE status <> excluded.status OR expires_at IS NOT excluded.expires_at`,
        { agencyId },
      );
      db.run(
        `UPDATE creator_access AS noted SET version = version + 1, expires_at = NULL,
           status = CASE WHEN status = 'assigned' AND email IN (SELECT u.email FROM ${people} AND m.status = 'active')
             THEN 'unassigned' ELSE 'removed' END
         WHERE creator_id IN ${ofAgency} AND CASE status
           WHEN 'assigned' THEN NOT EXISTS (
             SELECT 1 FROM ${people} AND m.status = 'active' JOIN creator_employee_assignments a ON a.user_id = u.id
             WHERE u.email = noted.email AND a.creator_id = noted.creator_id)
           WHEN 'invited' THEN NOT EXISTS (
             SELECT 1 FROM employee_invitations i, json_each(i.creator_ids) id
             WHERE i.agency_id = @agencyId AND i.status = 'pending' AND LOWER(i.email) = noted.email
               AND id.value = noted.creator_id)
           WHEN 'unassigned' THEN email NOT IN (SELECT u.email FROM ${people} AND m.status = 'active')
         END`,
        { agencyId },
      );
    });
  }

  /** Brings this machine in line with the record. Answers whether that has changed the record. */
  function follow(agencyId: number): boolean {
    const params = { agencyId, now: clock.now() };
    return db.transaction(() => {
      // Nobody is both a member and invited: removing the member would leave the invitation.
      const takenUp = db.run(
        `UPDATE creator_access SET status = 'assigned', expires_at = NULL, version = version + 1,
           display_name = COALESCE((SELECT display_name FROM users u WHERE u.email = creator_access.email), display_name)
         WHERE creator_id IN ${ofAgency} AND status = 'invited' AND expires_at > @now
           AND (email IN ${signedInHere} OR email IN ${withStatus('assigned', 'unassigned')})`,
        params,
      ).changes;
      followMembers(params);
      followInvitations(params);
      return takenUp > 0;
    });
  }

  function followMembers(params: { agencyId: number; now: string }): void {
    const { agencyId } = params;
    const members = withStatus('assigned', 'unassigned');
    db.run(
      `INSERT INTO users (email, password_hash, display_name)
       SELECT email, '', COALESCE(MAX(display_name), email) FROM creator_access
       WHERE email IN ${members} AND email NOT IN (SELECT email FROM users) GROUP BY email`,
      { agencyId },
    );
    db.run(
      `INSERT INTO agency_memberships (agency_id, user_id, role)
       SELECT @agencyId, id, 'manager' FROM users WHERE email IN ${members}
       ON CONFLICT DO UPDATE SET role = excluded.role, status = 'active' WHERE status <> 'active'`,
      { agencyId },
    );
    // Whom the cloud counts among the agency's may stay signed in, without any creator.
    db.run(
      `UPDATE agency_memberships SET status = 'removed'
       WHERE agency_id = @agencyId AND role <> 'owner' AND status = 'active' AND user_id IN (
         SELECT id FROM users WHERE email IN ${withStatus('invited', 'removed')}
           AND email NOT IN ${members} AND email NOT IN ${signedInHere})`,
      params,
    );
    const assigned = `SELECT a.creator_id, u.id FROM ${people}
      JOIN creator_access a ON a.email = u.email AND a.status = 'assigned' AND a.creator_id IN ${ofAgency}`;
    db.run(
      `DELETE FROM creator_employee_assignments
       WHERE creator_id IN ${ofAgency} AND (creator_id, user_id) NOT IN (${assigned})`,
      { agencyId },
    );
    db.run(`INSERT OR IGNORE INTO creator_employee_assignments (creator_id, user_id) ${assigned}`, {
      agencyId,
    });
  }

  /** An invitation from another machine can be seen and cancelled here. Its link stays where it was made. */
  function followInvitations({ agencyId, now }: { agencyId: number; now: string }): void {
    const creators = new Set(
      db
        .all<{ id: number }>(`SELECT id FROM creators WHERE id IN ${ofAgency}`, { agencyId })
        .map(({ id }) => id),
    );
    const invited = new Map(
      db
        .all<{ email: string; name: string | null; expiresAt: string; ids: string }>(
          `SELECT email, MAX(display_name) AS name, MAX(expires_at) AS expiresAt, json_group_array(creator_id) AS ids
           FROM creator_access WHERE creator_id IN ${ofAgency} AND status = 'invited' GROUP BY email`,
          { agencyId },
        )
        .map((invitation) => [invitation.email, invitation]),
    );
    const pending = db.all<{ id: number; email: string; expires_at: string; creator_ids: string }>(
      `SELECT id, LOWER(email) AS email, expires_at, creator_ids FROM employee_invitations
       WHERE agency_id = ? AND status = 'pending'`,
      [agencyId],
    );
    const over: number[] = [];
    for (const { id, email, expires_at, creator_ids } of pending) {
      const { expiresAt = expires_at, ids = '[]' } = invited.get(email) ?? {};
      invited.delete(email);
      // Creators who were added here are put back on top of another device's copy, which knows nothing of them.
      const added = safeJsonArray(creator_ids).filter((creator) => !creators.has(Number(creator)));
      const all = [...safeJsonArray(ids), ...added];
      if (!all.length) over.push(id);
      else {
        db.run('UPDATE employee_invitations SET expires_at = ?, creator_ids = ? WHERE id = ?', [
          expiresAt,
          JSON.stringify(all),
          id,
        ]);
      }
    }
    for (const { email, name, expiresAt, ids } of invited.values()) {
      db.run(
        `INSERT INTO employee_invitations (agency_id, email, display_name, token_hash, expires_at, creator_ids)
         VALUES (?, ?, ?, ?, ?, ?)`,
        [agencyId, email, name, hashToken(randomBytes(32).toString('hex')), expiresAt, ids],
      );
    }
    db.run(
      `UPDATE employee_invitations SET
         status = CASE WHEN LOWER(email) IN ${withStatus('assigned', 'unassigned')} THEN 'accepted' ELSE 'cancelled' END,
         accepted_at = CASE WHEN LOWER(email) IN ${withStatus('assigned', 'unassigned')} THEN @now END
       WHERE id IN (SELECT value FROM json_each(@over))`,
      { agencyId, now, over: JSON.stringify(over) },
    );
  }

  return {
    note,
    follow,
    /** Both, for rows that stay. Answers whether others have to hear of it. */
    update(agencyId: number): boolean {
      note(agencyId);
      return follow(agencyId);
    },
    /**
     * Adds to the record in another schema, which is about to take the place of this one, what is later here. Answers
     * whether there was anything.
     */
    mergeInto(staged: (table: string) => string): boolean {
      const { changes } = db.run(
        `INSERT INTO ${staged('creator_access')} AS there SELECT here.* FROM creator_access here
         JOIN creators c ON c.id = here.creator_id
         JOIN ${staged('creators')} USING (id, agency_id, created_at) WHERE true ${unlessLater}`,
      );
      return changes > 0;
    },
    /** Adds what an earlier run of the service has left, once its creators are back, and follows it. */
    bringBack(agencyId: number, { access, changes }: LeftAccess): void {
      // Another device may have added the same creator meanwhile, under another id.
      const ids = new Map<Value | undefined, number | undefined>();
      for (const { table, now } of changes) {
        if (table !== 'creators' || !now) continue;
        const isHer =
          'agency_id = @agency_id AND platform = @platform AND platform_creator_id = @platform_creator_id';
        ids.set(now.id, db.value<number>(`SELECT id FROM creators WHERE ${isHer}`, now));
      }
      const rows = access.map((row) => ({ ...row, creator_id: ids.get(row.creator_id) ?? row.creator_id }));
      const names = ['creator_id', 'email', 'display_name', 'status', 'expires_at', 'version'];
      // An assignment makes a member, so it would bring back somebody who has been removed since.
      const isOut = `value ->> 'status' IN ('assigned', 'unassigned') AND value ->> 'email' IN ${withStatus('removed')}
        AND value ->> 'email' NOT IN ${withStatus('assigned', 'unassigned', 'invited')}`;
      db.run(
        `INSERT INTO creator_access AS there (${names.join()})
         SELECT ${names.map((name) => `value ->> '${name}'`).join()} FROM json_each(@rows)
         WHERE value ->> 'creator_id' IN ${ofAgency} AND NOT (${isOut}) ${unlessLater}`,
        { agencyId, rows: JSON.stringify(rows) },
      );
      follow(agencyId);
    },
  };
}
