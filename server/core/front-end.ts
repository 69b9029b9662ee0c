import type { Server } from 'node:http';
import { join } from 'node:path';
import express, { type Express } from 'express';
import type { Settings } from '../base/settings.ts';

/** Serves the app window's page: the built files, or in development the sources through their own server. */
export async function mountFrontEnd(
  app: Express,
  server: Server,
  settings: Settings,
): Promise<() => Promise<void>> {
  if (settings.isProduction) {
    const dist = join(settings.appRoot, 'dist');
    app.use(express.static(dist));
    app.use((_request, response, next) =>
      response.sendFile('index.html', { root: dist }, (error) => error && next(error)),
    );
    return async () => {};
  }
  const { createServer } = await import('vite');
  const vite = await createServer({
    configFile: join(settings.appRoot, 'vite.config.ts'),
    appType: 'spa',
    server: { middlewareMode: true, hmr: { server, path: '/__vite' } },
  });
  app.use(vite.middlewares);
  return () => vite.close();
}
