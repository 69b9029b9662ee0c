/*
 * Accepts WebSocket connections from browser tabs, ties each signed-in socket to its session, and
 * turns its messages into registrations, events and draft acknowledgements. A connection passes
 * the origin check, then the handshake, then sign-in, and its messages are heard only after that.
 * Events need an earlier registration on the same socket, whose nonce they must repeat. The tab
 * registry is shared with the code that sends drafts, while the map of signed-in sockets serves to
 * close them when their sessions end.
 */
import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { type AuthContext, type SessionValidator, isOwner } from '../../auth/context.ts';
import type { Sessions } from '../../auth/sessions.ts';
import { readSessionToken } from '../../auth/tokens.ts';
import { errorMessage } from '../../base/errors.ts';
import { type JsonObject, isRecord, recordOf, toNullableText, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import { findCreator } from '../creators/creators.ts';
import type { EventIntake } from '../sales/events.ts';
import type { ExtensionTabs } from './extension-socket-tabs.ts';

export const extensionSocketPath = '/extension-ws';
/**
 * A larger message makes the WebSocket library close the connection with code 1009.
 */
const maxMessageBytes = 1024 * 1024;

/**
 * The socket of browser tabs that show a Fansly chat through an extension. A tab registers for a creator, reports
 * purchases and tips of its chat, and takes drafts for the composer. Messages are JSON texts with a `type`.
 */
export function createExtensionSocket(deps: {
  db: Reader;
  sessions: Sessions;
  validate: SessionValidator;
  /**
   * Compared as whole texts, so scheme and port have to match as well.
   */
  allowedOrigins: ReadonlySet<string>;
  /**
   * A bare host name without a leading dot. Its subdomains are accepted too.
   */
  fanslyDomain: string;
  /**
   * Must be the same registry that the draft route uses, or drafts will find no tab.
   */
  extensionTabs: ExtensionTabs;
  intake: EventIntake;
}) {
  const { db, extensionTabs: tabs } = deps;
  const server = new WebSocketServer({ noServer: true, maxPayload: maxMessageBytes });
  const signedInSockets = new Map<WebSocket, AuthContext>();

  async function open(socket: WebSocket, request: IncomingMessage): Promise<void> {
    // A broken or oversized message closes the socket by itself; unheard, its error would end the service.
    socket.on('error', () => {});
    // Set before the wait for sign-in, so a socket that closes meanwhile is noticed as well.
    // Forgetting the tab also settles the drafts that were waiting for it.
    socket.on('close', () => {
      signedInSockets.delete(socket);
      tabs.forget(socket);
    });
    const auth = await authenticate(socket, request);
    // The socket may have closed during sign-in. Its close event would then be over, and an entry
    // added now would never be removed.
    if (!auth || socket.readyState !== socket.OPEN) return;
    signedInSockets.set(socket, auth);
    socket.on('message', (data: Buffer) => receive(socket, auth, data));
  }

  async function authenticate(socket: WebSocket, request: IncomingMessage): Promise<AuthContext | null> {
    const unavailable = {
      code: 'CLOUD_AUTH_UNAVAILABLE',
      message: 'Dovra Cloud could not verify this session. Reconnect and try again.',
    };
    try {
      const token = readSessionToken(request);
      const result = await deps.validate(token, deps.sessions.sessionAuthFromToken(token));
      if (result.auth) return result.auth;
      const required = { code: 'AUTHENTICATION_REQUIRED', message: 'Authentication required' };
      // Sent before the close, so the tab can tell a missing sign-in from a check that could not
      // be made.
      send(socket, 'error', result.unavailable ? unavailable : required);
      socket.close(4401, 'Authentication required');
    } catch {
      send(socket, 'error', unavailable);
      socket.close(1011, 'Session verification failed');
    }
    return null;
  }

  function receive(socket: WebSocket, auth: AuthContext, data: Buffer): void {
    // Declared outside the try block so that a refusal can name the request it answers.
    let requestId: unknown;
    try {
      const message: unknown = JSON.parse(data.toString());
      // JSON that is not an object gets no answer, and neither does an unknown type.
      if (!isRecord(message)) return;
      requestId = message.requestId;
      if (message.type === 'draft:ack') tabs.acknowledge(socket, toText(requestId));
      else if (message.type === 'register-tab') {
        send(socket, 'register-tab:ack', { requestId, capabilityNonce: register(socket, auth, message) });
      } else if (message.type === 'event') {
        send(socket, 'event:ack', { requestId, result: takeEvent(socket, message) });
      }
    } catch (error) {
      if (error instanceof Refusal) {
        send(socket, 'error', { requestId, message: error.message, code: error.code });
      } else {
        // Keeps the error's own code if it has one. Broken JSON, for example, has none and gets
        // the general code.
        const code = error instanceof Error && 'code' in error ? toText(error.code) : '';
        send(socket, 'error', { message: errorMessage(error), code: code || 'EVENT_INGESTION_ERROR' });
      }
    }
  }

  function register(socket: WebSocket, auth: AuthContext, message: JsonObject): string {
    if (!isOwner(auth)) throw new Refusal('Workspace owner access is required');
    const { creatorId, platformFanId } = recordOf(message.payload);
    // The search is limited to the agency of the session, so another agency's creator looks the
    // same as a missing one.
    const creator = findCreator(db, creatorId, auth.agency.id);
    if (!creator) throw new Refusal('Creator not found');
    // Agency and creator come from the session and the stored row. Later checks rely on these
    // values, not on what an event claims.
    const tab = {
      agencyId: auth.agency.id,
      creatorId: creator.id,
      platformFanId: toNullableText(platformFanId),
    };
    return tabs.register(socket, tab).capabilityNonce;
  }

  /** Takes in an event, after checking that it belongs to the chat that the tab has registered for. */
  function takeEvent(socket: WebSocket, message: JsonObject) {
    const tab = tabs.tabOf(socket);
    if (!tab)
      throw new Refusal('Register this Fansly tab before sending events', 'TAB_REGISTRATION_REQUIRED');
    if (!isSameText(toText(message.capabilityNonce), tab.capabilityNonce)) {
      throw new Refusal('The tab capability has expired', 'INVALID_TAB_CAPABILITY');
    }
    // The creator object is taken out here and used just for its id, so its other fields never
    // reach the intake.
    const { creator, ...event } = recordOf(message.payload);
    // An event may leave the creator out, and then the tab's creator applies. Text and number
    // compare alike, so '7' fits creator 7.
    const namedCreator = event.creatorId || recordOf(creator).id;
    if (namedCreator && Number(namedCreator) !== tab.creatorId) {
      throw new Refusal('Event creator does not match the registered tab', 'CREATOR_BINDING_MISMATCH');
    }
    // Looked up again because the creator may have been removed since the tab registered.
    if (!findCreator(db, tab.creatorId, tab.agencyId)) throw new Refusal('Creator not found');
    // A tab registered without a fan accepts events of any fan. With one, an event that names no
    // fan is refused.
    if (tab.platformFanId && toText(recordOf(event.fan).platformFanId) !== tab.platformFanId) {
      throw new Refusal('Event customer does not match the registered chat', 'FAN_BINDING_MISMATCH');
    }
    // The creator id comes after the spread, so the tab's value replaces whatever the event
    // carried.
    return deps.intake.registerEvent({ ...event, creatorId: tab.creatorId }, tab.agencyId);
  }

  /**
   * Browsers send the session cookie along with any page's WebSocket. Only the app, Fansly's pages, where the
   * extension works, and extensions themselves may use it; callers outside a browser name no origin.
   */
  function isAllowedOrigin(origin: string | undefined): boolean {
    if (!origin || deps.allowedOrigins.has(origin)) return true;
    // An origin that is no URL, such as 'null', gets values that fail both tests below.
    const { protocol, hostname } = URL.canParse(origin)
      ? new URL(origin)
      : { protocol: 'http:', hostname: '' };
    if (/^[a-z-]+-extension:$/.test(protocol)) return true;
    return protocol === 'https:' && `.${hostname}`.endsWith(`.${deps.fanslyDomain}`);
  }

  deps.sessions.onSessionsEnded((ended) => {
    for (const [socket, auth] of signedInSockets) {
      // The close handler removes the entry from the map afterwards.
      if (ended.has(auth.sessionId)) socket.close(4401, 'Authentication required');
    }
  });

  return {
    upgrade: (request: IncomingMessage, socket: Duplex, head: Buffer): void => {
      if (isAllowedOrigin(request.headers.origin)) {
        server.handleUpgrade(request, socket, head, (opened) => void open(opened, request));
      } else {
        // An upgrade request comes with a raw socket and no response object, so the HTTP answer is
        // written out by hand.
        socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n');
      }
    },
    close(): void {
      // Ends the connections without a closing handshake, so a tab that does not answer cannot
      // hold up the shutdown.
      for (const socket of server.clients) socket.terminate();
    },
  };
}

/** A message that the tab may not send, or not yet. */
class Refusal extends Error {
  /**
   * Without a code the field is missing from the answer, because JSON leaves out undefined values.
   */
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

const send = (socket: WebSocket, type: string, fields: object) =>
  socket.send(JSON.stringify({ type, ...fields }));

function isSameText(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)];
  // The comparison throws for buffers of different length, so the lengths are checked first.
  return left.length === right.length && timingSafeEqual(left, right);
}
