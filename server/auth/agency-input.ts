import { CodedError } from '../base/errors.ts';
import type { Reader } from '../store/database.ts';
import { requireValidAgencyId } from '../store/agencies.ts';

/** An agency id from the body of an internal call, with errors that name the field and carry a status. */
export function resolveAgencyIdInput(db: Reader, raw: unknown, label = 'agencyId'): number {
  try {
    return requireValidAgencyId(db, raw);
  } catch (error) {
    if (!(error instanceof CodedError)) throw error;
    if (error.code === 'INVALID_AGENCY_CONTEXT') {
      throw new CodedError(`${label} is required and must reference an existing agency`, error.code, 400);
    }
    if (error.code === 'AGENCY_NOT_FOUND')
      throw new CodedError(`Agency ${String(raw)} was not found`, error.code, 403);
    throw error;
  }
}
