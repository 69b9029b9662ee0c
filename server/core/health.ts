import type { RequestHandler } from 'express';
import { serviceProof } from '../../shared/service-proof.ts';
import type { Settings } from '../base/settings.ts';
import type { Reader } from '../store/database.ts';

/**
 * Whether the service works: 200 also when the database isn't ready. A shell that hasn't started this service itself
 * brings a challenge, and gets the proof that the service knows the internal token.
 */
export function healthRoute(deps: { db: Reader; settings: Settings }): RequestHandler {
  const { internalApiToken, port, cloudDatabaseUrl } = deps.settings;
  const ready = () => {
    try {
      return deps.db.value('SELECT 1') === 1;
    } catch {
      return false;
    }
  };
  return ({ query: { challenge } }, response) => {
    const databaseReady = ready();
    const provable = internalApiToken && typeof challenge === 'string' && challenge;
    response.json({
      ok: databaseReady,
      service: 'dovra-crm',
      databaseReady,
      cloudDatabaseConfigured: Boolean(cloudDatabaseUrl),
      ...(provable && { proof: serviceProof(internalApiToken, port, challenge) }),
    });
  };
}
