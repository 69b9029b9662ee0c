import type { Server as HttpServer } from 'node:http';
import { Server, type Socket } from 'socket.io';
import { type AuthContext, type SessionValidator, isOwner } from '../auth/context.ts';
import type { Sessions } from '../auth/sessions.ts';
import { readSessionToken } from '../auth/tokens.ts';
import type { FreshState, StateChange, WorkspaceSync } from '../base/ports.ts';

/** The readers behind the pushes. Each answers from the database at the time of the call. */
export interface StateReaders {
  creatorsWithStats(agencyId: number): unknown[];
  dashboard(scope: string, agencyId: number): object;
  fanDetails(fanId: number, agencyId: number): unknown;
}

export const realtimePath = '/socket.io/';
const roomOf = (agencyId: number) => `agency:${agencyId}`;
const authOf = (socket: Socket) => (socket.data as { auth: AuthContext }).auth;

/** Pushes fresh state to the open windows of an agency's owners. */
export function createRealtime(deps: {
  httpServer: HttpServer;
  sessions: Sessions;
  validate: SessionValidator;
  allowedOrigins: ReadonlySet<string>;
  readers: StateReaders;
  workspaceSync: WorkspaceSync;
}): FreshState & {
  pushAll(agencyId: number): void;
  closeFormerOwners(agencyId: number): void;
  close(): Promise<void>;
} {
  const { sessions, readers } = deps;
  const io = new Server(deps.httpServer, {
    path: realtimePath,
    // Other WebSocket paths share the HTTP server; whoever dispatches them ends the unknown ones.
    destroyUpgrade: false,
    // Browsers send cookies along with another site's WebSocket, so the origin is checked before anything else.
    allowRequest: ({ headers: { origin } }, answer) =>
      answer(null, !origin || deps.allowedOrigins.has(origin)),
  });

  async function authenticateRealtimeHandshake(socket: Socket): Promise<void> {
    const token = readSessionToken(socket.request);
    const { auth, unavailable } = await deps.validate(token, sessions.sessionAuthFromToken(token));
    if (!auth) {
      throw unavailable
        ? refusal('Dovra Cloud could not verify this session', 'CLOUD_AUTH_UNAVAILABLE')
        : refusal('Authentication required', 'AUTHENTICATION_REQUIRED');
    }
    socket.data = { auth };
  }

  function joinAgencyRoom(socket: Socket): void {
    const { agency } = authOf(socket);
    if (!isOwner(authOf(socket))) {
      socket.emit('auth:error', { error: 'Workspace owner access is required' });
      socket.disconnect(true);
      return;
    }
    void socket.join(roomOf(agency.id));
    socket.emit('creators:update', readers.creatorsWithStats(agency.id));
    socket.emit('dashboard:update', readers.dashboard('all', agency.id));
  }

  io.use((socket, next) => {
    authenticateRealtimeHandshake(socket).then(
      () => next(),
      (error: Error) => next(error),
    );
  });
  io.on('connection', joinAgencyRoom);
  sessions.onSessionsEnded((ended) => {
    for (const socket of io.sockets.sockets.values()) {
      if (ended.has(authOf(socket).sessionId)) socket.disconnect(true);
    }
  });

  function pushState({ agencyId, fanId, creatorId, isRealtime = false }: StateChange): void {
    // The payloads cost many queries, so they are built only for a room with somebody in it.
    if (!io.sockets.adapter.rooms.has(roomOf(agencyId))) return;
    const room = io.to(roomOf(agencyId));
    room.emit('creators:update', readers.creatorsWithStats(agencyId));
    room.emit('dashboard:update', { ...readers.dashboard('all', agencyId), isRealtime });
    if (creatorId) {
      const dashboard = readers.dashboard(String(creatorId), agencyId);
      room.emit('dashboard:update:creator', { creatorId, dashboard, isRealtime });
    }
    if (fanId) room.emit('fan:update', readers.fanDetails(fanId, agencyId));
  }

  return {
    emitState(change) {
      pushState(change);
      deps.workspaceSync.queueAgencyCloudSync(change.agencyId);
    },
    /** Tells the windows of everything that another device may have changed, any fan included. */
    pushAll(agencyId) {
      pushState({ agencyId });
      io.to(roomOf(agencyId)).emit('fan:update');
    },
    closeFormerOwners(agencyId) {
      for (const socket of io.sockets.sockets.values()) {
        const { agency, sessionId } = authOf(socket);
        if (agency.id === agencyId && !sessions.isOwners(sessionId)) socket.disconnect(true);
      }
    },
    emitPurchase: (agencyId, purchase) => void io.to(roomOf(agencyId)).emit('purchase:detected', purchase),
    close: () => io.close(),
  };
}

const refusal = (message: string, code: string) => Object.assign(new Error(message), { data: { code } });
