import { dirname, resolve } from 'node:path';

/**
 * Scripts that run inside web pages are imported as text: `import source from './guest.ts?script'` gives the file
 * with all it imports, bundled for a page. This plugin does it for esbuild, the one below for the test runner.
 */
export const pageScripts = {
  name: 'page-scripts',
  setup(build) {
    build.onResolve({ filter: /\?script$/ }, ({ path, resolveDir }) => ({
      path: resolve(resolveDir, path.replace(/\?script$/, '')),
      namespace: 'page-script',
    }));
    build.onLoad({ filter: /.*/, namespace: 'page-script' }, async ({ path }) => ({
      contents: await bundlePageScript(path),
      loader: 'text',
    }));
  },
};

export const vitePageScripts = {
  name: 'page-scripts',
  enforce: 'pre',
  resolveId(source, importer) {
    return source.endsWith('?script') && importer ? resolve(dirname(importer.split('?')[0]), source) : null;
  },
  async load(id) {
    if (!id.endsWith('?script')) return null;
    return `export default ${JSON.stringify(await bundlePageScript(id.replace(/\?script$/, '')))}`;
  },
};

async function bundlePageScript(file) {
  const { build } = await import('esbuild');
  const { outputFiles } = await build({
    entryPoints: [file],
    bundle: true,
    write: false,
    platform: 'browser',
    format: 'iife',
    target: 'chrome140',
    charset: 'utf8',
    logLevel: 'warning',
  });
  return outputFiles[0].text;
}
