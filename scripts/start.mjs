import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';
import { isBuilt, keepBuild } from './tools/builtProgram.mjs';

/** Starts the program on the workbench, after whatever set-up and building it still needs. */
const root = fileURLToPath(new URL('..', import.meta.url));

await setUp();
keepBuild();
if (!isBuilt()) {
  console.log('Building Workmosaic…');
  const args = ['--import', 'tsx', join(root, 'scripts', 'build.ts'), '--if-changed'];
  const { status } = spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
}
process.setSourceMapsEnabled(true);
await import('../dist-main/workbench.js');
