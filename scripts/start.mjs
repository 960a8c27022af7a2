import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setUp } from './setup.mjs';
import { pageValues } from './tools/pageValues.mjs';

/** Starts the program on the workbench, after whatever set-up and building it still needs. */
const root = resolve(import.meta.dirname, '..');
const sources = ['src', 'packages/shared', 'backend', 'scripts/build.ts', 'vite.config.ts', 'package.json'];

/** A folder's own time changes when a file in it is removed. */
function newestChangeMs(path) {
  const facts = statSync(path);
  if (!facts.isDirectory()) return facts.mtimeMs;
  const inside = readdirSync(path).filter((name) => name !== 'node_modules');
  return Math.max(facts.mtimeMs, ...inside.map((name) => newestChangeMs(join(path, name))));
}

function isBuilt() {
  const stamp = join(root, 'dist-main', 'built');
  const built = statSync(stamp, { throwIfNoEntry: false });
  if (!built || readFileSync(stamp, 'utf8') !== JSON.stringify(pageValues())) return false;
  return sources.every((source) => newestChangeMs(join(root, source)) < built.mtimeMs);
}

setUp();
if (!isBuilt()) {
  console.log('Building Workmosaic…');
  const args = ['--import', 'tsx', join(root, 'scripts', 'build.ts')];
  const { status } = spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
}
process.setSourceMapsEnabled(true);
await import('../dist-main/workbench.js');
