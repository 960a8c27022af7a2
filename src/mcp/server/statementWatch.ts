import { Worker } from 'node:worker_threads';
import { QUERY_MEMORY_LIMIT_MB } from '../messages.ts';

const CHECK_INTERVAL_MS = 50;

/** Runs in a thread of its own, because a statement blocks the main thread until it ends. */
const WATCHER_SCRIPT = `
  const { parentPort, workerData } = require('node:worker_threads');
  let timer;
  parentPort.on('message', (timeLimitMs) => {
    clearInterval(timer);
    if (timeLimitMs === null) return;
    const endMs = performance.now() + timeLimitMs;
    timer = setInterval(() => {
      const isOver = performance.now() > endMs || process.memoryUsage.rss() > workerData.memoryLimit;
      if (isOver) process.kill(process.pid, 'SIGKILL');
    }, workerData.interval);
  });`;

/**
 * Ends this process when a statement takes too long or too much memory, since SQLite itself has no such limits. While
 * a statement runs, the main thread doesn't even notice that the program is gone.
 */
export function watchStatements() {
  const workerData = { memoryLimit: QUERY_MEMORY_LIMIT_MB * 1024 * 1024, interval: CHECK_INTERVAL_MS };
  const watcher = new Worker(WATCHER_SCRIPT, { eval: true, execArgv: [], workerData });
  watcher.unref();
  return {
    begin: (timeLimitMs: number) => watcher.postMessage(timeLimitMs),
    end: () => watcher.postMessage(null),
  };
}
