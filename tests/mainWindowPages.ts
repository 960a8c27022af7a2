import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { buildPages } from '../scripts/build.ts';

/** The pages as a person gets them, in a folder of the test's own. */
export async function buildTestPages(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'pages-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  vi.stubEnv('NODE_ENV', 'production');
  await buildPages(folder);
  vi.stubEnv('NODE_ENV', 'test');
  return folder;
}
