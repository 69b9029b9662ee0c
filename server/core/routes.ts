/*
 * Registers the given routes on the app in list order, each with its whole chain of handlers.
 */
import type { Express } from 'express';
import type { Route } from '../auth/route.ts';

export function installRoutes(app: Express, routes: readonly Route[]): void {
  const add = { GET: 'get', POST: 'post', PUT: 'put', PATCH: 'patch', DELETE: 'delete' } as const;
  for (const [method, path, ...chain] of routes) app[add[method]](path, ...chain);
}
