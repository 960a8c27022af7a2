import { existsSync, mkdirSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRunning } from './isRunning.mjs';

/** The one build in this folder, and who uses it. */
const root = fileURLToPath(new URL('../..', import.meta.url));
const codeFolder = join(root, 'dist-main');
const stamp = join(codeFolder, 'built');

const SOURCES = [
  'src',
  'packages/shared',
  'backend',
  'scripts/build.ts',
  'scripts/tools/bridgeLauncher.ts',
  'scripts/tools/doors.ts',
  'vite.config.ts',
  'package.json',
];
const isNoSource = (/** @type {string} */ name) =>
  name === 'node_modules' || name === 'testing' || /\.test\.\w+$/.test(name);

/** A folder's own time changes when a file in it is removed. @param {string} path @returns {number} */
function newestChangeMs(path) {
  const facts = statSync(path);
  if (!facts.isDirectory()) return facts.mtimeMs;
  const inside = readdirSync(path).filter((name) => !isNoSource(name));
  return Math.max(facts.mtimeMs, ...inside.map((name) => newestChangeMs(join(path, name))));
}

/** Whether no source has changed since the build began. */
export function isBuilt() {
  if (!existsSync(stamp)) return false;
  const builtMs = statSync(stamp).mtimeMs;
  return SOURCES.every((source) => newestChangeMs(join(root, source)) < builtMs);
}

/** What changed while the build ran is not in it. @param {number} startedMs */
export function noteBuild(startedMs) {
  writeFileSync(stamp, '');
  utimesSync(stamp, startedMs / 1000, startedMs / 1000);
}

const runningFrom = (/** @type {string} */ folder) => join(folder, 'running');

/** Until this process ends, later builds leave it the files of the one that it began with. */
export function keepBuild(folder = codeFolder) {
  const mark = join(runningFrom(folder), String(process.pid));
  try {
    mkdirSync(runningFrom(folder), { recursive: true });
    writeFileSync(mark, '');
    process.once('exit', () => rmSync(mark, { force: true }));
  } catch {
    // Where nothing can be written nothing is built either.
  }
}

/** Whether a program runs that may still read files of an earlier build; the start that has this one made reads none. */
export function isEarlierBuildKept(folder = codeFolder) {
  const marks = runningFrom(folder);
  const pids = existsSync(marks) ? readdirSync(marks).map(Number) : [];
  for (const pid of pids) if (!isRunning(pid)) rmSync(join(marks, String(pid)), { force: true });
  return pids.some((pid) => pid !== process.ppid && isRunning(pid));
}
