/**
 * The DevTools protocol over a pair of pipes. A pipe and never a port: any local program could connect to a port
 * and drive the signed-in pages.
 */
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Readable, Writable } from 'node:stream';
import { Emitter } from '../events.ts';
import { PlatformError, type Release } from '../platform.ts';

type Commands = ProtocolMapping.Commands;
type ProtocolEvents = { [Name in keyof ProtocolMapping.Events]: ProtocolMapping.Events[Name][0] };

interface Answer {
  id: number;
  result?: unknown;
  error?: { message: string };
}

interface Notification {
  method: keyof ProtocolEvents;
  params: ProtocolEvents[keyof ProtocolEvents];
  sessionId?: string;
}

interface PendingCommand {
  method: string;
  sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const END_OF_MESSAGE = 0;

export class Connection {
  /** The browser itself, as opposed to one of its pages. */
  readonly browser: ProtocolSession;
  readonly #sessions = new Map<string | undefined, ProtocolSession>();
  readonly #pending = new Map<number, PendingCommand>();
  #unread: Buffer[] = [];
  #lastId = 0;
  #closed = false;

  constructor(
    private readonly output: Writable,
    private readonly input: Readable,
  ) {
    this.browser = new ProtocolSession(this, undefined);
    this.#sessions.set(undefined, this.browser);
    // This event comes ahead of the answer to `attach`, and ahead of the session's first event.
    this.browser.on('Target.attachedToTarget', ({ sessionId }) => {
      this.#sessions.set(sessionId, new ProtocolSession(this, sessionId));
    });
    this.browser.on('Target.detachedFromTarget', ({ sessionId }) => this.#forget(sessionId));
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    for (const stream of [input, output]) {
      stream.on('error', () => this.close());
      stream.on('close', () => this.close());
    }
  }

  get closed() {
    return this.#closed;
  }

  async attach(targetId: string): Promise<ProtocolSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = this.#sessions.get(sessionId);
    if (!session) throw gone('Target.attachToTarget');
    return session;
  }

  send(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    if (this.#closed || !this.#sessions.has(sessionId)) return Promise.reject(gone(method));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, sessionId, resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params: params ?? {}, sessionId })}\0`);
    });
  }

  /** Closes the pipe. The browser ends by itself then, though not in order. */
  hangUp() {
    this.output.destroy();
    this.input.destroy();
  }

  /** Every command that still waits fails; later ones fail at once. */
  close() {
    if (this.#closed) return;
    this.#closed = true;
    for (const sessionId of [...this.#sessions.keys()]) this.#forget(sessionId);
  }

  #forget(sessionId: string | undefined) {
    this.#sessions.delete(sessionId);
    for (const [id, command] of this.#pending) {
      if (command.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      command.reject(gone(command.method));
    }
  }

  // Messages may be megabytes long and arrive in many pieces, so the pieces are joined once, at the message's end.
  #read(chunk: Buffer) {
    let start = 0;
    for (let end; (end = chunk.indexOf(END_OF_MESSAGE, start)) >= 0; start = end + 1) {
      const message = Buffer.concat([...this.#unread, chunk.subarray(start, end)]).toString('utf8');
      this.#unread = [];
      this.#receive(JSON.parse(message) as Answer | Notification);
    }
    if (start < chunk.length) this.#unread.push(chunk.subarray(start));
  }

  #receive(message: Answer | Notification) {
    if ('method' in message) {
      this.#sessions.get(message.sessionId)?.emit(message.method, message.params);
      return;
    }
    const command = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.error) command?.reject(new Error(`${command.method}: ${message.error.message}`));
    else command?.resolve(message.result);
  }
}

/**
 * One page, or the browser itself: takes commands and tells events. The protocol calls that a session; everywhere else
 * the word stands for what a partition keeps.
 */
export class ProtocolSession extends Emitter<ProtocolEvents> {
  constructor(
    private readonly connection: Connection,
    private readonly id: string | undefined,
  ) {
    super();
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.connection.send(method, params, this.id) as Promise<Commands[Method]['returnType']>;
  }

  /** The next event of that name that fits. Fails with `TIMEOUT`. */
  next<Name extends keyof ProtocolEvents>(
    name: Name,
    fits: (event: ProtocolEvents[Name]) => boolean,
    timeoutMs: number,
  ): Promise<ProtocolEvents[Name]> {
    return new Promise((resolve, reject) => {
      let release: Release = () => undefined;
      const timer = setTimeout(() => {
        release();
        reject(new PlatformError('TIMEOUT', `No ${name} within ${timeoutMs} ms`));
      }, timeoutMs);
      release = this.on(name, (event) => {
        if (!fits(event)) return;
        clearTimeout(timer);
        release();
        resolve(event);
      });
    });
  }
}

const gone = (method: string) => new PlatformError('GONE', `${method}: the page or the browser has gone`);
