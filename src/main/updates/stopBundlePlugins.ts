import { posix } from 'node:path';
import { literalPattern, messageOf } from '@workmosaic/shared';
import type { SystemTools } from '../../platform/platform.ts';

const END_LIMIT_MS = 1500;
const POLL_MS = 100;

/**
 * Ends the program's own extension processes, such as the one that Safari hosts: they outlive the program, and an
 * update cannot replace a bundle that is in use. Holds the process up for the short moment before it quits anyway.
 */
export function stopBundlePlugins(executable: string, tools: SystemTools): void {
  /** False when the process is gone. */
  const signal = (pid: number, kind: string) =>
    tools.runSync('kill', [kind, String(pid)], { timeoutMs: END_LIMIT_MS }).code === 0;
  try {
    const folder = posix.join(executable, '../../PlugIns');
    let alive = processesOf(folder, tools);
    if (alive.length === 0) return;
    console.log('[UPDATER] Stopping bundle plugins:', alive);
    for (const pid of alive) signal(pid, '-TERM');
    for (let waitedMs = 0; alive.length > 0 && waitedMs < END_LIMIT_MS; waitedMs += POLL_MS) {
      sleep(POLL_MS);
      alive = alive.filter((pid) => signal(pid, '-0'));
    }
    for (const pid of alive) signal(pid, '-KILL');
  } catch (error) {
    console.error('[UPDATER] Failed to terminate bundle plugins:', messageOf(error));
  }
}

function processesOf(folder: string, tools: SystemTools): number[] {
  // The tool reads a pattern, and a path may hold characters that mean something there.
  const pattern = literalPattern(folder);
  return tools
    .runSync('pgrep', ['-f', pattern], { timeoutMs: END_LIMIT_MS })
    .stdout.split('\n')
    .filter((line) => /^\d+$/.test(line.trim()))
    .map(Number)
    .filter((pid) => pid !== process.pid);
}

function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
