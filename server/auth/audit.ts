import type { Request } from 'express';
import type { Writer } from '../store/database.ts';
import type { ActiveAgencyId } from './guards.ts';

/** Adds one row to the audit trail. Actions are dotted and lower case, for example `employee.invited`. */
export type Audit = (request: Request, action: string, metadata?: object) => void;

export const createAudit =
  (db: Writer, activeAgencyId: ActiveAgencyId): Audit =>
  (request, action, metadata) =>
    recordAudit(db, {
      agencyId: activeAgencyId(request),
      userId: request.auth?.user.id ?? null,
      action,
      metadata,
    });

/** The same for what happens without a session, such as a password reset. */
export function recordAudit(
  db: Writer,
  entry: { agencyId: number | null; userId: number | null; action: string; metadata?: object },
): void {
  db.run('INSERT INTO audit_logs (agency_id, user_id, action, metadata) VALUES (?, ?, ?, ?)', [
    entry.agencyId,
    entry.userId,
    entry.action,
    JSON.stringify(entry.metadata ?? {}),
  ]);
}
