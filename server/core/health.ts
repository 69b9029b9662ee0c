import { statfsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { RequestHandler } from 'express';
import { serviceProof } from '../../shared/service-proof.ts';
import type { Settings } from '../base/settings.ts';
import type { Reader } from '../store/database.ts';

/** What the largest changes take. With less, some are stored and others aren't. */
const leastFreeBytes = 4 * 1024 * 1024;

function freeBytesBeside(databasePath: string): number {
  if (databasePath === ':memory:') return Infinity;
  try {
    const { bavail, bsize } = statfsSync(dirname(databasePath));
    return bavail * bsize;
  } catch {
    return Infinity; // Not every disk tells.
  }
}

/**
 * Whether the service works: 200 also when the database isn't ready. A shell that hasn't started this service itself
 * brings a challenge, and gets the proof that the service knows the internal token.
 */
export function healthRoute(deps: {
  db: Reader;
  settings: Settings;
  keptWork: { readonly isFailing: boolean };
}): RequestHandler {
  const { internalApiToken, port, cloudDatabaseUrl, databasePath } = deps.settings;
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
      ...(freeBytesBeside(databasePath) < leastFreeBytes && { diskFull: true }),
      ...(deps.keptWork.isFailing && { workAtRisk: true }),
      ...(provable && { proof: serviceProof(internalApiToken, port, challenge) }),
    });
  };
}
