import { defineConfig } from 'vitest/config';
import { vitePageScripts } from './scripts/page-script.mjs';

// Quick tests run side by side. Those that start a browser, a database server or a process of their own
// are named *.system.test.ts; fewer of them run at once, with time to start.
export default defineConfig({
  plugins: [vitePageScripts],
  test: {
    reporters: ['default'],
    projects: [
      {
        extends: true,
        test: {
          name: 'quick',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['**/*.system.test.*', 'node_modules', 'build', 'dist'],
          testTimeout: 15_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'system',
          include: ['**/*.system.test.{ts,tsx}'],
          exclude: ['node_modules', 'build', 'dist'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
