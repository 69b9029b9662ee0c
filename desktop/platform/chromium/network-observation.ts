/** Turns the engine's network events of one page into what observers of the page and of its session want to know. */
import type { Protocol } from 'devtools-protocol';
import type { NetworkObserver, ObservedResponse, ObservedSocket, PostAnswer, Release } from '../platform.ts';
import type { ProtocolSession } from './connection.ts';

export interface RequestHeaders {
  url: string;
  headers: Record<string, string>;
}

export interface PartitionObserver {
  requestHeaders(request: RequestHeaders): void;
  cookiesSet(): void;
}

const TEXT_FRAME = 1;
/** Of what pages post, longer bodies are left out. */
const LONGEST_POST = 65_536;

interface Post {
  status: number;
  listeners: ((answer: PostAnswer) => void)[];
}

export class NetworkObservation {
  readonly #observers = new Set<NetworkObserver>();
  readonly #responses = new Map<string, { response: ObservedResponse; observers: NetworkObserver[] }>();
  readonly #posts = new Map<string, Post>();
  readonly #sockets = new Map<string, ObservedSocket>();

  constructor(
    private readonly session: ProtocolSession,
    private readonly owner: PartitionObserver,
  ) {
    session.on('Network.requestWillBeSent', ({ requestId, request }) => {
      const { url, headers, method, postData = '' } = request;
      this.owner.requestHeaders({ url, headers });
      if (method === 'POST') this.#posting(requestId, url, postData);
    });
    session.on('Network.responseReceivedExtraInfo', ({ headers }) => {
      if (Object.keys(headers).some((name) => name.toLowerCase() === 'set-cookie')) this.owner.cookiesSet();
    });
    session.on('Network.responseReceived', (event) => this.#received(event));
    session.on('Network.loadingFinished', ({ requestId }) => {
      void this.#finished(requestId);
      void this.#postEnded(requestId, true);
    });
    session.on('Network.loadingFailed', ({ requestId }) => {
      this.#responses.delete(requestId);
      void this.#postEnded(requestId, false);
    });

    session.on('Network.webSocketCreated', ({ requestId, url }) => {
      const socket = { url };
      this.#sockets.set(requestId, socket);
      this.#each((observer) => observer.socketOpened?.(socket));
    });
    session.on('Network.webSocketFrameReceived', ({ requestId, response }) => {
      const socket = this.#sockets.get(requestId);
      if (!socket || response.opcode !== TEXT_FRAME || !response.payloadData) return;
      this.#each((observer) => {
        if (response.payloadData.length <= observer.maxBytes)
          observer.socketMessage?.(socket, response.payloadData);
      });
    });
    session.on('Network.webSocketClosed', ({ requestId }) => {
      const socket = this.#sockets.get(requestId);
      this.#sockets.delete(requestId);
      if (socket) this.#each((observer) => observer.socketClosed?.(socket));
    });
  }

  add(observer: NetworkObserver): Release {
    this.#observers.add(observer);
    this.start().catch(() => undefined);
    return () => void this.#observers.delete(observer);
  }

  /** The engine keeps bodies only up to the size that somebody wants to read. */
  async start(): Promise<void> {
    const largest = Math.max(1, ...[...this.#observers].map(({ maxBytes }) => maxBytes));
    await this.session.send('Network.enable', {
      maxResourceBufferSize: largest,
      maxTotalBufferSize: largest * 4,
      maxPostDataSize: LONGEST_POST,
    });
  }

  #posting(requestId: string, url: string, body: string) {
    const listeners = [...this.#observers]
      .map((observer) => attempt(observer, () => observer.posted?.({ url, body })))
      .filter((listener) => listener !== undefined);
    if (listeners.length) this.#posts.set(requestId, { status: 0, listeners });
  }

  async #postEnded(requestId: string, hasBody: boolean) {
    const post = this.#posts.get(requestId);
    this.#posts.delete(requestId);
    if (!post) return;
    const body = hasBody ? await this.#bodyOf(requestId).catch(() => '') : '';
    for (const listener of post.listeners) listener({ status: post.status, body });
  }

  async #bodyOf(requestId: string): Promise<string> {
    const { body, base64Encoded } = await this.session.send('Network.getResponseBody', { requestId });
    return base64Encoded ? Buffer.from(body, 'base64').toString('utf8') : body;
  }

  #received({ requestId, response, type }: Protocol.Network.ResponseReceivedEvent) {
    const post = this.#posts.get(requestId);
    if (post) post.status = response.status;
    const header = (wanted: string) =>
      String(Object.entries(response.headers).find(([name]) => name.toLowerCase() === wanted)?.[1] ?? '');
    const clockAheadMs = Date.parse(header('date')) - (response.responseTime ?? NaN);
    const observed: ObservedResponse = {
      url: response.url,
      status: response.status,
      mimeType: response.mimeType,
      contentType: header('content-type'),
      resourceType: type,
      ...(Number.isFinite(clockAheadMs) && { clockAheadMs }),
    };
    const observers = [...this.#observers].filter((observer) =>
      attempt(observer, () => observer.wants(observed)),
    );
    if (observers.length) this.#responses.set(requestId, { response: observed, observers });
  }

  async #finished(requestId: string) {
    const wanted = this.#responses.get(requestId);
    this.#responses.delete(requestId);
    if (!wanted) return;
    try {
      const text = await this.#bodyOf(requestId);
      const size = Buffer.byteLength(text);
      for (const observer of wanted.observers) {
        if (size && size <= observer.maxBytes)
          attempt(observer, () => observer.response(wanted.response, text));
      }
    } catch (error) {
      // The page has moved on, or the body was larger than anybody wanted.
      if (/No resource|No data found|has gone|evicted/i.test((error as Error).message)) return;
      for (const observer of wanted.observers) observer.failed?.(error as Error);
    }
  }

  #each(tell: (observer: NetworkObserver) => void) {
    for (const observer of [...this.#observers]) attempt(observer, () => tell(observer));
  }
}

function attempt<Value>(observer: NetworkObserver, action: () => Value): Value | undefined {
  try {
    return action();
  } catch (error) {
    observer.failed?.(error as Error);
    return undefined;
  }
}
