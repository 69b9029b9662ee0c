import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The service's content security policy allows no inline script. What the fast refresh needs is imported by
 * the window's entry instead, so its inline copy only has to go.
 */
const withoutInlineScripts: Plugin = {
  name: 'without-inline-scripts',
  apply: 'serve',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replace(/<script type="module">[^<]+<\/script>/g, ''),
  },
};

export default defineConfig({
  root: 'renderer',
  plugins: [react(), withoutInlineScripts],
  build: { outDir: '../dist', emptyOutDir: true, target: 'chrome140' },
});
