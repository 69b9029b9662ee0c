/*
 * Lists the agencies of the signed-in user and founds new ones. Both handlers take the user from
 * the request's session context and answer in the shape that `publicAgency` gives. Founding writes
 * everything local in one transaction and turns to the account mirror only afterwards, before it
 * answers.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../auth/audit.ts';
import { signedIn } from '../auth/context.ts';
import { publicAgency } from '../auth/public-shapes.ts';
import { refuse } from '../base/errors.ts';
import type { AccountMirror } from '../base/ports.ts';
import { toText } from '../base/values.ts';
import { uniqueAgencySlug } from '../cloud/account-service/agency-slugs.ts';
import type { Writer } from '../store/database.ts';
import { newSessionNamespace, seedScriptsForAgency } from '../store/defaults.ts';
import type { AgencyRow } from '../store/rows.ts';
import { readBody } from './account-input.ts';

/** The agencies that a user belongs to, and founding a further one. The session stays in its own agency. */
export function createAgencyRoutes(deps: { db: Writer; audit: Audit; accountMirror: AccountMirror }) {
  const { db } = deps;

  return { list, create } satisfies Record<string, RequestHandler>;

  function list(request: Request, response: Response): void {
    const agencies = db.all<AgencyRow & { role: string }>(
      `SELECT a.*, m.role FROM agency_memberships m JOIN agencies a ON a.id = m.agency_id
       WHERE m.user_id = ? ORDER BY a.created_at, a.id`,
      [signedIn(request).user.id],
    );
    // The joined row carries the agency's columns and the member's role, so it serves as both
    // arguments.
    response.json(agencies.map((agency) => publicAgency(agency, agency)));
  }

  async function create(request: Request, response: Response): Promise<void> {
    const { user } = signedIn(request);
    const name = toText(readBody(request).name).trim();
    // The name is trimmed first, so one of nothing but spaces counts as missing.
    if (!name) refuse(400, 'Agency name is required');
    // Agency, owner membership, scripts and audit entry belong together: an agency without its
    // membership would not show up in anybody's list. The slug is chosen in here too, next to the
    // insert that takes it.
    const agency = db.transaction(() => {
      const created = db.get<AgencyRow>(
        'INSERT INTO agencies (name, slug, session_namespace) VALUES (?, ?, ?) RETURNING *',
        [name, uniqueAgencySlug(db, name), newSessionNamespace()],
      )!;
      db.run(`INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, ?, 'owner')`, [
        created.id,
        user.id,
      ]);
      seedScriptsForAgency(db, created.id);
      deps.audit(request, 'agency.created', { agencyId: created.id });
      return created;
    });
    // The transaction is over by now, so a mirror that fails doesn't undo the agency.
    await deps.accountMirror.mirrorAccountToCloud({ agencyId: agency.id });
    response.status(201).json(publicAgency(agency, { role: 'owner' }));
  }
}
