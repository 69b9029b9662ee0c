/*
 * Holds the steps that requests pass on their way to the routes and back: security headers and the
 * origin check, reading of JSON bodies, the queueing of a save after a change, and the answers for
 * unknown paths and errors. Settings are turned into header values and sets when a step is built,
 * so requests only look them up. The save is hooked to the end of the response, so its step must
 * run before the handler answers. The error handler has to be mounted after the routes, since
 * Express hands errors forward only.
 */
import express, { type ErrorRequestHandler, type Request, type RequestHandler } from 'express';
import { deleteAgencyPath } from '../account/routes.ts';
import { ApiError, CodedError, errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { WorkspaceSync } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import { isRecord, toNullableInt } from '../base/values.ts';
import { isDiskFullError, type Store } from '../store/database.ts';

export function contentSecurityPolicyMiddleware(settings: Settings): RequestHandler {
  const withSubdomains = (domain: string) => `https://*.${domain} https://${domain}`;
  const fansly = withSubdomains(settings.fanslyDomain);
  const product = withSubdomains(settings.productDomain);
  const policy = [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: ${fansly}`,
    `media-src 'self' blob: ${fansly}`,
    `connect-src 'self' ws: wss: ${product} ${fansly}`,
    `frame-src ${fansly}`,
    "object-src 'none'",
    "base-uri 'none'",
    "frame-ancestors 'none'",
    "form-action 'self'",
  ].join('; ');
  return (_request, response, next) => {
    response.set({
      'Content-Security-Policy': policy,
      'Permissions-Policy': 'camera=(), microphone=(), geolocation=(), payment=()',
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'no-referrer',
    });
    next();
  };
}

/**
 * The limit leaves room for one creator's picture sent inline. What the shell has read of Fansly is as long as it is, and a
 * report that is refused for it would be missing for good.
 */
export function jsonBodyReader(isInternal: (request: Request) => boolean): RequestHandler {
  // Strict means that only an object or an array is taken as a body, not a bare number or string.
  const readBody = express.json({ limit: '1mb', strict: true });
  const readReport = express.json({ limit: '64mb', strict: true });
  // The choice falls before the body is read, so isInternal can't go by anything in request.body.
  return (request, response, next) =>
    isInternal(request) ? readReport(request, response, next) : readBody(request, response, next);
}

/** Who may call from a page: the app's own address and the service's two loopback names, compared to the letter. */
export const allowedOrigins = ({ appBaseUrl, port }: Settings): ReadonlySet<string> =>
  new Set([appBaseUrl, `http://127.0.0.1:${port}`, `http://localhost:${port}`]);

export function securityHeadersMiddleware(settings: Settings): RequestHandler {
  const allowed = allowedOrigins(settings);
  return (request, response, next) => {
    // Set before the origin is judged, so a refusal carries them too.
    response.set({
      'X-Content-Type-Options': 'nosniff',
      'X-Frame-Options': 'DENY',
      'Referrer-Policy': 'no-referrer',
    });
    if (request.path.startsWith('/api/')) {
      response.set({ 'Cache-Control': 'no-store, max-age=0', Pragma: 'no-cache', Expires: '0' });
    }
    const origin = request.get('Origin');
    // A request without an Origin header passes: browsers leave it out on plain GETs to the same
    // origin, and other programs needn't send it.
    if (origin && !allowed.has(origin)) {
      response.status(403).json({ error: 'Origin is not allowed' });
      return;
    }
    // With credentials allowed, browsers don't accept a wildcard here, so the origin is named.
    // Vary keeps a cache from giving that answer to another origin.
    if (origin) {
      response.set({
        'Access-Control-Allow-Origin': origin,
        Vary: 'Origin',
        'Access-Control-Allow-Credentials': 'true',
      });
    }
    response.set({
      'Access-Control-Allow-Methods': 'GET,POST,PUT,PATCH,DELETE,OPTIONS',
      'Access-Control-Allow-Headers': 'Content-Type, Authorization',
    });
    // Browsers send a preflight without cookies, so it must be answered here, before a step that
    // asks for a session.
    if (request.method === 'OPTIONS') response.status(204).end();
    else next();
  };
}

const changingMethods = new Set(['POST', 'PUT', 'PATCH', 'DELETE']);

/** Every change that was answered well queues a save of its agency's workspace. */
export const queueSaveAfterMutation =
  (workspaceSync: WorkspaceSync): RequestHandler =>
  (request, response, next) => {
    if (changingMethods.has(request.method) && request.path !== deleteAgencyPath) {
      // Only at finish is the status final, and by then later steps have had their chance to set
      // request.auth. A connection that breaks off before the answer is out queues nothing.
      response.once('finish', () => {
        if (response.statusCode >= 400) return;
        // Without an agency the id is null and nothing is queued; an id of 0 counts as none too.
        const agencyId = toNullableInt(requestAgencyId(request));
        if (agencyId) workspaceSync.queueDesktopStateSync(agencyId, { immediate: true });
      });
    }
    next();
  };

/**
 * The session's agency goes before the one in the body: signed in to agency 7 with 9 in the body,
 * the result is 7. The body counts only where there is no session.
 */
const requestAgencyId = (request: Request): unknown =>
  request.auth?.agency.id ?? (isRecord(request.body) ? request.body.agencyId : undefined);

/**
 * Below a mount point request.path lacks the prefix, so under /api a call to /api/nope reports
 * /nope.
 */
export const apiNotFound: RequestHandler = (request, response) => {
  response.status(404).json({ error: 'API endpoint not found', method: request.method, path: request.path });
};

/** The one place that turns errors into answers. Refusals that a route meant are answered as they stand. */
export function apiErrorHandler(deps: { db: Store; log: Log; isProduction: boolean }): ErrorRequestHandler {
  // Express knows an error handler by its four parameters, so all must stay declared.
  return (error: unknown, request, response, next) => {
    if (!request.path.startsWith('/api')) {
      next(error);
      return;
    }
    // These aren't logged. If the answer has already begun, nothing more can be sent.
    if (error instanceof ApiError) {
      if (!response.headersSent) response.status(error.httpStatus).json(error.body);
      return;
    }
    const endpoint = `${request.method} ${request.originalUrl}`;
    // Logging comes before the look at headersSent, so an error in the middle of an answer still
    // leaves a trace.
    deps.log.error('Unhandled API error:', {
      endpoint,
      requestAgencyId: toNullableInt(requestAgencyId(request) ?? request.query.agencyId),
      // The parser quotes what it can't read, and that may hold a password.
      error: isUnreadableBody(error) ? 'The body is no valid JSON' : errorMessage(error),
    });
    if (response.headersSent) return;
    const { status, body } = describeError(error, endpoint, deps);
    response.status(status).json(body);
  };
}

/**
 * The type that Express's body parser gives to an error about malformed JSON.
 */
const isUnreadableBody = (error: unknown) => isRecord(error) && error.type === 'entity.parse.failed';

/**
 * The first case that fits wins, so the special ones must stay above the general 500 at the end.
 */
function describeError(
  error: unknown,
  route: string,
  { db, isProduction }: { db: Store; isProduction: boolean },
): { status: number; body: object } {
  const message = errorMessage(error);
  // Anything can be thrown, also a string or null. The defaults let the comparisons below run
  // without a check in each.
  const { code = '', status = 0 } = isRecord(error) ? error : {};
  // Only a CodedError chooses its own status. On other errors a status is ignored, except for the
  // 413 of the body reader.
  const httpStatus = error instanceof CodedError ? error.httpStatus : undefined;
  if (status === 413) {
    return {
      status: 413,
      body: {
        error: 'The uploaded image is too large. Choose a smaller image and try again.',
        code: 'PAYLOAD_TOO_LARGE',
      },
    };
  }
  // A longer code that contains this one fits too, and is answered with the plain code.
  if (String(code).includes('INVALID_AGENCY_CONTEXT')) {
    return {
      status: httpStatus ?? 401,
      body: {
        error: 'Agency context is invalid. Please sign in again and try once more.',
        code: 'INVALID_AGENCY_CONTEXT',
        details: message,
      },
    };
  }
  if (code === 'AGENCY_NOT_FOUND') {
    return {
      status: httpStatus ?? 403,
      body: {
        error: 'This action requires a valid agency context. Please refresh and sign in again.',
        code,
        details: message,
      },
    };
  }
  // The message is searched as well, for errors that arrive without SQLite's code.
  if (code === 'SQLITE_CONSTRAINT_FOREIGNKEY' || message.includes('FOREIGN KEY constraint failed')) {
    // The state lists rows that break a reference at this moment, twelve at most, and may be
    // empty: the statement that was refused has left no row behind.
    return {
      status: 409,
      body: {
        error:
          'Database relation mismatch. Please refresh, sign in again, and retry. If this persists, contact support.',
        hint: 'Invalid creator/fan/agency reference',
        code: 'SQLITE_CONSTRAINT_FOREIGNKEY',
        details: message,
        foreignKeyState: db.all('SELECT "table", rowid, parent, fkid FROM pragma_foreign_key_check LIMIT 12'),
      },
    };
  }
  if (isDiskFullError(error)) {
    return {
      status: 507,
      body: {
        error: 'The disk of this computer is full. Free some space, then try again.',
        code: 'DISK_FULL',
      },
    };
  }
  // In development the error's own message is shown, unless it is empty; in production the general
  // sentence takes its place.
  const unexpected = 'Unexpected server error.';
  return {
    status: 500,
    body: { error: (!isProduction && message) || unexpected, code: code || 'UNHANDLED_ERROR', route },
  };
}
