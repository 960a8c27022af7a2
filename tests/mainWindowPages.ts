import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'vite';
import { onTestFinished, vi } from 'vitest';

/** The pages as a person gets them, in a folder of the test's own. */
export async function buildTestPages(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'pages-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  vi.stubEnv('NODE_ENV', 'production');
  await build({
    configFile: resolve(import.meta.dirname, '..', 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: folder, emptyOutDir: true },
  });
  vi.stubEnv('NODE_ENV', 'test');
  return folder;
}
