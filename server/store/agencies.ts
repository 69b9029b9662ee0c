import { CodedError } from '../base/errors.ts';
import type { Reader } from './database.ts';

/** The id of an existing agency, whatever form it came in; throws for anything else. */
export function requireValidAgencyId(db: Reader, raw: unknown): number {
  const id = typeof raw === 'number' || typeof raw === 'string' ? Number(raw) : NaN;
  if (!Number.isSafeInteger(id) || id <= 0) {
    throw new CodedError('Invalid agency context', 'INVALID_AGENCY_CONTEXT');
  }
  if (!db.get('SELECT 1 FROM agencies WHERE id = ?', [id])) {
    throw new CodedError(`Agency ${id} was not found`, 'AGENCY_NOT_FOUND');
  }
  return id;
}
