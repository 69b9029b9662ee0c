import type { RequestHandler } from 'express';
import type { Reader } from '../store/database.ts';

/** What the desktop shell polls while the service starts: 200 also when the database isn't ready. */
export function healthRoute(deps: { db: Reader; cloudDatabaseConfigured: boolean }): RequestHandler {
  const ready = () => {
    try {
      return deps.db.value('SELECT 1') === 1;
    } catch {
      return false;
    }
  };
  return (_request, response) => {
    const databaseReady = ready();
    response.json({
      ok: databaseReady,
      service: 'dovra-crm',
      databaseReady,
      cloudDatabaseConfigured: deps.cloudDatabaseConfigured,
    });
  };
}
