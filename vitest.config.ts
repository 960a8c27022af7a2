import { defineConfig } from 'vitest/config';

/** From Node 25 on it has a `localStorage` of its own, which stands before that of the pages. */
const NO_STORAGE_OF_NODE = '--no-experimental-webstorage';

const common = {
  // Only a guard against hanging: on a loaded machine a test takes ten times as long, and is still right.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  restoreMocks: true,
  setupFiles: ['scripts/tools/generatedCases.ts', 'scripts/tools/lateLogs.ts'],
};

export default defineConfig({
  test: {
    // What a passing test makes the program log is no news.
    silent: 'passed-only',
    projects: [
      {
        test: {
          ...common,
          name: 'node',
          environment: 'node',
          include: ['{packages,src,backend,days,scripts,tests}/**/*.test.ts'],
          exclude: ['src/ui/**', '**/node_modules/**'],
        },
      },
      {
        test: {
          ...common,
          name: 'pages',
          environment: 'happy-dom',
          execArgv: process.allowedNodeEnvironmentFlags.has(NO_STORAGE_OF_NODE) ? [NO_STORAGE_OF_NODE] : [],
          include: ['src/ui/**/*.test.{ts,tsx}'],
        },
      },
    ],
  },
});
