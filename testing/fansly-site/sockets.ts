/** The site's socket: each signed-in page holds one open and hears of sales there. */
import type { Server } from 'node:https';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Creator } from './creator.ts';
import type { Pages } from './pages.ts';

export class Sockets {
  readonly #open = new Map<WebSocket, Creator>();
  readonly #server: WebSocketServer;

  constructor(server: Server, pages: Pages) {
    this.#server = new WebSocketServer({ server });
    this.#server.on('connection', (socket, { headers }) => {
      const creator = pages.visitor(headers.cookie);
      if (!creator?.session.alive) return socket.close(4001, 'Not authorized');
      this.#open.set(socket, creator);
      socket.on('close', () => this.#open.delete(socket));
    });
  }

  /** Sends a frame to all pages of the creator: text, JSON of anything else, or bytes. */
  send(creator: Creator, frame: unknown): void {
    const data = typeof frame === 'string' || Buffer.isBuffer(frame) ? frame : JSON.stringify(frame);
    for (const [socket, owner] of this.#open) if (owner === creator) socket.send(data);
  }

  close(): void {
    for (const socket of this.#open.keys()) socket.terminate();
    this.#server.close();
  }

  /** How many pages of the creator are connected. */
  count(creator: Creator): number {
    return [...this.#open.values()].filter((owner) => owner === creator).length;
  }
}
