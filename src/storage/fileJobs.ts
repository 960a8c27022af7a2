import { join, sep } from 'node:path';
import { Worker } from 'node:worker_threads';
import { messageOf } from '@workmosaic/shared';
import { getDesktopRoot } from '../utils/paths.ts';
import { type CopiedRows, copyRows, type FileState, probeFile, readAhead } from './fileCheck.mjs';
import type { SqliteEngine } from './sqliteEngine.ts';

/** Work on a whole file, which holds up everything else in its thread for as long as it takes. */
export type FileJob = { check: string; isInUse?: boolean } | { copy: { from: string; to: string } };
export type FileAnswer = FileState | CopiedRows | null;

/** The built program has the thread's script under a name of its own. */
const THREAD_SCRIPT = import.meta.filename.endsWith('.ts')
  ? join(import.meta.dirname, 'fileCheckThread.mjs')
  : join(getDesktopRoot(), 'dist-main', 'fileCheckThread.js');

/**
 * Outside Windows, the first close of a file ends every lock that this process has on it, SQLite's own among them. So
 * one that is in use is left open once it was read ahead, also by the end of the thread.
 */
const CLOSING_UNLOCKS = sep === '/';

export function runHere(job: FileJob, DB: SqliteEngine): FileAnswer {
  if ('copy' in job) return copyRows(job.copy, DB);
  readAhead(job.check, job.isInUse && CLOSING_UNLOCKS);
  return probeFile(job.check, DB);
}

/**
 * Does a job in a thread of its own; here where none can be started, which is slow but right. Answers null when the
 * signal has ended it.
 */
export async function runInThread(job: FileJob, DB: SqliteEngine, signal?: AbortSignal): Promise<FileAnswer> {
  try {
    return await new Promise((resolve, reject) => {
      const thread = new Worker(THREAD_SCRIPT, {
        workerData: { ...job, staysOpen: 'check' in job && job.isInUse && CLOSING_UNLOCKS },
        execArgv: [],
        trackUnmanagedFds: !CLOSING_UNLOCKS,
      });
      signal?.addEventListener('abort', () => {
        resolve(null);
        void thread.terminate();
      });
      thread.once('message', resolve);
      thread.once('error', reject);
      thread.once('exit', (code) => reject(new Error(`ended with code ${code}`)));
    });
  } catch (error) {
    console.warn('[STORAGE] no thread for the check of a file:', messageOf(error));
    return runHere(job, DB);
  }
}
