import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';

export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

/**
 * Hands each WebSocket request to the owner of its path. A WebSocket server that listened for itself would end the
 * requests meant for the others. `foreignPrefixes` are taken by libraries that listen on their own.
 */
export function dispatchUpgrades(
  server: Server,
  handlers: Record<string, UpgradeHandler>,
  foreignPrefixes: string[],
): void {
  server.on('upgrade', (request, socket, head) => {
    // The HTTP server lets go of the socket here. Unheard, a caller's broken connection would end the service.
    socket.on('error', () => {});
    const path = (request.url ?? '/').split('?', 1)[0]!;
    const handler = Object.hasOwn(handlers, path) ? handlers[path] : undefined;
    if (handler) handler(request, socket, head);
    else if (!foreignPrefixes.some((prefix) => path.startsWith(prefix))) socket.destroy();
  });
}
