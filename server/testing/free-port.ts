import { type AddressInfo, createServer } from 'node:net';

/** A port that nobody listens on. The service's settings name its port, so it is chosen before the service starts. */
export async function freePort(): Promise<number> {
  const probe = createServer();
  await new Promise<void>((resolve) => probe.listen(0, '127.0.0.1', resolve));
  const { port } = probe.address() as AddressInfo;
  await new Promise((resolve) => probe.close(resolve));
  return port;
}
