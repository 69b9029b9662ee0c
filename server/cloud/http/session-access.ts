/*
 * Tells which creators and people belong to each agency, and which agencies have been deleted.
 * `tell` reads the database anew for each request, drops the agencies that `isConfirmed` turns
 * down, and builds an entry for each of the others. Deletions can't be read from the database
 * afterwards, so `noteDeleted` gathers their namespaces in memory, and later answers include them.
 */
import type { RequestHandler } from 'express';
import { sessionNamespace } from '../../../shared/fansly/partitions.ts';
import type { AgencyAccess, SessionAccess } from '../../../shared/fansly/session-access.ts';
import { hashToken } from '../../auth/tokens.ts';
import type { Clock } from '../../base/clock.ts';
import type { Settings } from '../../base/settings.ts';
import type { Reader } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import type { WorkspaceTies } from '../exchange/ties.ts';

/**
 * Tells the shell who may work with which creator, so that it can erase the Fansly sign-ins that are nobody's any more.
 * Of an agency whose copy is in the cloud it tells only while the cloud has confirmed the workspace of late: what is
 * missing before the first download, or during an outage, isn't gone.
 */
export function createSessionAccess(deps: {
  db: Reader;
  clock: Clock;
  ties: Pick<WorkspaceTies, 'get'>;
  settings: Pick<Settings, 'cloudOnlyDesktop' | 'stateVerifiedGraceMs'>;
}) {
  const { db, clock, ties, settings } = deps;
  // Lives as long as this object and is never emptied, so each answer repeats the deletions noted
  // so far. An agency noted twice is told once.
  const deleted = new Set<string>();

  function isConfirmed(agencyId: number): boolean {
    const tie = ties.get(agencyId);
    // With a tie, only the age of its last confirmation counts. A `verifiedAt` of -Infinity gives
    // an infinite age and so fails.
    if (tie) return clock.steady() - tie.verifiedAt < settings.stateVerifiedGraceMs;
    // Without a tie, a workspace in a file is believed only if no cloud revision is stored for it.
    // In cloud-only mode none is.
    const isInCloud = db.get('SELECT 1 FROM cloud_revisions WHERE agency_id = ?', [agencyId]) !== undefined;
    return !settings.cloudOnlyDesktop && !isInCloud;
  }

  function accessTo(agencyId: number, namespace: string): AgencyAccess {
    const creatorIds = db
      .all<{ id: number }>(
        `SELECT id FROM creators WHERE agency_id = ? AND platform_creator_id <> ? AND status <> 'removed'`,
        [agencyId, PLACEHOLDER_CREATOR_ID],
      )
      .map(({ id }) => id);
    const people = db.all<{
      email: string;
      isOwner: 0 | 1;
      isSignedIn: 0 | 1;
      /**
       * One 'assigned' or 'unassigned' entry among the person's creators is enough for 1, and
       * entries of other kinds alone give 0. With no entry at all MAX is NULL, which COALESCE
       * turns into 1.
       */
      isInTeam: 0 | 1;
      assigned: string;
    }>(
      `SELECT u.email, m.role = 'owner' AND m.status = 'active' AS isOwner,
         EXISTS (SELECT 1 FROM user_sessions s
           WHERE s.user_id = u.id AND s.agency_id = m.agency_id AND s.expires_at > @now) AS isSignedIn,
         m.status = 'active' AND (SELECT COALESCE(MAX(a.status IN ('assigned', 'unassigned')), 1)
           FROM creator_access a JOIN creators c ON c.id = a.creator_id
           WHERE a.email = u.email AND c.agency_id = m.agency_id) AS isInTeam,
         (SELECT json_group_array(a.creator_id) FROM creator_employee_assignments a
           WHERE a.user_id = u.id AND m.status = 'active') AS assigned
       FROM agency_memberships m JOIN users u ON u.id = m.user_id WHERE m.agency_id = @agencyId`,
      { agencyId, now: clock.now() },
    );
    return {
      namespace,
      creatorIds,
      people: people.map(({ email, isOwner, isSignedIn, isInTeam, assigned }) => {
        // The assignments aren't limited to this agency or to creators still in use, so the filter
        // below does that. With `creatorIds` [3, 5] and `own` [5, 9] a member gets [5], and an
        // owner gets [3, 5].
        const own = JSON.parse(assigned) as number[];
        return {
          id: hashToken(email.toLowerCase()),
          role: isOwner ? 'owner' : 'member',
          isSignedIn: Boolean(isSignedIn),
          isInTeam: Boolean(isOwner || isInTeam),
          creatorIds: creatorIds.filter((id) => isOwner || own.includes(id)),
        };
      }),
    };
  }

  const namespaceOf = (agencyId: number) =>
    db.value<string>('SELECT session_namespace FROM agencies WHERE id = ?', [agencyId]);

  const tell: RequestHandler = (_request, response) => {
    // An unconfirmed agency is left out altogether. Told with empty lists, it would look as if
    // nobody had access any more.
    const agencies = db
      .all<{ id: number }>(`SELECT id FROM agencies WHERE session_namespace <> ''`)
      .filter(({ id }) => isConfirmed(id))
      .map(({ id }) => accessTo(id, sessionNamespace(namespaceOf(id))));
    response.json({ agencies, deleted: [...deleted] } satisfies SessionAccess);
  };

  return {
    tell,
    /** To be called while the agency's row is still there. */
    noteDeleted(agencyId: number): void {
      // Goes through the same `sessionNamespace` as the entries in `tell`, so that the shell can
      // compare the two.
      const namespace = namespaceOf(agencyId);
      if (namespace) deleted.add(sessionNamespace(namespace));
    },
  };
}
