import { randomBytes } from 'node:crypto';

/** Settled once at the start, before anything else runs. */
export interface Configuration {
  /** What the window shows, and where the shell finds the service. */
  appUrl: string;
  appOrigin: string;
  appPort: number;
  /** Proves to the service that a call comes from the shell. */
  internalApiToken: string;
}

export function readConfiguration(env: NodeJS.ProcessEnv): Configuration {
  const configuredPort = env.PORT ? Number(env.PORT) : 3000;
  if (!Number.isSafeInteger(configuredPort) || configuredPort < 1024 || configuredPort > 65535) {
    throw new Error(
      `DOVRA_PORT_INVALID: PORT must be an integer between 1024 and 65535 (received ${env.PORT ?? ''})`,
    );
  }
  // The service listens on this one address; the name `localhost` may lead to another, where anybody may listen.
  const appUrl = (env.CRM_APP_URL || `http://127.0.0.1:${configuredPort}`).replace(
    /^http:\/\/localhost(?=[:/]|$)/i,
    'http://127.0.0.1',
  );
  const { origin, port, protocol } = new URL(appUrl);
  const appPort = Number(port) || (protocol === 'https:' ? 443 : 80);
  if (env.CRM_APP_URL && env.PORT && appPort !== configuredPort) {
    throw new Error(`DOVRA_PORT_MISMATCH: CRM_APP_URL uses port ${appPort} but PORT is ${configuredPort}`);
  }
  const internalApiToken = env.DOVRA_INTERNAL_API_TOKEN || randomBytes(32).toString('hex');
  return { appUrl, appOrigin: origin, appPort, internalApiToken };
}
