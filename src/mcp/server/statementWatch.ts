import { Worker } from 'node:worker_threads';
import { QUERY_MEMORY_LIMIT_MB } from '../messages.ts';

const CHECK_INTERVAL_MS = 50;

/** Runs while the thread that called it can't. */
const WATCH = `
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
 * Ends this process when a statement takes too long or too much memory. It has to be a second thread: the first one
 * hears nothing until the engine is through, not even that the program is gone, and the engine keeps to no limit.
 */
export function watchStatements() {
  const workerData = { memoryLimit: QUERY_MEMORY_LIMIT_MB * 1024 * 1024, interval: CHECK_INTERVAL_MS };
  const watcher = new Worker(WATCH, { eval: true, execArgv: [], workerData });
  watcher.unref();
  return {
    begin: (timeLimitMs: number) => watcher.postMessage(timeLimitMs),
    end: () => watcher.postMessage(null),
  };
}
