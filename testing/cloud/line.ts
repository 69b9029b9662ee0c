import { type AddressInfo, type Socket, connect, createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** In bytes per second; as fast as this machine where nothing is said. */
export interface Speed {
  up: number;
  down: number;
}

/** The unit in which lines are sold. An ordinary office sends with 20. */
export const megabits = (count: number): number => (count * 1_000_000) / 8;

export type Line = Awaited<ReturnType<typeof openLine>>;

/**
 * A machine's line to a server: everything that goes through it shares its speed. Each machine of a test can have one
 * of its own.
 */
export async function openLine(server: string, speed: Partial<Speed> = {}) {
  const target = new URL(server);
  const sockets = new Set<Socket>();
  const rates: Speed = { up: Infinity, down: Infinity, ...speed };
  const carried: Speed = { up: 0, down: 0 };
  const freeAt: Speed = { up: 0, down: 0 };
  let isCut = false;
  let standstill: Promise<void> | undefined;
  let goOn = () => {};

  const door = createServer({ allowHalfOpen: true, highWaterMark: 16 * 1024 }, (near) => {
    if (isCut) return void near.destroy();
    const far = connect({ host: target.hostname, port: Number(target.port), allowHalfOpen: true });
    for (const socket of [near, far]) {
      sockets.add(socket);
      socket.on('close', () => sockets.delete(socket)).on('error', () => undefined);
    }
    void carry('up', near, far);
    void carry('down', far, near);
  });
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve));

  async function carry(way: keyof Speed, from: Socket, to: Socket): Promise<void> {
    try {
      for await (const piece of from) {
        const { length } = piece as Buffer;
        await standstill;
        freeAt[way] = Math.max(freeAt[way], performance.now()) + (length / rates[way]) * 1000;
        const waitMs = freeAt[way] - performance.now();
        if (waitMs > 1) await sleep(waitMs);
        carried[way] += length;
        if (!to.write(piece))
          await new Promise((resolve) => to.once('drain', resolve).once('close', resolve));
      }
      to.end();
    } catch {
      // Whoever was cut off at one end is so at the other.
      to.destroy();
    }
  }

  return {
    /** Takes the server's place in an address. */
    origin: `http://127.0.0.1:${(door.address() as AddressInfo).port}`,
    /** May be changed at any time. */
    rates,
    /** How many bytes went through. */
    carried,
    /** Breaks every connection, and takes no new one. */
    cut(): void {
      isCut = true;
      for (const socket of sockets) socket.destroy();
    },
    mend: () => void (isCut = false),
    /** Connections stay, but nothing moves any more. */
    halt: () => void (standstill ??= new Promise((resolve) => (goOn = resolve))),
    release(): void {
      standstill = undefined;
      goOn();
    },
    async close(): Promise<void> {
      this.release();
      this.cut();
      await new Promise((resolve) => door.close(resolve));
    },
  };
}
