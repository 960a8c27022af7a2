import { execFileSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { messageOf } from '@workmosaic/shared';

const END_LIMIT_MS = 1500;
const POLL_MS = 100;

/**
 * Ends the program's own extension processes, such as the one that Safari hosts: they outlive the program, and an
 * update cannot replace a bundle that is in use. Holds the process up for the short moment before it quits anyway.
 */
export function stopBundlePlugins(resourcesFolder: string): void {
  try {
    const folder = join(dirname(resourcesFolder), 'PlugIns');
    let alive = processesOf(folder);
    if (alive.length === 0) return;
    console.log('[UPDATER] Stopping bundle plugins:', alive);
    for (const pid of alive) signal(pid, 'SIGTERM');
    for (let waitedMs = 0; alive.length > 0 && waitedMs < END_LIMIT_MS; waitedMs += POLL_MS) {
      sleep(POLL_MS);
      alive = alive.filter((pid) => signal(pid, 0));
    }
    for (const pid of alive) signal(pid, 'SIGKILL');
  } catch (error) {
    console.error('[UPDATER] Failed to terminate bundle plugins:', messageOf(error));
  }
}

function processesOf(folder: string): number[] {
  // The tool reads a pattern, and a path may hold characters that mean something there.
  const pattern = folder.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return pgrep(pattern)
    .split('\n')
    .filter((line) => /^\d+$/.test(line.trim()))
    .map(Number)
    .filter((pid) => pid !== process.pid);
}

function pgrep(pattern: string): string {
  try {
    return execFileSync('pgrep', ['-f', pattern], { encoding: 'utf8', timeout: END_LIMIT_MS });
  } catch (error) {
    // Code 1: no process matches.
    if ((error as { status?: number }).status === 1) return '';
    throw error;
  }
}

/** False when the process is gone. */
function signal(pid: number, kind: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, kind);
  } catch {
    return false;
  }
}

function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
