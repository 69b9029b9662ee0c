import type { Request } from 'express';
import type { Writer } from '../store/database.ts';
import type { ActiveAgencyId } from './guards.ts';

/** Adds one row to the audit trail. Actions are dotted and lower case, for example `employee.invited`. */
export type Audit = (request: Request, action: string, metadata?: object) => void;

export const createAudit =
  (db: Writer, activeAgencyId: ActiveAgencyId): Audit =>
  (request, action, metadata = {}) => {
    db.run('INSERT INTO audit_logs (agency_id, user_id, action, metadata) VALUES (?, ?, ?, ?)', [
      activeAgencyId(request),
      request.auth?.user.id ?? null,
      action,
      JSON.stringify(metadata),
    ]);
  };
