import { createHmac } from 'node:crypto';

/**
 * How a service that the shell hasn't started itself proves that it knows the internal token, without telling it. The
 * port is a part of it, so that a program on this port can't pass on the answer of a service on another one.
 */
export const serviceProof = (internalApiToken: string, port: number, challenge: string): string =>
  createHmac('sha256', internalApiToken).update(`dovra-service:${port}:${challenge}`).digest('hex');
