/**
 * The door to the service. The shell itself holds the service's port, from before the service starts until the window
 * has gone, and hands each connection to the running service over their own channel. So no other program can ever
 * answer there, whoever ends when.
 */
import type { ChildProcess } from 'node:child_process';
import { createServer, type Server, type Socket } from 'node:net';
import type { ServiceMessage, ShellMessage } from '../../shared/service-messages.ts';

export interface ServiceDoor {
  /** False when another program has the port. */
  open(port: number): Promise<boolean>;
  /** Where connections go from now on; without a service they are cut. */
  leadTo(service: ChildProcess | null): void;
  close(): void;
}

export function createServiceDoor(): ServiceDoor {
  let server: Server | null = null;
  let service: ChildProcess | null = null;
  let accepted = 0;
  /** On their way to the service, the oldest first. They stay open here until they have arrived there. */
  const passing = new Map<number, Socket>();

  function pass(socket: Socket) {
    socket.on('error', () => undefined);
    if (!service?.connected) return void socket.destroy();
    passing.set(++accepted, socket);
    service.send(accepted satisfies ShellMessage, socket, { keepOpen: true }, () => undefined);
  }
  /** What is left open here would hide from the other end that the service has closed it. */
  function letGo(last = Infinity) {
    for (const [number, socket] of passing) {
      if (number > last) return;
      socket.destroy();
      passing.delete(number);
    }
  }

  function arrived(this: ChildProcess, message: ServiceMessage) {
    if (message.type === 'connected' && this === service) letGo(message.connection);
  }

  return {
    async open(port) {
      if (server) return true;
      // The service reads what a connection brings.
      const opening = createServer({ pauseOnConnect: true }, pass);
      return new Promise((resolve, reject) => {
        opening.once('error', (error: NodeJS.ErrnoException) => {
          // Windows refuses a port so that it keeps for others.
          if (error.code === 'EADDRINUSE' || error.code === 'EACCES') resolve(false);
          else reject(error);
        });
        opening.listen(port, '127.0.0.1', () => {
          server = opening;
          resolve(true);
        });
      });
    },
    leadTo(next) {
      service?.off('message', arrived);
      letGo();
      service = next?.on('message', arrived) ?? null;
    },
    close() {
      this.leadTo(null);
      server?.close();
      server = null;
    },
  };
}
