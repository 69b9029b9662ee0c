import type { Server } from 'node:http';
import { join } from 'node:path';
import express, { type Express } from 'express';
import type { Settings } from '../base/settings.ts';

interface FrontEnd {
  /** WebSocket paths that it serves itself. */
  upgradePaths: string[];
  close(): Promise<void>;
}

/** Serves the app window's page: the built files, or in development the sources through their own server. */
export async function mountFrontEnd(app: Express, server: Server, settings: Settings): Promise<FrontEnd> {
  if (settings.isProduction) {
    const dist = join(settings.appRoot, 'dist');
    app.use(express.static(dist));
    app.use((_request, response) => response.sendFile('index.html', { root: dist }));
    return { upgradePaths: [], async close() {} };
  }
  const { createServer } = await import('vite');
  const reloadPath = '/__vite';
  const vite = await createServer({
    configFile: join(settings.appRoot, 'vite.config.ts'),
    appType: 'spa',
    server: { middlewareMode: true, hmr: { server, path: reloadPath } },
  });
  app.use(vite.middlewares);
  return { upgradePaths: [reloadPath], close: () => vite.close() };
}
