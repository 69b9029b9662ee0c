import { randomBytes, timingSafeEqual } from 'node:crypto';
import { serviceProof } from '../../shared/service-proof.ts';
import type { Configuration } from '../configuration.ts';

interface Health {
  service?: unknown;
  databaseReady?: unknown;
  proof?: unknown;
}

async function readHealth(address: URL, http: typeof fetch): Promise<Health | null> {
  try {
    const response = await http(address, { signal: AbortSignal.timeout(2_000) });
    const health = (await response.json()) as Health | null;
    return response.ok && health?.service === 'dovra-crm' && health.databaseReady === true ? health : null;
  } catch {
    return null;
  }
}

/** Whether something at this address says that it is a service of ours and has its database. It may be anybody. */
export const saysItIsService = async (url: string, http: typeof fetch): Promise<boolean> =>
  (await readHealth(new URL('/api/health', url), http)) !== null;

/** Whether the service at the app's address knows the internal token. It is asked for a proof, and never told the token. */
export async function isOurService(
  { appUrl, appPort, internalApiToken }: Configuration,
  http: typeof fetch,
): Promise<boolean> {
  const challenge = randomBytes(32).toString('hex');
  const health = await readHealth(new URL(`/api/health?challenge=${challenge}`, appUrl), http);
  const expected = Buffer.from(serviceProof(internalApiToken, appPort, challenge));
  const proof = Buffer.from(String(health?.proof));
  return proof.length === expected.length && timingSafeEqual(proof, expected);
}
