/** The platform's end of the lines to the scripts in one page. It knows each document that speaks by the engine's word. */
import { z } from 'zod';
import type { Release, Sender } from '../platform.ts';
import type { LinkAnswer, LinkNames, PageLink, Scope } from './client/link-protocol.ts';
import type { ProtocolSession } from './connection.ts';

const scope = z.enum(['shell', 'platform', 'embedder']);
const channel = z.string().max(200);
const linkMessage = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('hello') }),
  z.object({ kind: z.literal('message'), scope, channel, payload: z.unknown().optional() }),
  z.object({
    kind: z.literal('request'),
    scope,
    channel,
    payload: z.unknown().optional(),
    request: z.number(),
  }),
]);

/** Messages for a page that still loads are kept for its script, but not without end. */
const MAX_WAITING = 200;

/** What comes from the page, and who answers it. */
export interface PageMessageHandlers {
  message(scope: Scope, channel: string, payload: unknown, sender: Omit<Sender, 'page'>): void;
  request(scope: Scope, channel: string, payload: unknown, sender: Omit<Sender, 'page'>): Promise<unknown>;
}

interface TopDocument {
  context: number;
  origin: string;
  /** The page's own end, once it has said hello. */
  link: Promise<string> | null;
}

export class PageMessages {
  #document: TopDocument | null = null;
  #waiting: Parameters<PageLink['deliver']>[] = [];

  constructor(
    private readonly session: ProtocolSession,
    private readonly names: LinkNames,
    /** The isolated world of the scripts; null for the page's own world. */
    private readonly world: string | null,
    private readonly topFrame: string,
    private readonly page: { url: string },
    private readonly handlers: PageMessageHandlers,
  ) {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean };
      const ours = this.world ? context.name === this.world : isDefault;
      // The browser's own page about a failed load has no origin, and no say.
      if (frameId !== this.topFrame || !ours || context.origin === '://') return;
      this.#document = { context: context.id, origin: context.origin, link: null };
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (this.#document?.context === executionContextId) this.#document = null;
    });
    session.on('Runtime.executionContextsCleared', () => (this.#document = null));
    session.on('Runtime.bindingCalled', (call) => {
      // Frames within the page, and documents that have gone, have no say.
      if (call.name !== this.names.binding || call.executionContextId !== this.#document?.context) return;
      this.#receive(call.payload, this.#document);
    });
  }

  /** Answers how to take the message back, which works while it waits. */
  send(scope: Scope, channel: string, payload: unknown): Release {
    const message: Parameters<PageLink['deliver']> = [scope, channel, payload];
    const link = this.#document?.link;
    if (link) this.#call(link, 'deliver', ...message);
    else this.#waiting.push(message);
    if (this.#waiting.length > MAX_WAITING) this.#waiting.shift();
    return () => {
      this.#waiting = this.#waiting.filter((other) => other !== message);
    };
  }

  #receive(text: string, document: TopDocument) {
    const message = linkMessage.safeParse(parse(text)).data;
    if (!message) return console.warn('[dovra] A page sent something that is no message');
    if (message.kind === 'hello') return this.#greet(document);

    const sender = { origin: document.origin, url: this.page.url };
    const { scope, channel, payload } = message;
    if (message.kind === 'message') return this.handlers.message(scope, channel, payload, sender);
    void this.handlers
      .request(scope, channel, payload, sender)
      .then(
        (value): LinkAnswer => ({ value }),
        (error: unknown): LinkAnswer => ({ error: error instanceof Error ? error.message : String(error) }),
      )
      // A new document knows nothing of what the one before it has asked.
      .then((answer) => document.link && this.#call(document.link, 'settle', message.request, answer));
  }

  #greet(document: TopDocument) {
    const name = JSON.stringify(this.names.receiver);
    const expression = `(() => { const link = globalThis[${name}]; delete globalThis[${name}]; return link; })()`;
    document.link = this.session
      .send('Runtime.evaluate', { expression, contextId: document.context })
      .then(({ result }) => result.objectId ?? '');
    // The page may go before anybody has a message for it.
    document.link.catch(() => undefined);
    for (const call of this.#waiting.splice(0)) this.#call(document.link, 'deliver', ...call);
  }

  #call<Name extends keyof PageLink>(link: Promise<string>, name: Name, ...args: Parameters<PageLink[Name]>) {
    void link
      .then((objectId) =>
        this.session.send('Runtime.callFunctionOn', {
          objectId,
          functionDeclaration: 'function (name, ...args) { this[name](...args); }',
          arguments: [name, ...args].map((value: unknown) => ({ value })),
        }),
      )
      // The document may go at any moment, and its messages with it.
      .catch(() => undefined);
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
