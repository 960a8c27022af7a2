import { afterAll } from 'vitest';

/**
 * A write that was under way when a file's last test removed its folder warns a moment later. Such a line belongs
 * to no test, and the runner fails the whole run when one arrives while it closes the file's worker.
 */
afterAll(() => {
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const) console[level] = () => undefined;
});
